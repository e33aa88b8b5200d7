import type { DatabaseLike } from '../../../../../shared/types/seams';
import { unheardAnswers } from '../../../orchestrator/inbox/questionTable';
import type { HistoryItem } from '../ai/AbstractAIPanelManager';
import type { CliSpawnOptions } from './cliContract';
import type { ChildIdentity } from './warmChildren';

/** Characters of earlier talk that a new conversation is told. */
const HISTORY_LENGTH = 50_000;

/** The chat so far, without the message that is about to be sent. */
export function spokenBefore(prompt: string, history: readonly HistoryItem[]): string[] {
  const last = history.at(-1);
  const earlier = last?.message_type === 'user' && last.content === prompt ? history.slice(0, -1) : history;
  return earlier.map(({ message_type, content }) => `${message_type}: ${content}`);
}

/**
 * What an agent is sent: the person's message, after what it has missed. That is all earlier talk where it remembers
 * none, and what was answered just before it was cut off.
 */
export function messageFor(
  db: DatabaseLike,
  agent: Pick<ChildIdentity, 'runId' | 'spawnKey'>,
  { prompt, history = [] }: Pick<CliSpawnOptions, 'prompt' | 'history'>,
  remembers: boolean,
): string {
  if (!remembers && history.length === 0) return prompt;
  const answers = unheardAnswers(db, agent);
  const message = answers ? `${answers}\n\n${prompt}` : prompt;
  if (remembers) return message;
  const said = history.join('\n\n').slice(-HISTORY_LENGTH);
  return `This is what was said in this conversation before:\n\n${said}\n\nThe next message:\n\n${message}`;
}
