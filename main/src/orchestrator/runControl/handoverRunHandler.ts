import { providerSupportsOrchestrated } from '../../../../shared/types/executionModel';
import type { NoOp } from '../../../../shared/types/noOp';
import type { LoggerLike } from '../../../../shared/types/seams';
import { flattenSteps } from '../../../../shared/types/workflows';
import type { RunStatus } from '../../../../shared/workflows/runStateMachine';
import { readGateItem } from '../gates/gateItems';
import type { RunExecutor } from '../runExecutor';
import { redrive } from '../runs/runQueueDiscipline';
import { StepResultStore } from '../runs/stepResultStore';
import { announceRun, moveRun } from '../runs/transitions';
import { readRunDefinition } from '../specHash';
import { selectRun } from '../workflowStore';
import { composeHandoverBrief } from './handoverBrief';
import { type StopRunDeps, stopAgents, writeAfterStop } from './stopRun';

export interface HandoverRunDeps extends StopRunDeps {
  runExecutor: Pick<RunExecutor, 'requestProgrammaticCancel' | 'setPendingNudge' | 'execute'>;
  clearPendingGateItems: (runId: string) => Promise<unknown>;
  /** Releases the supervisor of the run. */
  disposeMonitor: (runId: string) => void;
  /** What an agent is told that leads the run from its beginning. */
  readWorkflowPrompt: (runId: string) => string;
  logger: LoggerLike;
}

export type HandoverResult =
  { delivered: true } | NoOp<'not_found' | 'not_programmatic' | 'not_switchable' | 'race'>;

export const SWITCHABLE_STATUSES: readonly RunStatus[] = ['running', 'awaiting_review', 'failed'];

/**
 * Ends the walk through the steps for good: one agent takes over, hears what is done and what remains, and people
 * talk to it from then on. With `reviewItemId`, only as long as that gate is open.
 */
export async function handoverRunHandler(
  runId: string,
  reason: string,
  deps: HandoverRunDeps,
  { reviewItemId }: { reviewItemId?: string } = {},
): Promise<HandoverResult> {
  const { db, runExecutor } = deps;
  const run = selectRun(db, runId);
  if (!run) return { noOp: true, reason: 'not_found' };
  if (run.execution_model !== 'programmatic') return { noOp: true, reason: 'not_programmatic' };
  const isSwitchable =
    SWITCHABLE_STATUSES.includes(run.status) && providerSupportsOrchestrated(run.agent_provider);
  if (!isSwitchable) return { noOp: true, reason: 'not_switchable' };
  if (reviewItemId && readGateItem(db, reviewItemId)?.status !== 'pending')
    return { noOp: true, reason: 'race' };
  const workflowPrompt = deps.readWorkflowPrompt(runId); // may fail, and nothing has happened yet

  runExecutor.requestProgrammaticCancel(runId); // before its gates go, whose end it would take for an answer
  await stopAgents(runId, deps, 'handoverRun');
  await deps.clearPendingGateItems(runId);
  deps.disposeMonitor(runId);
  const move = await writeAfterStop(runId, deps, 'handoverRun', (alsoFrom) => {
    if (selectRun(db, runId)?.execution_model !== 'programmatic') return null;
    const columns = {
      execution_model: 'orchestrated',
      handed_over_at: new Date().toISOString(),
      claude_session_id: null, // names the conversation of one step; this one is new
    } as const;
    const from = [...SWITCHABLE_STATUSES, ...alsoFrom];
    return moveRun(db, runId, { from, to: 'running', columns, isRevival: true });
  });
  if (!move) return { noOp: true, reason: 'race' };
  announceRun(db, move);

  const brief = composeHandoverBrief({
    workflowPrompt,
    steps: flattenSteps(readRunDefinition(db, runId)),
    completedStepIds: new StepResultStore(db).completedStepIds(runId),
    reason,
  });
  const stage = () => runExecutor.setPendingNudge(runId, brief, { hideFromTranscript: true });
  void redrive(runId, stage, {
    ...deps,
    failureText: '[handoverRun] execute() rejected after the hand-over',
  });
  return { delivered: true };
}
