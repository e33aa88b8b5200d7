/*
 * Builds a backlog with one tracker connection that points at a container in the scripted
 * trackers, and wires up what inbound sync takes. The container has to be added first, because its
 * id goes into the connection's stored source. The accessors query the database again by the
 * connection's id, so a test sees what a sync has written and not what was inserted here.
 */
import { ReviewItemRouter } from '../../main/src/orchestrator/reviewItemRouter';
import { LinearAdapter } from '../../main/src/services/trackerSync/linearAdapter';
import {
  type ConnectionPatch,
  type ConnectionRow,
  getConnection,
  getLinkByExternal,
  type LinkRow,
  type NewConnection,
  updateConnectionSettings,
} from '../../main/src/services/trackerSync/store';
import type { InboundDeps } from '../../main/src/services/trackerSync/syncContext';
import { type Container, type ScriptedTrackers, scriptedTrackers } from '../stand-ins/trackers';
import { type Backlog, backlog } from './backlog';
import { trackerConnection } from './trackerConnection';

export interface TrackedProject extends Backlog {
  trackers: ScriptedTrackers;
  team: Container;
  deps: InboundDeps;
  /** As it is stored now. */
  connection(): ConnectionRow;
  configure(patch: ConnectionPatch): void;
  linkOf(externalId: string): LinkRow;
}

/** A backlog, its inbox, and a connection to a team in the scripted Linear. */
export async function trackedProject(given: Partial<NewConnection> = {}): Promise<TrackedProject> {
  const project = backlog();
  const trackers = await scriptedTrackers();
  const team = trackers.model.addContainer('Ferry');
  const source = { containerId: team.id, narrowId: 'all', narrowKind: 'all', label: 'Ferry' };
  // A test that gives its own source_json replaces the tie to the container above altogether;
  // nothing is merged inside the JSON.
  const { id } = trackerConnection(project, { source_json: JSON.stringify(source), ...given });
  return {
    ...project,
    trackers,
    team,
    deps: {
      db: project.db,
      adapter: new LinearAdapter({ apiKey: trackers.apiKey, origin: trackers.addressOf('linear') }),
      router: project.router,
      reviewRouter: ReviewItemRouter.initialize(project.db),
      nowIso: () => new Date().toISOString(),
    },
    // The `!` here and in linkOf checks nothing at run time.
    connection: () => getConnection(project.db, id)!,
    configure: (patch) => updateConnectionSettings(project.db, id, patch),
    linkOf: (externalId) => getLinkByExternal(project.db, id, externalId)!,
  };
}
