import { randomUUID } from 'node:crypto';
import type { QueuedInput } from '../../../../shared/types/conversation';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { groupedBy } from '../../../../shared/utils/groupedBy';
import { statement } from '../statement';

const insert = statement<[recipient: string, id: string, text: string]>(
  'INSERT INTO waiting_messages (recipient, message_id, text) VALUES (?, ?, ?)',
);

const insertUnderWay = statement<[recipient: string, id: string, text: string]>(
  'INSERT INTO waiting_messages (recipient, message_id, text, is_under_way) VALUES (?, ?, ?, 1)',
);

const WAITING = 'FROM waiting_messages WHERE recipient = ? AND is_under_way = 0';

const list = statement<[recipient: string], QueuedInput & { position: number }>(
  `SELECT position, message_id AS id, text ${WAITING} ORDER BY position`,
);

const listAll = statement<[], QueuedInput & { recipient: string }>(`
  SELECT recipient, message_id AS id, text FROM waiting_messages WHERE is_under_way = 0 ORDER BY position`);

const remove = statement<[recipient: string, id: string]>(`DELETE ${WAITING} AND message_id = ?`);

const THESE = 'position IN (SELECT value FROM json_each(?))';
const send = statement<[positions: string]>(`UPDATE waiting_messages SET is_under_way = 1 WHERE ${THESE}`);
const putBack = statement<[positions: string]>(`UPDATE waiting_messages SET is_under_way = 0 WHERE ${THESE}`);
const forget = statement<[positions: string]>(`DELETE FROM waiting_messages WHERE ${THESE}`);

const forgetSaid = statement<[recipient: string, said: string]>(`
  DELETE FROM waiting_messages WHERE recipient = ? AND is_under_way = 1 AND instr(?, text) > 0`);

const wakeAll = statement<[]>('UPDATE waiting_messages SET is_under_way = 0 WHERE is_under_way = 1');
const forgetOrphans = statement<[]>(`
  DELETE FROM waiting_messages
  WHERE recipient NOT IN (SELECT id FROM tool_panels) AND recipient NOT IN (SELECT 'run:' || id FROM workflow_runs)`);

/** Messages on their way to an agent. One of the two says what has come of it. */
export interface Delivery {
  text: string;
  /** The agent has them. */
  confirm(): void;
  /** It does not: they wait again, before all others. */
  putBack(): void;
}

/** The agent that leads a run works under the id of the run as its panel, but no chat delivers what it is to hear. */
export const runAsRecipient = (runId: string): string => `run:${runId}`;

/** What people say to agents that are at work. It waits here for the end of their turn, also over a restart. */
export class WaitingMessages {
  /** A recipient is the panel of a chat, or `runAsRecipient`. */
  constructor(private readonly db: DatabaseLike) {}

  /** `id` is the page's own one of the message. */
  add(recipient: string, text: string, id: string = randomUUID()): void {
    const trimmed = text.trim();
    if (trimmed) insert(this.db).run(recipient, id, trimmed);
  }

  list(recipient: string): QueuedInput[] {
    return list(this.db)
      .all(recipient)
      .map(({ id, text }) => ({ id, text }));
  }

  listAll(): Map<string, QueuedInput[]> {
    return groupedBy(listAll(this.db).all(), ({ recipient }) => recipient);
  }

  /** False when it is under way already. */
  remove(recipient: string, id: string): boolean {
    return remove(this.db).run(recipient, id).changes > 0;
  }

  /** One that need not wait. It does after all when the program ends before somebody has said what came of it. */
  send(recipient: string, text: string, id: string): Delivery {
    const position = insertUnderWay(this.db).run(recipient, id, text).lastInsertRowid;
    return this.deliveryOf(text, [Number(position)]);
  }

  /** All that wait, as one message, and only once. */
  take(recipient: string): Delivery | undefined {
    const messages = list(this.db).all(recipient);
    if (messages.length === 0) return undefined;
    const positions = messages.map(({ position }) => position);
    send(this.db).run(JSON.stringify(positions));
    return this.deliveryOf(messages.map(({ text }) => text).join('\n\n'), positions);
  }

  private deliveryOf(text: string, places: readonly number[]): Delivery {
    const positions = JSON.stringify(places);
    return {
      text,
      confirm: () => void forget(this.db).run(positions),
      putBack: () => void putBack(this.db).run(positions),
    };
  }
}

/** The conversation holds them now. They must not wait again if the program ends before somebody has confirmed that. */
export function forgetSaidMessages(db: DatabaseLike, recipient: string, said: string): void {
  forgetSaid(db).run(recipient, said);
}

/** After a start: nothing is under way any more, and nobody is left whom the last process could not reach. */
export function wakeWaitingMessages(db: DatabaseLike): void {
  wakeAll(db).run();
  forgetOrphans(db).run();
}
