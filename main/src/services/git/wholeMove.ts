/**
 * A landing takes the files of a checkout from one commit to another. When git is cut off on the way, or the disk is
 * full, new files stand among old ones, and no later landing gets past them. So every move is noted down first.
 */
import { copyFileSync, lstatSync, rmSync, type Stats, statSync, writeFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir, uptime } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { isFolderTrusted } from '../../orchestrator/permissionRules';
import { processOfTools, RunFailure, type RunOptions, runGitExit } from '../../utils/commandRunner';
import { withLock } from '../../utils/mutex';
import { listProcessTable, readProcessAges } from '../../utils/processListing';
import { isAlive } from '../../utils/processTree';
import { replaceFile } from '../../utils/replaceFile';
import { askGit, gitErrorText, withGitEnv } from './askGit';
import { linkedWorktrees } from './cutOffWork';
import { parseNamesZ } from './gitDiffParsers';
import { checkoutOf, gitFoldersAt, textOf } from './gitFolders';
import { LandingStopped } from './landingErrors';
import { namesOwnPrograms } from './ownPrograms';
import { checkedOutBranch, commitOf, findCommit, isAncestor } from './refs';

export interface Move {
  /** The root of a checkout. */
  place: string;
  from: string;
  to: string;
  /** The branch that receives the work. Once it holds `to`, there is no way back. */
  target: string;
}

/** Lies in git's own folder of the checkout while it moves. */
const MARK = 'halvoran-move';
/** Git locks the index so soon after the mark is made. A later lock is somebody else's. */
const LOCKING_MS = 10_000;
const LOOKING_AGAIN_MS = 2000;

/**
 * A git that moves files may end its work after the program has quit. If it then told of its progress, as it does after
 * two seconds, it would end at once, since nobody listens.
 */
export const MOVING: RunOptions = { outlivesQuit: true, env: { GIT_PROGRESS_DELAY: '1000000' } };

/** When `work` fails, the files go back. What others have written meanwhile stays. */
export async function moveWhole(move: Move, work: () => Promise<void>): Promise<void> {
  const mark = await noteMove(move);
  try {
    await work();
  } catch (error) {
    const wasKilled = error instanceof RunFailure && (error.killed || error.signal !== '');
    if (!(await endCutOffMove(move, wasKilled))) throw error;
  }
  rmSync(mark, { force: true });
}

/** `mover` is the process whose git moves the files. */
export async function noteMove(move: Move, mover = processOfTools()): Promise<string> {
  const mark = markOf(move.place);
  await replaceFile(mark, [move.from, move.to, mover, move.target].join(' '));
  return mark;
}

/**
 * At a start: takes back what the last process has left half done in the checkouts of a project, once no git that
 * outlived it is at work there. Rejects when some of it has to stay.
 */
export async function endCutOffMoves(projectPath: string, runsFilters: boolean): Promise<void> {
  const places = [checkoutOf(projectPath) ?? projectPath, ...linkedWorktrees(projectPath)];
  const endIn = async (place: string) => {
    // A folder that was copied may bring such a mark, and filters that would run for it.
    if (!readMark(place) || (!runsFilters && namesOwnPrograms(place) && !isFolderTrusted(place))) return;
    while (await isStillLanding(place, isMoving)) await wait(LOOKING_AGAIN_MS, undefined, { ref: false });
  };
  await Promise.all(places.map(endIn));
}

/** The same for whoever is about to land there, and keeps all others from it. */
export async function endLeftMove(place: string): Promise<void> {
  if (await isStillLanding(place, async (left) => left.mover !== processOfTools() && isMoving(left))) {
    throw new LandingStopped('still_landing', `Git is still busy with an earlier landing in ${place}.`);
  }
}

/** If not, what is left of the landing has ended. A start and a landing never put the same files back at once. */
function isStillLanding(place: string, isAtWork: (left: LeftMove) => Promise<boolean>): Promise<boolean> {
  const look = async () => {
    const left = readMark(place);
    if (!left) return false;
    const isBusy = await isAtWork(left);
    // With what follows from it: a hook may go on for long, and work in the same place.
    if (isBusy && !(await hasLanded(left.move))) return true;
    await endCutOffMove(left.move, !isBusy);
    return false;
  };
  return withLock(`left-landing-${place}`, look, Infinity);
}

interface LeftMove {
  move: Move;
  mover: number;
  begunAt: number;
}

function readMark(place: string): LeftMove | undefined {
  const mark = markOf(place);
  // Older ones name a group of processes, by its first one.
  const [, from, to, mover, target] = /^(\w+) (\w+) -?(\d+) (.+)$/.exec(textOf(mark) ?? '') ?? [];
  if (!from || !to || !target) return undefined;
  return { move: { place, from, to, target }, mover: Number(mover), begunAt: statSync(mark).mtimeMs };
}

/** By a program that runs beside this one, or by a git that has outlived its own. */
async function isMoving({ move, mover, begunAt }: LeftMove): Promise<boolean> {
  if (await isOlderThan(begunAt, mover)) return true;
  // The last argument is where the files go. Nothing else tells git from what a hook has left, which may never end.
  const isOurs = ({ command }: { command: string }) =>
    command.endsWith(move.to) || command.endsWith(move.from);
  return (await listProcessTable()).some(isOurs);
}

/** A process that is younger than its mark has only been given the same number. */
async function isOlderThan(time: number, pid: number): Promise<boolean> {
  const since = (Date.now() - time) / 1000;
  if (uptime() < since || !isAlive(pid)) return false;
  const age = (await readProcessAges([pid])).get(pid);
  return age === undefined || age > since - 1;
}

/** True when the work has landed all the same. */
async function endCutOffMove(move: Move, wasKilled = true): Promise<boolean> {
  const { place, from, to } = move;
  const mark = markOf(place);
  try {
    const begunAt = statSync(mark).mtimeMs;
    if (wasKilled) await removeLeftLocks(place, begunAt);
    // A power failure may have taken the commit along. Then nobody can tell its files from others.
    const isKnown = (await findCommit(place, to)) !== null;
    const isThere = await hasLanded(move);
    if (isKnown && !isThere) {
      const head = await commitOf(place, 'HEAD');
      if (head === to) await moveBranch(place, to, from);
      else if (head === from) await restoreFiles(move, begunAt);
    }
    rmSync(mark, { force: true });
    return isThere;
  } catch (error) {
    const words = `${place} stays between the commits ${from} and ${to}: ${gitErrorText(error)}`;
    throw new LandingStopped('half_done', words, { cause: error });
  }
}

/** Somebody may have deleted the branch since, or given it another name. */
async function hasLanded({ place, to, target }: Move): Promise<boolean> {
  const [commit, tip] = await Promise.all([findCommit(place, to), findCommit(place, `refs/heads/${target}`)]);
  return commit !== null && tip !== null && isAncestor(place, commit, tip);
}

/** Takes index and files along. Edits in progress stay, and one that is in the way stops it. */
export async function moveBranch(worktreePath: string, from: string, to: string): Promise<void> {
  if ((await commitOf(worktreePath, 'HEAD')) !== from) {
    throw new Error('The branch has new commits since this landing began. Land it again.');
  }
  // Files that were written again with the same content would count as edited.
  await runGitExit(worktreePath, REFRESH, withGitEnv(worktreePath));
  const branch = await checkedOutBranch(worktreePath);
  // Unlike a reset this can spare ignored files, which may be the only copy of a key or a database.
  const move = ['checkout', '--quiet', '--no-overwrite-ignore', '-B', branch, to];
  try {
    await askGit(worktreePath, [...WITHOUT_HOOKS, ...move], MOVING);
  } catch (error) {
    const file = gitErrorText(error).match(/would be overwritten by checkout:\n\t(.+)/)?.[1];
    if (!file) throw error;
    // Git's own words do not say whose file it is, and are the same for one in the project.
    throw new Error(`${file} in the worktree is in the way. Commit it, or move it out of there.`);
  }
}

const WITHOUT_HOOKS = ['-c', 'core.hooksPath=/dev/null'];
const REFRESH = [...WITHOUT_HOOKS, 'update-index', '-q', '--refresh'];

const markOf = (place: string): string => join(gitFolderOf(place), MARK);
const gitFolderOf = (place: string): string => gitFoldersAt(place)[0] ?? place;

/** A git that was killed leaves them, and then no other can work there. */
async function removeLeftLocks(place: string, begunAt: number): Promise<void> {
  const [folder = place, shared = folder] = gitFoldersAt(place);
  const remove = (lock: string, latest: number) => {
    const lockedAt = statSync(lock, { throwIfNoEntry: false })?.birthtimeMs ?? 0;
    if (lockedAt >= begunAt && lockedAt < latest) rmSync(lock, { force: true });
  };
  remove(join(folder, 'index.lock'), begunAt + LOCKING_MS);
  // Those of the branch come last, and each lasts for a moment only.
  const branch = join(shared, 'refs/heads', await checkedOutBranch(place));
  for (const ref of [join(folder, 'HEAD'), join(folder, 'ORIG_HEAD'), branch])
    remove(`${ref}.lock`, Infinity);
}

/** Gives back what a git that did not come to its end has replaced, added and deleted. */
async function restoreFiles({ place, from, to }: Move, begunAt: number): Promise<void> {
  const changed = async (kind: string) => {
    const question = ['diff-tree', '-r', '-z', '--name-only', `--diff-filter=${kind}`, from, to];
    return parseNamesZ(await askGit(place, question));
  };
  const [written, deleted] = await Promise.all([changed('d'), changed('D')]);
  const touched = [written, deleted].map((paths) =>
    paths.filter((path) => hasChangedSince(place, path, begunAt)),
  );

  const folder = await mkdtemp(join(tmpdir(), 'halvoran-index-'));
  const giveBack = async (paths: string[], where: string[], options?: RunOptions) => {
    if (paths.length === 0) return;
    const list = join(folder, 'paths');
    writeFileSync(list, paths.join('\0'));
    const these = [`--pathspec-from-file=${list}`, '--pathspec-file-nul'];
    const restore = ['--literal-pathspecs', 'restore', ...where, `--source=${from}`, ...these];
    await askGit(place, [...WITHOUT_HOOKS, ...restore], options);
  };
  try {
    const [writtenNow = [], deletedNow = []] = touched;
    if (writtenNow.length + deletedNow.length > 0) {
      // An index of our own, in which git knows the new files.
      const index = { env: { GIT_INDEX_FILE: join(folder, 'index') } };
      copyFileSync(join(gitFolderOf(place), 'index'), index.env.GIT_INDEX_FILE);
      await askGit(place, [...WITHOUT_HOOKS, 'read-tree', '--reset', to], index);
      await runGitExit(place, REFRESH, withGitEnv(place, index));
      const question = ['diff-files', '--name-only', '-z'];
      const different = new Set(parseNamesZ(await askGit(place, question, index)));
      const ours: string[] = [];
      for (const path of writtenNow) {
        if (!different.has(path) || (await isUnfinished(place, path, to))) ours.push(path);
      }
      await giveBack(ours, ['--staged', '--worktree'], index);
      // Only now, since a new folder or link may have stood in their place.
      await giveBack(
        deletedNow.filter((path) => !entryAt(place, path)),
        ['--staged', '--worktree'],
        index,
      );
    }
    // Git replaces its own index after the files, and whole. That also tells where each submodule stands.
    const older = await askGit(place, ['diff-index', '--cached', '--name-only', '-z', to]);
    const isOlder = new Set(parseNamesZ(older));
    const newer = [...written, ...deleted].filter((path) => !isOlder.has(path));
    await giveBack(newer, ['--staged']);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** For what is not there any more, its folder tells. */
function hasChangedSince(place: string, path: string, time: number): boolean {
  const entry = entryAt(place, path);
  return entry ? entry.ctimeMs >= time : hasChangedSince(place, dirname(path), time);
}

/** What has exactly this path. What a link leads to has another one. */
function entryAt(place: string, path: string): Stats | undefined {
  const folder = dirname(path);
  if (folder !== path && !entryAt(place, folder)?.isDirectory()) return undefined;
  return lstatSync(join(place, path), { throwIfNoEntry: false });
}

/** Whether git had begun to write the file, or had only made room for it. */
async function isUnfinished(place: string, path: string, commit: string): Promise<boolean> {
  const entry = entryAt(place, path);
  if (!entry) return true;
  const begun = textOf(join(place, path))?.replace(/\uFFFD+$/, ''); // it may end inside a character
  if (!entry.isFile() || begun === undefined) return false;
  return (await askGit(place, ['cat-file', '--filters', `${commit}:${path}`])).startsWith(begun);
}
