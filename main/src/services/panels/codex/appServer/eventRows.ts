import { statement } from '../../../../database/statement';

/**
 * Stores what Codex has told about a run. An event with a key takes the place of the one before it.
 *
 * The unique index on dedup_key is partial, so the conflict has to repeat its condition.
 */
export const storeEvent = statement<
  [runId: string, type: string, payload: string, at: string, key: string | null]
>(`
  INSERT INTO raw_events (run_id, event_type, payload_json, created_at, dedup_key)
  VALUES (?, ?, ?, ?, ?)
  ON CONFLICT (dedup_key) WHERE dedup_key IS NOT NULL DO UPDATE SET
    payload_json = excluded.payload_json,
    created_at = excluded.created_at`);
