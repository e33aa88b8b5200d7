import { setTimeout as wait } from 'node:timers/promises';
import { END_OF_OPTIONS } from '../../utils/commandRunner';
import { askGit, gitErrorText } from './askGit';
import { commitTree, treeOf } from './commitTree';
import { checkoutOf } from './gitFolders';
import { LandingError, LandingStopped } from './landingErrors';
import { inLandingOrder } from './landingOrder';
import { checkedOutBranch, commitOf, isAncestor, isRepositoryRoot } from './refs';
import { joinedTree, replay } from './replay';
import { endLeftMove, MOVING, moveBranch, moveWhole } from './wholeMove';
import { listWorktrees } from './worktreeReads';

const HOOK_PATIENCE_MS = 2000;

export interface Landing {
  projectPath: string;
  worktreePath: string;
  /** The branch that receives the work. */
  target: string;
  /** Throws when the work must not land now. Asked directly before a branch moves. */
  confirm?: () => void;
}

/** The main branch gains one commit with exactly this message. */
export function squashOntoMain(landing: Landing, message: string): Promise<void> {
  const asOneCommit: Shape = (head, base) => squash(landing, head, base, message);
  return landOnMain(
    landing,
    asOneCommit,
    (reason) => `Failed to squash and merge worktree to main: ${reason}`,
  );
}

/** The main branch gains every commit of the worktree's branch. */
export function mergeOntoMain(landing: Landing): Promise<void> {
  return landOnMain(landing, withItsCommits(landing), () => 'Failed to merge worktree to main');
}

/** For a branch that nobody has checked out. Having nothing to add is fine. */
export async function mergeOntoBranch(landing: Landing): Promise<void> {
  await land(landing, withItsCommits(landing), branchWithoutCheckout(landing));
}

async function landOnMain(
  landing: Landing,
  shape: Shape,
  describe: (reason: string) => string,
): Promise<void> {
  try {
    if (await land(landing, shape, projectCheckout(landing))) return;
    const message = `No commits to merge. The branch is already up to date with ${landing.target}.`;
    throw new LandingStopped('nothing_to_land', message);
  } catch (error) {
    throw new LandingError(describe(gitErrorText(error)), error);
  }
}

/** Makes the commit that lands, on top of `base`. */
type Shape = (head: string, base: string) => Promise<string>;

const withItsCommits =
  ({ worktreePath, target }: Landing): Shape =>
  (head, base) =>
    replay(worktreePath, head, base, target);

interface Receiver {
  /** Throws when the target cannot be moved safely. */
  check(): Promise<void>;
  advance(from: string, to: string): Promise<void>;
}

/**
 * False when the target already holds every commit. The worktree follows at the very end, and goes back when the target
 * cannot take the work. That also settles a branch whose changes have come to the target by another way.
 */
function land(landing: Landing, shape: Shape, receiver: Receiver): Promise<boolean> {
  const { projectPath, worktreePath, target } = landing;
  return inLandingOrder(projectPath, target, async () => {
    await receiver.check();
    await endLeftMove(worktreePath);
    const head = await headOfCleanBranch(worktreePath);
    const base = await commitOf(projectPath, `refs/heads/${target}`);
    if (await isAncestor(worktreePath, head, base)) return false;

    const tip = await shape(head, base);
    await receiver.check(); // the replay may have taken minutes
    landing.confirm?.();
    await moveWhole({ place: worktreePath, from: head, to: tip, target }, async () => {
      await moveBranch(worktreePath, head, tip);
      landing.confirm?.();
      await receiver.check(); // a large worktree takes its time, too
      await receiver.advance(base, tip);
    });
    return true;
  });
}

/** Refuses what a replay would have to stash, commit or throw away first. */
async function headOfCleanBranch(worktreePath: string): Promise<string> {
  if (!(await isRepositoryRoot(worktreePath))) throw new Error(`There is no worktree at ${worktreePath}.`);
  if (!(await checkedOutBranch(worktreePath))) {
    throw new Error('The worktree has no branch checked out, or a rebase is still in progress.');
  }
  const question = ['status', '--porcelain', '--untracked-files=no', '--ignore-submodules=dirty'];
  if (await askGit(worktreePath, question)) {
    throw new Error('The worktree has uncommitted changes. Commit or discard them first.');
  }
  return commitOf(worktreePath, 'HEAD');
}

function projectCheckout({ projectPath, target }: Landing): Receiver {
  const place = checkoutOf(projectPath) ?? projectPath;
  return {
    async check() {
      // A merge moves whatever branch is checked out, and the user may have switched.
      const branch = await checkedOutBranch(projectPath);
      if (branch !== target) {
        const message = `The project has ${branch || 'no branch'} checked out, not ${target}.`;
        throw new LandingStopped('other_branch', message);
      }
      await endLeftMove(place);
    },
    async advance(from, to) {
      const keepingEdits = ['-c', 'merge.autoStash=false'];
      const merge = ['merge', '--quiet', '--ff-only', '--no-overwrite-ignore', END_OF_OPTIONS, to];
      try {
        await moveWhole({ place, from, to, target }, () =>
          untilLanded(askGit(projectPath, [...keepingEdits, ...merge], MOVING), () =>
            isAncestor(projectPath, to, `refs/heads/${target}`),
          ),
        );
      } catch (error) {
        const words = gitErrorText(error);
        if (!words.includes('would be overwritten by merge')) throw error;
        throw new LandingStopped('files_in_the_way', words, { cause: error });
      }
    },
  };
}

/**
 * Git moves the branch last of all, and then starts a hook of the user's. That may go on for long, or start something
 * that never ends. The branch also tells when git has moved another one, which somebody had just checked out.
 */
async function untilLanded(merge: Promise<unknown>, hasLanded: () => Promise<boolean>): Promise<void> {
  const ended = merge.then(() => true);
  for (;;) {
    const isOver = await Promise.race([ended, wait(HOOK_PATIENCE_MS, false, { ref: false })]);
    if (await hasLanded().catch(() => false)) return void ended.catch(() => {});
    if (isOver) throw new Error('Git has ended well, but the branch is where it was.');
  }
}

function branchWithoutCheckout({ projectPath, target }: Landing): Receiver {
  return {
    async check() {
      const checkout = (await listWorktrees(projectPath)).find(({ branch }) => branch === target);
      if (checkout) throw new Error(`${target} is checked out in ${checkout.path}.`);
    },
    async advance(from, to) {
      await askGit(projectPath, ['update-ref', END_OF_OPTIONS, `refs/heads/${target}`, to, from]);
    },
  };
}

async function squash(
  { worktreePath, target }: Landing,
  head: string,
  base: string,
  message: string,
): Promise<string> {
  const tree = await joinedTree(worktreePath, head, base, target);
  if (tree === (await treeOf(worktreePath, base))) return base;
  if (!message.trim()) throw new Error('The commit needs a message.');
  return commitTree(worktreePath, tree, [base], message);
}
