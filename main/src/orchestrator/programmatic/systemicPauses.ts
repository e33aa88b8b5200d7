import type { WorkflowStep } from '../../../../shared/types/workflows';
import type { StepContext, SystemicPauseInfo } from './controllerTypes';
import type { Walk } from './walk';

/** An environment that never recovers must not hold a run forever. */
export const SYSTEMIC_PAUSE_BUDGET = 20;

/** Waits until a condition that no second try mends is over, as long as anybody believes in it. */
export class SystemicPauses {
  private taken = 0;
  private isGivenUp = false;

  constructor(private readonly walk: Walk) {}

  isAvailable(): boolean {
    return (
      this.walk.host.awaitSystemicPause !== undefined && !this.isGivenUp && this.taken < SYSTEMIC_PAUSE_BUDGET
    );
  }

  /** True when the work should be tried again, false when the failure counts like any other. */
  async waitOut(
    step: WorkflowStep,
    ctx: StepContext,
    error: string,
    info: SystemicPauseInfo,
  ): Promise<boolean> {
    if (!this.isAvailable()) return false;
    this.taken += 1;
    const verdict = await this.walk.ask('the pause', () =>
      this.walk.host.awaitSystemicPause?.(step, ctx, error, info),
    );
    this.isGivenUp = verdict !== 'retry';
    return !this.isGivenUp;
  }
}
