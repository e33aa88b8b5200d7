/** Which client speaks to which tracker. */
import type { TrackerProvider } from '../../../../shared/types/trackerSync';
import type { TrackerAdapter } from './adapterTypes';
import { parseSourceSelection } from './baseline';
import { BeadsAdapter } from './beadsAdapter';
import { DartAdapter } from './dartAdapter';
import { TrackerCredentialsError } from './errors';
import { LinearAdapter } from './linearAdapter';
import { PlaneAdapter } from './planeAdapter';
import type { ConnectionRow } from './store';
import { requiredWorkspacePath } from './trackerAccess';

/** What a client reads of a connection, or of one that the user is about to make. */
export type TrackerPlace = Pick<
  ConnectionRow,
  'id' | 'provider' | 'workspace_id' | 'workspace_name' | 'base_url' | 'source_json'
>;

/** `secret` is empty for a tracker without keys. */
export type AdapterFactory = (place: TrackerPlace, secret: string) => TrackerAdapter;

/** `origin` is where a stand-in for the service listens. */
type MakeClient = (place: TrackerPlace, secret: string, origin?: string) => TrackerAdapter;

const CLIENTS: Record<TrackerProvider, MakeClient> = {
  linear: (_place, apiKey, origin) => new LinearAdapter({ apiKey, origin }),
  plane: ({ workspace_id, base_url, ...place }, apiKey, origin) =>
    new PlaneAdapter({
      apiKey,
      workspaceSlug: requiredSlug(workspace_id),
      baseUrl: origin ?? base_url ?? undefined,
      source: place.source_json === null ? undefined : parseSourceSelection(place),
    }),
  dart: (_place, apiKey, origin) => new DartAdapter({ apiKey, origin }),
  beads: (place) =>
    new BeadsAdapter({
      workspacePath: requiredWorkspacePath(place),
      expectedInstanceId: place.workspace_id,
      expectedPrefix: place.workspace_name,
    }),
};

/** With an address, the clients of all trackers talk to what listens there. */
export function createAdapterFactory(standInAddress?: string): AdapterFactory {
  return (place, secret) =>
    CLIENTS[place.provider](place, secret, standInAddress && `${standInAddress}/${place.provider}`);
}

function requiredSlug(slug: string | null): string {
  if (slug) return slug;
  throw new TrackerCredentialsError('Plane needs the workspace, as it stands in its address.');
}
