/*
 * Translates HTTP requests under /v1/ into calls of the sync rules. The path is taken apart, the
 * token is turned into a device, and a key built from method and path picks the rule. Refusals
 * thrown on the way are left to the caller, and undefined passes a request on to the next route.
 */
import {
  type ConflictKind,
  type ConflictPayload,
  type PushBatch,
  SYNC_EPOCH_HEADER,
  SYNC_LIMITS,
} from '../../../shared/types/remoteSyncWire';
import type { Accounts } from './accounts';
import type { Route } from './server';
import type { SyncRules } from './syncRules';

/** Of every request that has one. */
interface SyncBody extends PushBatch {
  name: string;
  fingerprint: string;
  resolution: string;
  atSeq: number;
  hash: string;
  key: string;
  label: string;
  action: 'claim' | 'release';
  id: string;
  kind: ConflictKind;
  entityId: string;
  payload: ConflictPayload;
}

/** What the sync service answers to which request. Bodies come from our own program and are taken as they are. */
export function syncRoutes(sync: SyncRules, accounts: Accounts): Route {
  return ({ method, path, query, headers, body: sent }) => {
    // Split first and decoded afterwards, so an id sent as "a%2Fb" stays one part and arrives as
    // "a/b". The slice drops the empty part before the leading slash.
    const [version, area, project = '', action, conflict = ''] = path
      .split('/')
      .slice(1)
      .map(decodeURIComponent);
    // Leaves before the token is looked at, so requests for other routes are not refused here.
    if (version !== 'v1' || !['head', 'projects', 'tracker-claims'].includes(area ?? '')) return undefined;
    const device = accounts.byToken(headers.authorization);
    const body = sent as SyncBody;
    // The id is replaced by a fixed word: POST /v1/projects/42/push becomes "POST projects
    // :project push". Empty parts fall out, which gives the shorter keys.
    switch ([method, area, project && ':project', action].filter(Boolean).join(' ')) {
      case 'GET head':
        return {
          body: sync.head(device),
          headers: { [SYNC_EPOCH_HEADER]: sync.epochOf(device.accountId) },
        };
      case 'GET projects':
        return { body: { projects: sync.listProjects(device.accountId) } };
      case 'POST projects':
        return { status: 201, body: { project: sync.createProject(device, body.name, body.fingerprint) } };
      case 'GET projects :project changes': {
        // A larger limit is cut down without an error, and hasMore tells the client to go on.
        const limit = Math.min(Number(query.get('limit')), SYNC_LIMITS.maxPullLimit);
        const page = { since: Number(query.get('since')), limit, reset: query.get('reset') === 'true' };
        return { body: sync.changes(device, project, page) };
      }
      case 'POST projects :project push':
        return { body: sync.push(device, project, body) };
      case 'POST projects :project conflicts':
        // The conflict id is not in the key, so both requests end up here: with an id it resolves,
        // without one it files.
        return {
          body: {
            conflict: conflict
              ? sync.resolveConflict(device, project, conflict, body.resolution)
              : sync.fileConflict(device, project, body),
          },
        };
      case 'POST projects :project checksum':
        return { body: sync.checksum(device, project, body) };
      case 'POST tracker-claims':
        return { body: sync.claim(device, body.key, body.label, body.action) };
      default:
        return undefined;
    }
  };
}
