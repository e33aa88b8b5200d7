import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import {
  AGENT_PROVIDERS,
  type AgentProvider,
  providerForRuntime,
  WORKFLOW_LAUNCHABLE_RUNTIMES,
  type WorkflowLaunchableRuntime,
} from '../../../../../../shared/agents';
import { type RuntimeMix, type TuningLevel } from '../../../../../../shared/tuning';
import {
  CLI_SUBSTRATES,
  type CliSubstrate,
  EXECUTION_MODELS,
} from '../../../../../../shared/types/executionModel';
import type { NoOp } from '../../../../../../shared/types/noOp';
import { PERMISSION_MODES } from '../../../../../../shared/types/permissionMode';
import type { WorkflowRunRow } from '../../../../../../shared/types/workflowRows';
import { withoutAbsent } from '../../../../../../shared/utils/withoutAbsent';
import { errorMessage } from '../../../../utils/errorMessage';
import { selectTaskById } from '../../../backlogReadModel';
import { IdeaBusyError } from '../../../ideaBusy';
import { type LaunchedRun, type LaunchOptions, RunLaunchError, type RunLauncher } from '../../../runLauncher';
import { restartFindingIds, restartOptions, restartTaskIds } from '../../../runs/restart';
import { rejectSprintSelection } from '../../../runs/sprintSelection';
import { SprintLaneStore } from '../../../sprintLaneStore';
import { selectRun } from '../../../workflowStore';
import { requireField } from '../../context';
import { protectedProcedure } from '../../procedures';

export interface StartRunDeps {
  runLauncher: Pick<RunLauncher, 'launch'>;
  sessionManager: { getProjectById(projectId: number): { path: string } | null | undefined };
  /** Makes a session for another run on an idea that `parent` has left out, and answers its id. */
  createHostSession: (parent: WorkflowRunRow, ideaId: string) => Promise<string>;
  /** Takes it back. */
  discardSession: (sessionId: string) => Promise<void>;
}

let deps: StartRunDeps | undefined;

/** Called once runs can be started. */
export function setStartRunDeps(given: StartRunDeps | undefined): void {
  deps = given;
}

export function requireStartRunDeps(): StartRunDeps {
  if (deps) return deps;
  const message = 'start dependencies not wired yet. Call setStartRunDeps() at boot.';
  throw new TRPCError({ code: 'METHOD_NOT_SUPPORTED', message });
}

const ids = z.array(z.string().min(1));

const request = z.strictObject({
  workflowId: z.string().min(1),
  projectId: z.int(),
  sessionId: z.string().min(1),
  substrate: z.enum(CLI_SUBSTRATES).optional(),
  agentProvider: z.enum(AGENT_PROVIDERS).optional(),
  agentRuntime: z.enum(WORKFLOW_LAUNCHABLE_RUNTIMES).optional(),
  ideaId: z.string().min(1).optional(),
  ideaIds: ids.optional(),
  taskIds: ids.optional(),
  findingIds: ids.optional(),
  permissionMode: z.enum(PERMISSION_MODES).optional(),
  executionModel: z.enum(EXECUTION_MODELS).optional(),
  model: z.string().optional(),
  evalEnabled: z.boolean().optional(),
  verifyEnabled: z.boolean().optional(),
  tuningLevel: z.string().optional(),
  runtimeMix: z.string().optional(),
  seedPrompt: z.string().optional(),
  variantId: z.string().optional(),
  baseline: z.boolean().optional(),
});

export const startProcedures = {
  start: protectedProcedure.input(request).mutation(async ({ input }): Promise<LaunchedRun> => {
    const { runLauncher } = requireStartRunDeps();
    const substrate = substrateOf(input);
    const projectPath = requireProjectPath(input.projectId);
    if (input.taskIds?.length) assertSprintSelection(input.projectId, input.taskIds);
    const { agentProvider, agentRuntime } = input;
    return passLaunchErrors(() =>
      runLauncher.launch(
        input.workflowId,
        projectPath,
        substrate,
        undefined,
        input.ideaId,
        input.sessionId,
        input.permissionMode,
        undefined,
        input.taskIds,
        input.projectId,
        input.executionModel,
        input.findingIds,
        input.model,
        input.evalEnabled,
        input.verifyEnabled,
        launchOptionsOf(input),
        ...(agentProvider || agentRuntime ? [agentProvider, agentRuntime] : []),
      ),
    );
  }),
  /** A failed run stays as it is; a new one does the same in the same session. */
  restart: protectedProcedure
    .input(z.strictObject({ runId: z.string().min(1) }))
    .mutation(async ({ ctx, input: { runId } }): Promise<LaunchedRun | NoOp> => {
      const db = requireField(ctx, 'db');
      const { runLauncher } = requireStartRunDeps();
      const run = selectRun(db, runId);
      if (!run) return { noOp: true, reason: 'not_found' };
      if (run.status !== 'failed') return { noOp: true, reason: 'not_failed' };
      const { session_id: sessionId } = run;
      if (!sessionId) return { noOp: true, reason: 'no_session' };
      return passLaunchErrors(() =>
        runLauncher.launch(
          run.workflow_id,
          requireProjectPath(run.project_id),
          run.substrate,
          undefined,
          run.seed_idea_id ?? undefined,
          sessionId,
          run.permission_mode_snapshot,
          undefined,
          restartTaskIds(db, run),
          run.project_id,
          undefined,
          restartFindingIds(run),
          run.model ?? undefined,
          undefined,
          undefined, // what was decided about looking at the work is decided anew
          restartOptions(db, run),
          run.agent_provider,
          run.agent_runtime,
        ),
      );
    }),
};

export function requireProjectPath(projectId: number): string {
  const project = requireStartRunDeps().sessionManager.getProjectById(projectId);
  if (!project) throw new TRPCError({ code: 'NOT_FOUND', message: `Project ${projectId} not found` });
  return project.path;
}

/** The page reads codes out of these messages, so they arrive as they are. */
export async function passLaunchErrors<Answer>(launch: () => Promise<Answer>): Promise<Answer> {
  try {
    return await launch();
  } catch (error) {
    const isBusy =
      error instanceof IdeaBusyError || (error instanceof RunLaunchError && error.code === 'session_busy');
    throw new TRPCError({
      code: isBusy ? 'CONFLICT' : 'BAD_REQUEST',
      message: errorMessage(error),
      cause: error,
    });
  }
}

/** Who names an agent has also said how it is driven. */
function substrateOf({
  substrate,
  agentProvider,
  agentRuntime,
}: {
  substrate?: CliSubstrate;
  agentProvider?: AgentProvider;
  agentRuntime?: WorkflowLaunchableRuntime;
}): CliSubstrate | undefined {
  const provider = agentProvider ?? (agentRuntime && providerForRuntime(agentRuntime));
  if (!provider || (provider === 'claude' && !agentRuntime)) return substrate;
  const own = agentRuntime === 'claude-interactive' ? 'interactive' : 'sdk';
  if (!substrate || substrate === own) return own;
  const message = `${agentRuntime ?? agentProvider} does not run on the substrate "${substrate}".`;
  throw new TRPCError({ code: 'BAD_REQUEST', message });
}

function assertSprintSelection(projectId: number, taskIds: string[]): void {
  const lanes = SprintLaneStore.getInstance();
  const rejected = rejectSprintSelection(lanes, projectId, taskIds);
  if (rejected.length === 0) return;
  const reasons = rejected.map(
    ({ taskId, reason }) => `${selectTaskById(lanes.db, taskId)?.ref ?? taskId}: ${reason}`,
  );
  const message = `These tasks cannot go into a sprint. ${reasons.join('; ')}`;
  throw new TRPCError({ code: 'BAD_REQUEST', message });
}

/** Undefined when nothing is chosen. What the dials may say is checked where they are read. */
function launchOptionsOf(input: z.infer<typeof request>): LaunchOptions | undefined {
  const options = withoutAbsent<LaunchOptions>({
    tuningLevel: input.tuningLevel as TuningLevel | undefined,
    runtimeMix: input.runtimeMix as RuntimeMix | undefined,
    ideaIds: input.ideaIds,
    seedPrompt: input.seedPrompt,
    requestedVariantId: input.variantId,
    baseline: input.variantId ? undefined : input.baseline,
  });
  return Object.keys(options).length > 0 ? options : undefined;
}
