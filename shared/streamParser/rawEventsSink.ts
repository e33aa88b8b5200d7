import type { EventRouter } from './eventRouter';
import { derivePersistedEventType, type PersistedEvent, type SubagentUsageEvent } from './eventTypes';

/** As much of a database as the sink needs. */
export interface RawEventsDatabase {
  prepare(sql: string): { run(...params: string[]): unknown };
}

const INSERT_EVENT = `
  INSERT INTO raw_events (run_id, event_type, payload_json, created_at)
  VALUES (?, ?, ?, ?)`;

// The unique index on dedup_key is partial, so the conflict has to repeat its condition. The row keeps its
// id and with it its place in the transcript.
const REPLACE_EVENT = `
  INSERT INTO raw_events (run_id, event_type, payload_json, created_at, dedup_key)
  VALUES (?, ?, ?, ?, ?)
  ON CONFLICT (dedup_key) WHERE dedup_key IS NOT NULL DO UPDATE SET
    event_type = excluded.event_type,
    payload_json = excluded.payload_json,
    created_at = excluded.created_at`;

/**
 * Stores every event of the runs it follows, whole and in order, before the router's sender goes on. A
 * full or locked database costs rows and warnings, never the agent's turn.
 *
 * A run needs its row in `workflow_runs`; whatever else has events to keep brings a sink of its own.
 */
export class RawEventsSink {
  private readonly insert: ReturnType<RawEventsDatabase['prepare']>;
  private readonly skipped: ReadonlySet<string>;
  private readonly leaveRouter = new Map<string, () => void>();

  /** Throws when the database has no place for events. */
  constructor(
    private readonly db: RawEventsDatabase,
    private readonly logger?: { warn(message: string): void },
    options: { skipEventTypes?: Iterable<string> } = {},
  ) {
    this.insert = db.prepare(INSERT_EVENT);
    this.skipped = new Set(options.skipEventTypes);
  }

  /** Takes the place of an earlier subscription of the same run, so that no event is stored twice. */
  attachToRouter<Event extends PersistedEvent>(router: EventRouter<Event>, runId: string): void {
    this.dispose(runId);
    this.leaveRouter.set(
      runId,
      router.onRun(runId, (event) => this.store(runId, event)),
    );
  }

  /** Leaves one run, or all of them. */
  dispose(runId?: string): void {
    for (const id of runId === undefined ? [...this.leaveRouter.keys()] : [runId]) {
      this.leaveRouter.get(id)?.();
      this.leaveRouter.delete(id);
    }
  }

  /** Keeps one row per key, with the latest figures. */
  persistSubagentUsage(runId: string, event: SubagentUsageEvent, dedupKey: string): void {
    this.write(runId, event, (...columns) => this.db.prepare(REPLACE_EVENT).run(...columns, dedupKey));
  }

  private store(runId: string, event: PersistedEvent): void {
    this.write(runId, event, (...columns) => this.insert.run(...columns));
  }

  private write(runId: string, event: PersistedEvent, run: (...columns: string[]) => void): void {
    try {
      const type = derivePersistedEventType(event);
      if (!this.skipped.has(type)) run(runId, type, JSON.stringify(event), new Date().toISOString());
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error);
      this.logger?.warn(`[rawEventsSink] insert failed for runId=${runId}: ${reason}`);
    }
  }
}
