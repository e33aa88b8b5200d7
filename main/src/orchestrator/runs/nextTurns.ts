import type { DatabaseLike } from '../../../../shared/types/seams';
import { type Delivery, runAsRecipient, WaitingMessages } from '../../database/repositories/waitingMessages';
import type { StagedTurn } from './runPrompt';

/** What the next execution of a run is about. Only a walk looks at the steps. */
export interface StagedExecution extends StagedTurn {
  resumeStepId?: string;
  completedStepIds?: string[];
}

/** What somebody wants the runs to do next, until their execution ends. */
export class NextTurns {
  private readonly staged = new Map<string, StagedExecution>();
  /** Said during a turn. */
  private readonly saidMeanwhile: WaitingMessages | undefined;
  private readonly deliveries = new Map<string, Delivery>();

  /** Without a database nothing is kept. */
  constructor(db?: DatabaseLike) {
    this.saidMeanwhile = db && new WaitingMessages(db);
  }

  stage(runId: string, staged: StagedExecution): void {
    this.staged.set(runId, { ...this.staged.get(runId), ...staged });
  }

  of(runId: string): StagedExecution {
    return this.staged.get(runId) ?? {};
  }

  keep(runId: string, text: string): void {
    this.saidMeanwhile?.add(runAsRecipient(runId), text);
  }

  listKept(runId: string): string[] {
    return this.saidMeanwhile?.list(runAsRecipient(runId)).map(({ text }) => text) ?? [];
  }

  /** False when there is no such text any more. */
  takeBack(runId: string, text: string): boolean {
    const message = this.saidMeanwhile?.list(runAsRecipient(runId)).find((kept) => kept.text === text.trim());
    return message !== undefined && this.saidMeanwhile!.remove(runAsRecipient(runId), message.id);
  }

  /** As one message, and only once. It waits again when the agent does not get it. */
  takeAll(runId: string): string | undefined {
    const delivery = this.saidMeanwhile?.take(runAsRecipient(runId));
    if (delivery) this.deliveries.set(runId, delivery);
    return delivery?.text;
  }

  dropKept(runId: string): void {
    this.takeAll(runId);
    this.endDelivery(runId, true);
  }

  /** The first who says what has come of it is right. */
  endDelivery(runId: string, hasArrived: boolean): void {
    const delivery = this.deliveries.get(runId);
    this.deliveries.delete(runId);
    if (hasArrived) delivery?.confirm();
    else delivery?.putBack();
  }

  /** What a person has said stays: it is for the turn after the one that was cut off. */
  forget(runId: string): void {
    this.staged.delete(runId);
  }
}
