import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import type { TrackerFieldOptions, TrackerState } from '../../../../shared/types/trackerSync';
import type { TaskChangeRouter } from '../../orchestrator/taskChangeRouter';
import type { TrackerAdapter } from './adapterTypes';
import { parseSourceSelection } from './baseline';
import type { ConnectionRow } from './store';

export interface OutboxDeps {
  db: DatabaseLike;
  /** The client of the pass. */
  adapterFor: (connection: ConnectionRow) => TrackerAdapter;
  router: Pick<TaskChangeRouter, 'applyChange'>;
  nowIso: () => string;
  logger?: LoggerLike;
}

const NO_COUNTS = {
  /** State writes that the tracker took. */
  sent: 0,
  created: 0,
  /** Of these, ideas. */
  pushedIdeas: 0,
  contentWritten: 0,
  /** Somebody had changed the same in the tracker. */
  contentWithheld: 0,
  archived: 0,
  guardedConflicts: 0,
  guardedConverged: 0,
  failedTerminal: 0,
  retriesScheduled: 0,
  ambiguousResolved: 0,
  superseded: 0,
  /** Filed for an item that is gone by now. */
  orphanedCreates: 0,
};
export type DrainReport = typeof NO_COUNTS & { authPaused: boolean; pausedBecause?: string };

export function emptyReport(): DrainReport {
  return { ...NO_COUNTS, authPaused: false };
}

/** What the rows of one drain share. The tracker's lists are asked for once, and only when a row needs them. */
export class DrainContext {
  readonly report = emptyReport();
  readonly adapter: TrackerAdapter;
  private states?: TrackerState[];
  private fieldOptions?: TrackerFieldOptions;

  constructor(
    readonly deps: OutboxDeps,
    readonly connection: ConnectionRow,
  ) {
    this.adapter = deps.adapterFor(connection);
  }

  /** Empty while the connection has no source. */
  async loadStates(): Promise<TrackerState[]> {
    if (!this.connection.source_json) return [];
    this.states ??= await this.adapter.listStates(parseSourceSelection(this.connection));
    return this.states;
  }

  async loadFieldOptions(): Promise<TrackerFieldOptions> {
    this.fieldOptions ??= await this.adapter.listFieldOptions();
    return this.fieldOptions;
  }
}
