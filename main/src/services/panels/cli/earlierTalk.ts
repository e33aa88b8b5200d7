import type { HistoryItem } from '../ai/AbstractAIPanelManager';
import type { CliSpawnOptions } from './cliContract';

/** Characters of earlier talk that a new conversation is told. */
const HISTORY_LENGTH = 50_000;

/** The chat so far, without the message that is about to be sent. */
export function spokenBefore(prompt: string, history: readonly HistoryItem[]): string[] {
  const last = history.at(-1);
  const earlier = last?.message_type === 'user' && last.content === prompt ? history.slice(0, -1) : history;
  return earlier.map(({ message_type, content }) => `${message_type}: ${content}`);
}

/** For an agent that remembers nothing of the conversation: the message, after what was said. */
export function withEarlierTalk({
  prompt,
  history = [],
}: Pick<CliSpawnOptions, 'prompt' | 'history'>): string {
  if (history.length === 0) return prompt;
  const said = history.join('\n\n').slice(-HISTORY_LENGTH);
  return `This is what was said in this conversation before:\n\n${said}\n\nThe next message:\n\n${prompt}`;
}
