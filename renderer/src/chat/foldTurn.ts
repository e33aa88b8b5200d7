import { reasonInWords } from '../../../shared/agents/failures';
import type { MessageMetadata, ToolCall, UnifiedMessage } from '../../../shared/types/unifiedMessage';
import { withoutAbsent } from '../../../shared/utils/withoutAbsent';
import { noticeInWords } from '../sessions/failure';
import { deedOf } from './deeds';

/** What stands in a conversation, a row each. */
export type ChatItem =
  | { kind: 'person'; id: string; text: string; sentAt: number }
  | ({ kind: 'agent'; id: string; text: string; at: number; isStopped?: boolean } & Pick<
      MessageMetadata,
      'proposalId' | 'needsSignIn'
    >)
  | { kind: 'notice'; id: string; text: string; at: number; mark: 'done' | 'fail' | 'pause' }
  | WorkItem;

/** Tool calls and thoughts between two texts, as far as they have one purpose. */
export interface WorkItem {
  kind: 'work';
  id: string;
  calls: ToolCall[];
  thoughts: string[];
  startedAt: number;
  /** When the agent went on. Absent for the last thing it did. */
  endedAt?: number;
}

/** The rows of one turn, from its messages. */
export function foldTurn(messages: readonly UnifiedMessage[]): ChatItem[] {
  const items: ChatItem[] = [];
  for (const message of messages) {
    const now = Date.parse(message.timestamp);
    if (message.role === 'system') {
      closeWork(items, now);
      addNotice(items, message);
    } else {
      for (const [index, segment] of message.segments.entries()) {
        const id = `${message.id}:${index}`;
        if (segment.type === 'tool_call') addCall(items, id, segment.tool, now);
        else if (segment.content.trim() === '') continue;
        else if (segment.type === 'thinking') openWork(items, id, now).thoughts.push(segment.content);
        else {
          closeWork(items, now);
          items.push(
            message.role === 'user'
              ? { kind: 'person', id, text: segment.content, sentAt: now }
              : {
                  kind: 'agent',
                  id,
                  text: segment.content,
                  at: now,
                  ...withoutAbsent({
                    proposalId: message.metadata?.proposalId,
                    needsSignIn: message.metadata?.needsSignIn,
                  }),
                },
          );
        }
      }
    }
  }
  return items;
}

function addCall(items: ChatItem[], id: string, call: ToolCall, now: number): void {
  const { kind } = deedOf(call);
  if (kind === 'housekeeping') return;
  const work = openWork(items, id, now);
  if (joins(kind, work.calls)) work.calls.push(call);
  else {
    closeWork(items, now);
    items.push({ kind: 'work', id, calls: [call], thoughts: [], startedAt: now });
  }
}

/** Looking something up belongs to whatever the agent was about. Each helper has a line of its own. */
function joins(kind: ReturnType<typeof deedOf>['kind'], calls: readonly ToolCall[]): boolean {
  const [first] = calls;
  if (!first || kind === 'look') return true;
  return kind === deedOf(first).kind && kind !== 'delegate' && kind !== 'ask';
}

/** The row that work goes on in: the last one, unless something was said since. */
function openWork(items: ChatItem[], id: string, now: number): WorkItem {
  const last = items.at(-1);
  if (last?.kind === 'work') return last;
  const work: WorkItem = { kind: 'work', id, calls: [], thoughts: [], startedAt: now };
  items.push(work);
  return work;
}

function closeWork(items: readonly ChatItem[], now: number): void {
  const last = items.at(-1);
  if (last?.kind === 'work') last.endedAt ??= now;
}

function addNotice(items: ChatItem[], { id, segments, metadata, timestamp }: UnifiedMessage): void {
  const at = Date.parse(timestamp);
  const text = segments.map((segment) => (segment.type === 'text' ? segment.content : '')).join('\n');
  const last = items.at(-1);
  if (metadata?.systemSubtype === 'interrupted') {
    if (last?.kind === 'agent') last.isStopped = true;
    else items.push({ kind: 'notice', id, at, mark: 'pause', text: 'Stopped here' });
  } else if (metadata?.systemSubtype === 'error') {
    const reason = reasonInWords(text);
    if (last?.kind === 'agent' && last.text === reason) items.pop(); // some agents say it themselves as well
    items.push({ kind: 'notice', id, at, mark: 'fail', text: noticeInWords(reason) });
  } else {
    const hasFailed = metadata?.taskStatus !== undefined && metadata.taskStatus !== 'completed';
    // Claude tells the end of every longer command, and the row above says already that it ran.
    if (metadata?.taskKind === 'command' && !hasFailed && last?.kind === 'work') return;
    items.push({ kind: 'notice', id, at, mark: hasFailed ? 'fail' : 'done', text });
  }
}
