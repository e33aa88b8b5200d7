import type { StagedTurn } from './runPrompt';

/** What the next execution of a run is about. Only a walk looks at the steps. */
export interface StagedExecution extends StagedTurn {
  resumeStepId?: string;
  completedStepIds?: string[];
}

/** What somebody wants the runs to do next, until their execution ends. */
export class NextTurns {
  private readonly staged = new Map<string, StagedExecution>();
  /** Said during a turn. Never an empty list. */
  private readonly saidMeanwhile = new Map<string, string[]>();

  stage(runId: string, staged: StagedExecution): void {
    this.staged.set(runId, { ...this.staged.get(runId), ...staged });
  }

  of(runId: string): StagedExecution {
    return this.staged.get(runId) ?? {};
  }

  keep(runId: string, text: string): void {
    this.saidMeanwhile.set(runId, [...(this.saidMeanwhile.get(runId) ?? []), text.trim()]);
  }

  /** False when there is no such text any more. */
  takeBack(runId: string, text: string): boolean {
    const texts = this.saidMeanwhile.get(runId) ?? [];
    const index = texts.indexOf(text.trim());
    if (index < 0) return false;
    if (texts.length === 1) this.saidMeanwhile.delete(runId);
    else this.saidMeanwhile.set(runId, texts.toSpliced(index, 1));
    return true;
  }

  /** As one message, and only once. */
  takeAll(runId: string): string | undefined {
    const texts = this.saidMeanwhile.get(runId);
    this.saidMeanwhile.delete(runId);
    return texts?.join('\n\n');
  }

  /** What a person has said stays: it is for the turn after the one that was cut off. */
  forget(runId: string): void {
    this.staged.delete(runId);
  }
}
