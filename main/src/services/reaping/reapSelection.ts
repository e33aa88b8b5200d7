import type { ReapSelection } from '../../../../shared/types/reaping';
import type { SystemProcessEntry, SystemSnapshot } from '../../../../shared/types/systemSnapshot';
import { isWithin } from '../../utils/isWithin';
import { mentionsPath, selectSweepSet } from '../processSnapshot/classify';

export type ReapSnapshot = Pick<SystemSnapshot, 'generatedAt' | 'worktrees' | 'processes'>;
export type ReapWorktree = ReapSnapshot['worktrees'][number];
/** Others carry no number by which they could be ended. */
export type ReapProcess = Exclude<SystemProcessEntry, { bucket: 'foreign' }>;

export interface SelectedTargets {
  worktrees: ReapWorktree[];
  processes: ReapProcess[];
}

export type SelectionRefusal = 'not_found' | 'not_reapable';

/** What a selection means in this snapshot. Confirming and carrying out ask alike. */
export function selectReapTargets(
  selection: ReapSelection,
  snapshot: ReapSnapshot,
): SelectedTargets | SelectionRefusal {
  const known = snapshot.processes.filter((one): one is ReapProcess => one.bucket !== 'foreign');
  const surelyOurs = known.filter(({ bucket }) => bucket !== 'suspected');
  switch (selection.kind) {
    case 'row': {
      const { pids = [], worktreePaths = [] } = selection;
      const processes = known.filter(({ pid }) => pids.includes(pid));
      const named = snapshot.worktrees.filter(({ path }) => worktreePaths.includes(path));
      if (named.some(isSomebodysCheckout)) return 'not_reapable';
      const worktrees = named.filter((tree) => !isWorkedIn(tree, snapshot, processes));
      if (worktrees.length < named.length && worktrees.length + processes.length === 0) return 'not_reapable';
      return orNothing({ worktrees, processes });
    }
    case 'card': {
      const { worktreePath } = selection;
      const worktrees = snapshot.worktrees.filter(({ path }) => path === worktreePath);
      if (worktrees.some(isSomebodysCheckout)) return 'not_reapable';
      if (worktrees.length === 0) return 'not_found';
      return { worktrees, processes: surelyOurs.filter((one) => worksIn(one, worktreePath)) };
    }
    case 'kill-all-of-type':
      return orNothing({
        worktrees: [],
        processes: surelyOurs.filter(({ processType }) => processType === selection.processType),
      });
    case 'reap-all-stale': {
      const processes = selectSweepSet(known);
      const worktrees = snapshot.worktrees.filter(
        (tree) => tree.tag === 'orphaned' && !isWorkedIn(tree, snapshot, processes),
      );
      return orNothing({ worktrees, processes });
    }
  }
}

function orNothing(targets: SelectedTargets): SelectedTargets | 'not_found' {
  return targets.worktrees.length + targets.processes.length > 0 ? targets : 'not_found';
}

/** The user's own files, or what another project or instance works on. */
function isSomebodysCheckout({ tag }: ReapWorktree): boolean {
  return tag === 'project-checkout' || tag === 'other-project' || tag === 'sibling-owned';
}

function isWorkedIn(
  { path }: ReapWorktree,
  { processes }: ReapSnapshot,
  targets: readonly SystemProcessEntry[],
): boolean {
  return processes.some(
    (one) => !targets.includes(one) && (worksIn(one, path) || mentionsPath(one.command, path)),
  );
}

function worksIn({ worktreePath }: SystemProcessEntry, folder: string): boolean {
  return worktreePath !== null && isWithin(worktreePath, folder);
}
