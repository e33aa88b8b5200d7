import type { WorkflowDefinition, WorkflowStep } from '../../../../shared/types/workflows';
import type { ControllerHost, StepRunner, WalkResult } from './controllerTypes';
import { OuterWalk, tryLoopback } from './outerWalk';
import { createRunDirectives, type RunDirectives } from './runDirectives';
import { Walk } from './walk';

export { MAX_STEP_LOOPBACKS } from './outerWalk';

/**
 * Leads a run through its workflow: starts an agent for each step, waits for people at the gates, and says at the end
 * how it went. It stores nothing itself and knows the world only through `host`.
 */
export class WorkflowController {
  constructor(
    private readonly runner: StepRunner,
    private readonly host: ControllerHost,
  ) {}

  /** Failed, rejected and canceled walks are results, not exceptions. */
  run(
    runId: string,
    definition: WorkflowDefinition,
    signal?: AbortSignal,
    resumeFromStepId?: string,
    completedStepIds: readonly string[] = [],
    directives: RunDirectives = createRunDirectives(),
  ): Promise<WalkResult> {
    const walk = new Walk(runId, this.runner, this.host, directives, signal);
    return new OuterWalk(walk, { definition, resumeFromStepId, completedStepIds }).run();
  }

  tryLoopback(
    step: WorkflowStep,
    phaseSteps: readonly WorkflowStep[],
    loopbacks: Map<string, number>,
  ): number | null {
    return tryLoopback(step, phaseSteps, loopbacks);
  }
}
