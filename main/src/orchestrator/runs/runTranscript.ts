import type { TranscriptEntry, TranscriptPage } from '../../../../shared/types/conversation';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { shortenResults } from '../../../../shared/utils/shortenResults';
import { statement } from '../../database/statement';
import { type StoredEvent, StoredTranscript } from '../storedTranscript';

/** Whose words are wanted. Without any, all that was said in the run. */
export interface RunSpeakers {
  stepId?: string;
  /** The lane of one task. */
  taskId?: string;
  /** Only those who did no step: whoever watches the run, or leads it alone, and the person. */
  isAboveSteps?: boolean;
}

/** Events, of which a tool call takes two. */
const PAGE_LENGTH = 400;

const EVENTS = `
  FROM raw_events
  WHERE run_id = @runId AND event_type NOT IN ('step_transition', 'subagent_usage')
    AND (@stepId IS NULL OR payload_json ->> '$.halvoran_step_id' = @stepId)
    AND (@taskId IS NULL OR payload_json ->> '$.halvoran_spawn_key' = @runId || ':' || @taskId)
    AND (@isAboveSteps = 0 OR payload_json ->> '$.halvoran_step_id' IS NULL)`;

interface SpeakerValues {
  runId: string;
  stepId: string | null;
  taskId: string | null;
  isAboveSteps: 0 | 1;
}

const valuesOf = (runId: string, { stepId, taskId, isAboveSteps }: RunSpeakers): SpeakerValues => ({
  runId,
  stepId: stepId ?? null,
  taskId: taskId ?? null,
  isAboveSteps: isAboveSteps ? 1 : 0,
});

const newest = statement<
  [SpeakerValues & { before: number; limit: number }],
  StoredEvent & { id: number; type: string }
>(
  `SELECT id, event_type AS type, payload_json, created_at ${EVENTS} AND id < @before ORDER BY id DESC LIMIT @limit`,
);

const speaking = statement<
  [SpeakerValues & { pattern: string; limit: number }],
  StoredEvent & { id: number }
>(`
  SELECT id, payload_json, created_at ${EVENTS} AND payload_json LIKE @pattern ESCAPE '!'
  ORDER BY id DESC LIMIT @limit`);

const lastEvent = statement<[runId: string], { id: number | null }>(
  'SELECT MAX(id) AS id FROM raw_events WHERE run_id = ?',
);

/** The newest page or, with `before`, the one that ends there. Its positions are those of the stored events. */
export function readRunTranscript(
  db: DatabaseLike,
  runId: string,
  speakers: RunSpeakers = {},
  before?: number,
): TranscriptPage {
  const end = before ?? (lastEvent(db).get(runId)?.id ?? 0) + 1;
  const events = newest(db)
    .all({ ...valuesOf(runId, speakers), before: end, limit: PAGE_LENGTH })
    .reverse();
  const hasOlder = events.length === PAGE_LENGTH;
  const page = hasOlder ? events.slice(turnStart(events)) : events;
  const transcript = new StoredTranscript(runId);
  const entries = page.flatMap((event): TranscriptEntry[] => {
    const message = transcript.project(event);
    return message ? [{ ...message, id: `event-${event.id}`, position: event.id }] : [];
  });
  const unfinished = transcript.unfinished();
  shortenResults(entries, unfinished);
  return {
    entries,
    unfinished,
    before: (hasOlder && page[0]?.id) || null,
    end,
  };
}

const FOUND_AT_MOST = 500;

/** Where the person or an agent has said these words, oldest first. */
export function findInRunTranscript(
  db: DatabaseLike,
  runId: string,
  speakers: RunSpeakers,
  words: string,
): number[] {
  const asStored = JSON.stringify(words).slice(1, -1);
  const pattern = `%${asStored.replace(/[!%_]/g, '!$&')}%`;
  const wanted = words.toLowerCase();
  const isSaid = (event: StoredEvent) =>
    new StoredTranscript(runId)
      .project(event)
      ?.segments.some((segment) => segment.type === 'text' && segment.content.toLowerCase().includes(wanted));
  return speaking(db)
    .all({ ...valuesOf(runId, speakers), pattern, limit: FOUND_AT_MOST })
    .filter(isSaid)
    .map(({ id }) => id)
    .reverse();
}

/** A page begins with a turn, unless that would leave out half of it. */
function turnStart(events: readonly { type: string }[]): number {
  const end = events.findIndex(({ type }) => type === 'result' || type === 'agent_result');
  return end >= 0 && end < PAGE_LENGTH / 2 ? end + 1 : 0;
}
