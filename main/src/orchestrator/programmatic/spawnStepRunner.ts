import {
  type EffortLevel,
  normalizeAgentLabel,
  normalizeEffortSelection,
  resolveStepAgentKey,
} from '../../../../shared/agents';
import type { PermissionMode } from '../../../../shared/types/permissionMode';
import type { LoggerLike } from '../../../../shared/types/seams';
import {
  type FanOutInnerStep,
  type WorkflowDefinition,
  type WorkflowStep,
} from '../../../../shared/types/workflows';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import type { CliSpawnOptions, CliSpawnOutcome } from '../../services/panels/cli/cliContract';
import { errorMessage } from '../../utils/errorMessage';
import { definitionHasControllerVisualVerify } from '../laneChainResolution';
import {
  DEFAULT_RENDER_CONTEXT,
  type PromptRenderContext,
  renderWorkflowPromptForRuntime,
} from '../prompts/runtimeEnvelopes';
import type { GateRevision, StepContext, StepRunner, StepRunResult } from './controllerTypes';
import { EarlierAnswers } from './earlierAnswers';
import type { LaneBuildSlots } from './laneBuildSlots';
import { composeStepPrompt, type StepPromptInput } from './stepPrompt';
import { resolveStepSpawnTarget, type StepAgentTarget, type StepSpawnTarget } from './stepSpawnTarget';
import { isSystemicStepError } from './systemicErrors';

type Step = WorkflowStep | FanOutInnerStep;

/** Starts an agent; comes back when its turn has ended, and fails when the turn did. */
export interface StepSpawner {
  spawnCliProcess(options: CliSpawnOptions): Promise<CliSpawnOutcome | void>;
}

/** Functions are asked at each step, since what they answer changes while a run is under way. */
export interface SpawnStepRunnerOptions {
  panelId: string;
  sessionId: string;
  runId: string;
  worktreePath: string;
  workflowName: string;
  agentPermissionMode: () => PermissionMode;
  /** The run's own. */
  model?: string | null;
  promptRenderContext?: Omit<PromptRenderContext, 'turnKind' | 'stepDispatch'>;
  /** What the run's settings say about an agent. */
  resolveStepAgent?: (agentKey: string) => (StepAgentTarget & { effort?: EffortLevel | null }) | undefined;
  disallowedTools?: readonly string[];
  laneBuildSlots?: LaneBuildSlots;

  stepGuidance?: (stepId: string) => string | undefined;
  /** Each answer is for one agent only, so asking uses it up. */
  retryGuidance?: (stepId: string) => string | undefined;
  adversarialReviewMarkdown?: (options?: { reportedSinceMs: number }) => string | undefined;
  /** Whatever else the run has to tell the agent of a step. */
  readGrounding?: (step: Step, ctx: StepContext) => Partial<StepPromptInput>;

  /** Adds to the conversations of the run. */
  injectEvent?: (event: object) => void;

  /** Throws when it is gone: an agent may have deleted it, and the next one would work in the project's own checkout. */
  requireWorktree?: () => void;
  /** Steps that are to fail as if a limit was reached, to try what happens then. */
  fakeSystemicStepIds?: readonly string[];
}

/** Runs a step as one turn of a fresh agent, in the run's worktree. */
export class SpawnStepRunner implements StepRunner {
  private readonly answers = new EarlierAnswers();
  /** By step, the wish for changes that its conversation shows already. */
  private readonly shownWishes = new Map<string, GateRevision>();

  constructor(
    private readonly spawner: StepSpawner,
    private readonly options: SpawnStepRunnerOptions,
    private readonly logger?: LoggerLike,
  ) {}

  async runStep(step: Step, ctx: StepContext): Promise<StepRunResult> {
    const target = this.targetOf(step);
    const { provider, runtime } = target;
    try {
      if (this.options.fakeSystemicStepIds?.includes(step.id))
        throw new Error('usage limit reached (pretended)');
      this.options.requireWorktree?.();
      const spawn = await this.describeSpawn(step, ctx, target);
      if (ctx.signal?.aborted) return { status: 'aborted' };
      this.showWish(step, ctx);
      const outcome = await this.spawner.spawnCliProcess(spawn);
      if (ctx.signal?.aborted) return { status: 'aborted' }; // an agent that was stopped may still end politely
      const resultText = outcome?.resultText ?? null;
      this.answers.remember(ctx, resultText);
      return { status: 'ok', resultText };
    } catch (thrown) {
      if (ctx.signal?.aborted) return { status: 'aborted' };
      const error = errorMessage(thrown);
      const isSystemic = isSystemicStepError(error);
      return { status: 'failed', error, ...(isSystemic && { systemic: true }), provider, runtime };
    }
  }

  /** The prompt stays hidden, but who asked for changes wants to see their own words where they are heeded. */
  private showWish(step: Step, { gateRevision, item }: StepContext): void {
    if (!gateRevision?.note || gateRevision.source || item) return;
    if (this.shownWishes.get(step.id) === gateRevision) return;
    this.shownWishes.set(step.id, gateRevision);
    const content = [{ type: 'text', text: gateRevision.note }];
    this.options.injectEvent?.({
      type: 'user',
      message: { role: 'user', content },
      halvoran_step_id: step.id,
    });
  }

  private targetOf(step: Step): StepSpawnTarget & { effort?: string } {
    const { promptRenderContext: run = DEFAULT_RENDER_CONTEXT, model, resolveStepAgent } = this.options;
    const agentKey = resolveStepAgentKey(step.id, step.agent) ?? normalizeAgentLabel(step.agent);
    const agent = resolveStepAgent?.(agentKey);
    const target = resolveStepSpawnTarget(agent, run.provider, model);
    const effort = normalizeEffortSelection(target.provider, agent?.effort);
    // A run may work on another runtime of its provider than the usual one.
    const runtime = agent?.runtime ?? run.runtime;
    if (agent) {
      const where = `${target.provider}/${runtime} model=${target.model ?? 'default'} effort=${effort ?? 'default'}`;
      this.logger?.info(`[SpawnStepRunner] step '${step.id}' spawning on ${where}`, { stepId: step.id });
    }
    return { ...target, runtime, ...(effort && { effort }) };
  }

  private async describeSpawn(
    step: Step,
    ctx: StepContext,
    { provider, runtime, model, effort }: StepSpawnTarget & { effort?: string },
  ): Promise<CliSpawnOptions> {
    const { options } = this;
    const slot = ctx.laneSlot === undefined ? undefined : await options.laneBuildSlots?.resolve(ctx.laneSlot);
    const { prompt, systemPromptAppend } = renderWorkflowPromptForRuntime(
      { prompt: this.composePrompt(step, ctx), systemPromptAppend: '' },
      {
        ...options.promptRenderContext,
        provider,
        runtime,
        turnKind: 'programmatic-step',
        stepDispatch: 'delegated',
      },
    );
    return withoutAbsent<CliSpawnOptions>({
      panelId: options.panelId,
      sessionId: options.sessionId,
      runId: options.runId,
      spawnKey: ctx.spawnKey,
      worktreePath: options.worktreePath,
      prompt,
      systemPromptAppend: systemPromptAppend || undefined,
      hidePromptFromTranscript: true, // it would read as the person's own words
      endsWithTurn: true,
      agentPermissionMode: options.agentPermissionMode(),
      agentInvocationStepId: step.id,
      agentProvider: provider,
      agentRuntime: runtime,
      model,
      reasoningEffort: effort,
      disallowedTools: options.disallowedTools ?? [],
      laneEnv: slot?.env,
      // The user's own agent settings may cost more, or ask for a sign-in that nobody sees.
      standardServiceTier: true,
      disableUserCodexPlugins: true,
    });
  }

  private composePrompt(step: Step, ctx: StepContext): string {
    const { options } = this;
    const { attempt, laneGuidance, loopbackFeedback, contractError, gateRevision, item } = ctx;
    return composeStepPrompt({
      ...this.answers.recall(ctx),
      item,
      ...options.readGrounding?.(step, ctx),
      step,
      workflowName: options.workflowName,
      attempt,
      laneGuidance,
      loopbackFeedback,
      contractError,
      gateRevision: gateRevision && this.withReview(gateRevision),
      stepGuidance: options.stepGuidance?.(step.id),
      retryGuidance: options.retryGuidance?.(step.id),
    });
  }

  /** A revision brings its review only when the stored one is not meant; a second look would find just that one. */
  private withReview({ reviewMarkdown, reviewReportedSinceMs, ...revision }: GateRevision): GateRevision {
    const bound =
      reviewReportedSinceMs === undefined ? undefined : { reportedSinceMs: reviewReportedSinceMs };
    const review = reviewMarkdown?.trim() ? reviewMarkdown : this.options.adversarialReviewMarkdown?.(bound);
    return review?.trim() ? { ...revision, reviewMarkdown: review } : revision;
  }
}

const REQUEST_VERIFICATION_TOOL = 'mcp__halvoran__halvoran_request_verification';

/** Where the walk itself has a task looked at, an agent that asks for it as well would get in its way. */
export function programmaticDisallowedTools(definition: WorkflowDefinition): string[] {
  return definitionHasControllerVisualVerify(definition) ? [REQUEST_VERIFICATION_TOOL] : [];
}
