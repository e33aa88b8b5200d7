/** What the agents of a run have said so far, for views that open late. */
import { deriveEventType, narrowStreamPayload, TypedEventNarrowing } from '../../../../shared/streamParser';
import type { RunStreamEnvelope } from '../../../../shared/types/runStream';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import type { UnifiedMessage } from '../../../../shared/types/unifiedMessage';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { parseTimestamp } from '../../../../shared/utils/timestamps';
import { statement } from '../../database/statement';
import { type StoredEvent, StoredTranscript } from '../storedTranscript';

/** Which part of a run is wanted: that of one step, or of the lane of one task. */
export interface RunEventFilter {
  stepId?: string;
  taskId?: string;
  /** The newest so many. */
  limit?: number;
}

const events = statement<
  [{ runId: string; stepId: string | null; taskId: string | null; limit: number }],
  StoredEvent
>(`
  SELECT payload_json, created_at FROM (
    SELECT id, payload_json, created_at FROM raw_events
    WHERE run_id = @runId
      AND (@stepId IS NULL OR payload_json ->> '$.halvoran_step_id' = @stepId)
      AND (@taskId IS NULL OR payload_json ->> '$.halvoran_spawn_key' = @runId || ':' || @taskId)
    ORDER BY created_at DESC, id DESC LIMIT @limit
  ) ORDER BY created_at, id`);

const ALL = -1;

function readEvents(db: DatabaseLike, runId: string, { stepId, taskId, limit = ALL }: RunEventFilter) {
  return events(db).all({ runId, stepId: stepId ?? null, taskId: taskId ?? null, limit });
}

/** The same envelopes as those that went to the page, with the times at which they were stored. */
export function selectRunRawStreamEvents(
  db: DatabaseLike,
  runId: string,
  logger?: LoggerLike,
  filter: RunEventFilter = {},
): RunStreamEnvelope[] {
  const narrowing = new TypedEventNarrowing(logger && { verbose: (message) => logger.debug(message) });
  return readEvents(db, runId, filter).map(({ payload_json, created_at }) => {
    const payload = narrowStreamPayload(parsedJson(payload_json) ?? payload_json, narrowing);
    return {
      type: deriveEventType(payload),
      payload,
      timestamp: parseTimestamp(created_at).toISOString(),
    };
  });
}

export function selectRunUnifiedMessages(
  db: DatabaseLike,
  runId: string,
  logger?: LoggerLike,
  { limit, ...filter }: RunEventFilter = {},
): UnifiedMessage[] {
  // All events, whatever the limit: an early one may hold the call that a late one answers.
  const messages = projectEvents(runId, readEvents(db, runId, filter), logger);
  return limit === undefined ? messages : messages.slice(-limit);
}

// By the order of writing, which has an index: a run may have 50,000 events.
const latestWritten = statement<[runId: string, count: number], StoredEvent>(`
  SELECT payload_json, created_at FROM (
    SELECT id, payload_json, created_at FROM raw_events WHERE run_id = ? ORDER BY id DESC LIMIT ?
  ) ORDER BY created_at, id`);

/** What the last events say, at the same cost for a run of any length. Tools called before them may be missing. */
export function selectLatestMessages(db: DatabaseLike, runId: string, eventCount: number): UnifiedMessage[] {
  return projectEvents(runId, latestWritten(db).all(runId, eventCount));
}

function projectEvents(runId: string, stored: StoredEvent[], logger?: LoggerLike): UnifiedMessage[] {
  const transcript = new StoredTranscript(runId, logger);
  return stored.flatMap((event) => transcript.project(event) ?? []);
}
