/** What one inbound pass or sweep of a connection works with. */
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import type { StateMapping, TrackerSelection, TrackerState } from '../../../../shared/types/trackerSync';
import type { EntityRow } from '../../orchestrator/backlog/entityTable';
import type { ReviewItemRouter } from '../../orchestrator/reviewItemRouter';
import type { TaskChangeRouter } from '../../orchestrator/taskChangeRouter';
import type { TrackerAdapter } from './adapterTypes';
import { parseSourceSelection } from './baseline';
import { type FieldMappings, fieldMappingsOf } from './fieldComparison';
import { resolveEffectiveMapping, resolveStageIds, type StageIds } from './stateMapping';
import type { ConnectionRow, LinkRow } from './store';

export interface InboundDeps {
  db: DatabaseLike;
  adapter: TrackerAdapter;
  router: Pick<TaskChangeRouter, 'applyChange'>;
  /** For findings about what was decided alone. */
  reviewRouter?: Pick<ReviewItemRouter, 'applyReviewItem'>;
  nowIso: () => string;
  logger?: LoggerLike;
  /** After an item that was here already got its issue: what differs has to go out. */
  onAdopted?: (connection: ConnectionRow, link: LinkRow) => void;
}

/** What this pass may take over. "held" waits for "Sync now". */
export interface Directions {
  pull: boolean;
  status: 'runs' | 'held' | 'off';
}

const NO_COUNTS = {
  imported: 0,
  updated: 0,
  skipped: 0,
  /** Another connection to the same workspace has the issue. */
  crossScopeSkips: 0,
  conflictsOpened: 0,
  autoResolved: 0,
  archivedRemotely: 0,
  stageDeferred: 0,
  importDeferred: 0,
  contentDeferred: 0,
  /** A live run holds the item. */
  entityLocked: 0,
  unmappedFieldValues: 0,
};
export type InboundReport = typeof NO_COUNTS;

export function emptyInboundReport(): InboundReport {
  return { ...NO_COUNTS };
}

export interface SyncContext extends InboundDeps {
  connection: ConnectionRow;
  directions: Directions;
  selection: TrackerSelection;
  states: TrackerState[];
  stateMapping: StateMapping;
  stageIds: StageIds;
  fields: FieldMappings;
  report: InboundReport;
}

export async function openContext(
  deps: InboundDeps,
  connection: ConnectionRow,
  directions: Directions,
): Promise<SyncContext> {
  const selection = parseSourceSelection(connection);
  const states = await deps.adapter.listStates(selection);
  return {
    ...deps,
    connection,
    directions,
    selection,
    states,
    stateMapping: resolveEffectiveMapping(states, connection.state_mapping_json),
    stageIds: resolveStageIds(deps.db, connection.project_id),
    fields: fieldMappingsOf(connection, await deps.adapter.listFieldOptions()),
    report: emptyInboundReport(),
  };
}

/**
 * How a pass leaves an issue. "settled": nothing is left to do. "held": it has to be offered again. "stopping": a write
 * of ours to it is under way, so nobody can tell yet who changed what.
 */
export type Outcome = 'settled' | 'held' | 'stopping';

export type LocalEntity = Pick<
  EntityRow,
  'id' | 'ref' | 'title' | 'body' | 'stage_id' | 'priority' | 'category' | 'archived_at' | 'version'
>;
