import { z } from 'zod';
import type { DatabaseLike, LoggerLike } from '../../../../../../shared/types/seams';
import { errorMessage } from '../../../../utils/errorMessage';
import { storeEvent } from './eventRows';
import type { ServerNotification } from './frames';

export const CODEX_RAW_NOTIFICATION_EVENT_TYPE = 'codex_app_server_notification';

/** Pieces of what "item/completed" tells whole. They would fill the database. */
const PASSING_METHODS = ['item/commandExecution/outputDelta', 'item/agentMessage/delta'];

const ofTurn = z.object({ threadId: z.string(), turnId: z.string() });

/** Keeps what Codex reports about all threads of a run, from which its tokens can be counted again. */
export class CodexRawNotificationSink {
  constructor(
    private readonly db: DatabaseLike,
    private readonly logger: LoggerLike,
  ) {}

  /** Never throws: an exception here would end the agent in the middle of its turn. */
  persist(runId: string, { method, params }: ServerNotification): void {
    if (PASSING_METHODS.includes(method)) return;
    try {
      // Readers look for the method at the beginning of the text.
      const payload = JSON.stringify({ method, params });
      const at = new Date().toISOString();
      const key = snapshotKey(runId, method, params);
      storeEvent(this.db).run(runId, CODEX_RAW_NOTIFICATION_EVENT_TYPE, payload, at, key);
    } catch (error) {
      this.logger.warn(`[CodexSdkManager] "${method}" of run ${runId} is not stored: ${errorMessage(error)}`);
    }
  }
}

/** The diff of a turn comes whole with every change, and only the last one counts. */
function snapshotKey(runId: string, method: string, params: unknown): string | null {
  const turn = method === 'turn/diff/updated' ? ofTurn.safeParse(params).data : undefined;
  return turn ? `codex-turn-diff:${runId}:${turn.threadId}:${turn.turnId}` : null;
}
