/*
 * Runs a change to the database in its turn and inside a transaction, and holds back what
 * listeners should hear until that has succeeded. The change gets a `StoreWrite`, through which it
 * queries and collects its news.
 */
import type {
  PersistentAgentsChange,
  PersistentAgentThreadEvent,
} from '../../../../shared/types/persistentAgents';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { SerialQueues } from '../../utils/serialQueues';
import { emitPersistentAgentsChanged, emitPersistentAgentThreadEvent } from '../rpc/events';

/** One transaction, and what is told about it once it is committed. */
export interface StoreWrite {
  readonly db: DatabaseLike;
  /** When it runs. */
  readonly now: string;
  newId(): string;
  tellChange(kind: PersistentAgentsChange['kind'], agentId: string | null): void;
  tellThread(agentId: string, kind: PersistentAgentThreadEvent['kind'], messageIds?: string[]): void;
}

export interface StoreWriterDeps {
  db: DatabaseLike;
  now: () => Date;
  newId: () => string;
}

/** Runs writes one after the other for each key, each in a transaction of its own. */
export class StoreWriter {
  private readonly queues = new SerialQueues<string>();

  constructor(private readonly deps: StoreWriterDeps) {}

  write<Result>(key: string, change: (write: StoreWrite) => Result): Promise<Result> {
    // Taken off the object and called bare, so `now` and `newId` must not depend on `this`.
    const { db, now, newId } = this.deps;
    return this.queues.runInTurn(key, () => {
      const news: (() => void)[] = [];
      const write: StoreWrite = {
        db,
        now: now().toISOString(),
        newId,
        tellChange: (kind, agentId) => news.push(() => emitPersistentAgentsChanged({ kind, agentId })),
        tellThread: (agentId, kind, messageIds = []) =>
          news.push(() => emitPersistentAgentThreadEvent({ agentId, kind, messageIds })),
      };
      // The result is not awaited, so a change has to finish synchronously. If it throws, the loop
      // below is never reached and the collected news is dropped.
      const result = db.transaction(() => change(write))();
      for (const tell of news) tell();
      return result;
    });
  }
}

const MAX_ERROR_LENGTH = 500;

/**
 * Cuts without a mark: of 620 UTF-16 units the first 500 remain.
 */
export function shortenError(text: string): string {
  return text.slice(0, MAX_ERROR_LENGTH);
}
