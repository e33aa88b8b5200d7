import type { AgentResult } from './agentMessages';
import { type BackgroundTasks, shouldHoldFlowTurnOpen } from './backgroundTasks';
import type { MessageId } from './streamingPromptInput';

/**
 * What a result of the agent means for the turn under way.
 *   "other"   it ends a turn that the agent took by itself, and ours is still to come
 *   "steered" somebody spoke into the turn, and the agent goes on with that
 *   "held"    tasks go on in the background, or one has ended and the agent is about to speak of it
 *   "failed"  the agent gave up
 *   "ended"   the turn is over
 */
export type ResultMeaning = 'other' | 'steered' | 'held' | 'failed' | 'ended';

export interface TurnSituation {
  messageId: MessageId;
  isAnswered: boolean;
  isSteered: boolean;
  /** A workflow run lasts until its background work is done; a person's chat does not wait for it. */
  isRunTurn: boolean;
  tasks: BackgroundTasks;
}

export function judgeResult(result: AgentResult, turn: TurnSituation): ResultMeaning {
  if (!turn.isAnswered && !answers(result, turn.messageId)) return 'other';
  if (turn.isSteered && result.isCutShort) return 'steered';
  if (result.isError && !result.isOutOfTurns) return 'failed';
  return turn.isRunTurn && shouldHoldFlowTurnOpen(turn.tasks) ? 'held' : 'ended';
}

/** The agent may take our message into a turn of its own, so it is not enough to ask who began the turn. */
function answers({ answered, isAgentsOwn }: AgentResult, messageId: MessageId): boolean {
  return answered ? answered.includes(messageId) : !isAgentsOwn;
}
