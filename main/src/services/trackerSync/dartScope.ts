/**
 * Dart lists its dartboards by title only, and no spaces. Workspaces name them "<Space>/<Board>", from which the
 * spaces follow. A dartboard that is gone lists as empty, so nothing may be read before its title is found here.
 */
import type {
  NarrowKind,
  TrackerGroup,
  TrackerGroupListing,
  TrackerSelection,
} from '../../../../shared/types/trackerSync';
import type { ClientKeyScope } from './adapterTypes';
import { TrackerApiError } from './errors';

/** Statuses belong to the whole workspace. */
const STATE_SCOPE = 'workspace';

export function groupDartboards(dartboards: readonly string[]): TrackerGroupListing {
  const spaces = new Set(dartboards.flatMap((title) => spaceOf(title) ?? []));
  const loose = dartboards.filter((title) => spaceOf(title) === null);
  const sections = [
    { label: 'Spaces', groups: [...spaces].map((space) => groupOfSpace(dartboards, space)) },
    { label: 'Dartboards', groups: loose.map(groupOfBoard) },
  ];
  return { sections: sections.filter(({ groups }) => groups.length > 0) };
}

/** Those that a selection reads. */
export function resolveScopeBoards(dartboards: readonly string[], selection: TrackerSelection): string[] {
  return boardsOf(dartboards, selection.containerId, selection.narrowKind);
}

/** Where a new task goes that has no parent. */
export function resolveCreateBoard(dartboards: readonly string[], selection: TrackerSelection): string {
  const boards = resolveScopeBoards(dartboards, selection);
  const { containerId, narrowKind, pushContainerId } = selection;
  if (narrowKind !== 'space' || pushContainerId === undefined) return boards[0]!;
  if (boards.includes(pushContainerId)) return pushContainerId;
  throw new TrackerApiError(
    'dart',
    null,
    `dartboard "${pushContainerId}" is not part of the Dart space "${containerId}" — it was renamed, deleted or moved. Re-pick the source in Settings → Integrations.`,
  );
}

/** Where a lost create is looked for. A space and a dartboard may share a name; only the kind tells them apart. */
export function resolveRecoveryBoards(
  dartboards: readonly string[],
  { containerId, narrowKind }: Pick<ClientKeyScope, 'containerId' | 'narrowKind'>,
): string[] {
  if (containerId === null) throw new TrackerApiError('dart', null, 'no dartboard to look for the task on');
  const isUnnamedSpace =
    !dartboards.includes(containerId) && spaceMembers(dartboards, containerId).length > 0;
  return boardsOf(dartboards, containerId, narrowKind ?? (isUnnamedSpace ? 'space' : 'all'));
}

/** Never empty. */
function boardsOf(dartboards: readonly string[], container: string, kind: NarrowKind): string[] {
  const boards =
    kind === 'space'
      ? spaceMembers(dartboards, container)
      : dartboards.filter((title) => title === container);
  if (boards.length > 0) return boards;
  const problem =
    kind === 'space'
      ? `the Dart space "${container}" has no dartboards left`
      : `the dartboard "${container}" no longer exists`;
  throw new TrackerApiError('dart', null, `${problem}. Pick the source again.`);
}

function spaceMembers(dartboards: readonly string[], space: string): string[] {
  return dartboards.filter((title) => title.startsWith(`${space}/`));
}

function spaceOf(title: string): string | null {
  const end = title.indexOf('/');
  return end < 0 ? null : title.slice(0, end);
}

function groupOfSpace(dartboards: readonly string[], space: string): TrackerGroup {
  const [pushContainerId] = spaceMembers(dartboards, space);
  return {
    id: `space:${space}`,
    name: space,
    key: null,
    sourceLabel: `${space} · whole space`,
    selection: { containerId: space, narrowId: 'all', narrowKind: 'space', pushContainerId },
    stateScopeKey: STATE_SCOPE,
  };
}

function groupOfBoard(title: string): TrackerGroup {
  return {
    id: `board:${title}`,
    name: title,
    key: null,
    sourceLabel: title,
    selection: { containerId: title, narrowId: 'all', narrowKind: 'all' },
    stateScopeKey: STATE_SCOPE,
  };
}
