import type { DatabaseLike } from '../../../../../../shared/types/seams';
import { reviveQuickRunToRunning } from '../../../../orchestrator/chatSentinelProvider';
import type { CliTurnEvent } from '../../cli/AbstractCliManager';
import type { TranscriptEvent } from '../transcript/normalizeTranscriptLine';
import { answeredToolCalls, turnSignOf } from '../transcript/turnSigns';
import type { InteractiveRun } from './interactiveRun';

export interface ReplTurnsDeps {
  db: DatabaseLike;
  tell: (name: 'turn-start' | 'turn-end', event: CliTurnEvent) => void;
  /** There has to be a conversation from now on. */
  expectConversation: (panelId: string) => void;
  /** Whether the agent waits for another turn when it has finished one. */
  isPersistent: (run: InteractiveRun) => boolean;
  sendAway: (panelId: string) => void;
}

/**
 * A turn is written down soon after it has begun, even when the agent thinks for long. How soon depends on the machine,
 * but until then the agent redraws its screen several times a second.
 */
const UNCONFIRMED_MS = 3000;

/**
 * When an agent in a terminal is at work. Nobody but the agent knows for sure, so this follows from the keyboard, from
 * its hooks and from what it writes down, whichever tells first.
 */
export class ReplTurns {
  readonly inFlightPanelIds = new Set<string>();

  constructor(private readonly deps: ReplTurnsDeps) {}

  /** A line that is sent during a turn waits in the terminal, and its turn begins unannounced. */
  submitPrompt(run: InteractiveRun): void {
    if (!this.inFlightPanelIds.has(run.panelId)) run.announcedPrompts += 1;
    this.begin(run, true);
  }

  /** Enter begins a turn, but it may also open "/help", choose from a list or send nothing at all. */
  pressEnter(run: InteractiveRun): void {
    if (this.inFlightPanelIds.has(run.panelId)) return;
    this.submitPrompt(run);
    run.unconfirmedTurn = setTimeout(() => {
      run.unconfirmedTurn = undefined;
      run.announcedPrompts = 0;
      if (!run.settled && !run.isLeaving) this.rest(run);
    }, UNCONFIRMED_MS);
  }

  noticeOutput({ unconfirmedTurn }: InteractiveRun): void {
    unconfirmedTurn?.refresh();
  }

  read(run: InteractiveRun, event: TranscriptEvent): void {
    for (const toolUseId of answeredToolCalls(event)) run.openQuestions.delete(String(toolUseId));
    const sign = turnSignOf(event);
    if (sign === 'end') this.end(run);
    if (sign !== 'begin') return;
    this.confirm(run);
    if (run.announcedPrompts > 0) run.announcedPrompts -= 1;
    else this.begin(run);
  }

  private begin({ panelId, sessionId, runId, isLeaving }: InteractiveRun, isAsked = false): void {
    if (isLeaving || this.inFlightPanelIds.has(panelId)) return;
    this.inFlightPanelIds.add(panelId);
    // While it stands still, nobody can be asked about anything in its name.
    reviveQuickRunToRunning(this.deps.db, runId);
    this.deps.expectConversation(panelId);
    this.deps.tell('turn-start', { panelId, sessionId, runId, isAsked });
  }

  /** May be told twice of the same turn. */
  end(run: InteractiveRun): void {
    this.confirm(run);
    run.openQuestions.clear();
    if (this.deps.isPersistent(run)) this.rest(run);
    else if (!run.isLeaving) this.deps.sendAway(run.panelId);
  }

  private confirm(run: InteractiveRun): void {
    clearTimeout(run.unconfirmedTurn);
    run.unconfirmedTurn = undefined; // or the next output would start it again
  }

  private rest({ panelId, sessionId, runId }: InteractiveRun): void {
    this.inFlightPanelIds.delete(panelId);
    this.deps.tell('turn-end', { panelId, sessionId, runId });
  }
}
