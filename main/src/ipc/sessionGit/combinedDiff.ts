/*
 * Answers with the text, the counts and the files of one change in a session's worktree.
 * `readCombinedDiff` takes the first that applies: chosen commits, an uncommitted scope, the
 * committed work, or everything as it stands. Only the last two need `resolveCombinedDiffBase`,
 * since chosen commits bring their own starting point. `resolvedBase` tells the caller what the
 * text was compared with; it is null for uncommitted scopes and where no base was found.
 */
import type { DiffScope } from '../../../../shared/types/gitDiff';
import type { LoggerLike } from '../../../../shared/types/seams';
import type { Session } from '../../../../shared/types/session';
import type { CombinedDiff } from '../../../../shared/types/sessionGit';
import {
  askAboutFiles,
  askGit,
  type Changes,
  emptyTree,
  findCommit,
  listUntrackedFiles,
  readChanges,
} from '../../services/git';
import { noChanges, parseRenamesZ } from '../../services/git/gitDiffParsers';
import {
  countRows,
  createUntrackedFileDiffBlock,
  readUntrackedFiles,
} from '../../services/git/untrackedFiles';
import type { GitDiffManager } from '../../services/gitDiffManager';
import type { WorktreeManager } from '../../services/worktreeManager';
import { END_OF_OPTIONS } from '../../utils/commandRunner';
import { errorMessage } from '../../utils/errorMessage';
import { resolveSessionDiffBaseRef } from '../sessionFileStats';
import { findComparisonBranch } from './comparisonBranch';
import { readWorktreeDiff } from './worktreeDiff';

export interface DiffDeps {
  gitDiffManager: GitDiffManager;
  worktreeManager: WorktreeManager;
  sessionManager: { getProjectForSession(sessionId: string): { path: string } | undefined };
  logger: LoggerLike;
}

export interface DiffRequest {
  /** Commits of the session, counted from its newest one, which is 1. They win over the other two. */
  executionIds?: number[];
  scope?: DiffScope;
  /** Of that scope, these files alone. */
  paths?: string[];
  /** Without a scope: leaves out the text, which can be long, and its stats. The groups have counts of their own. */
  withoutText?: boolean;
  comparisonRef?: string;
}

export async function readCombinedDiff(
  deps: DiffDeps,
  session: Session,
  { executionIds, scope, paths, withoutText, comparisonRef }: DiffRequest,
): Promise<CombinedDiff> {
  const { worktreePath } = session;
  // An empty list counts as no choice: without the check, `Math.min()` of nothing would give
  // Infinity for the newest commit.
  if (executionIds && executionIds.length > 0) return readCommits(deps, session, executionIds);
  if (scope && scope !== 'committed')
    return { ...(await readScope(worktreePath, scope, paths)), resolvedBase: null };
  const base = await resolveCombinedDiffBase(deps, session, worktreePath, comparisonRef);
  if (scope) return readCommitted(worktreePath, base, paths);
  return readWorktreeDiff(deps.gitDiffManager, worktreePath, base, withoutText);
}

/**
 * Where the session's work begins: at the chosen ref, at its recorded branch point, or where it left the main branch.
 * Never at the tip of that branch while there is a common ancestor, or its later commits would show backwards.
 */
async function resolveCombinedDiffBase(
  deps: DiffDeps,
  session: Session,
  worktreePath: string,
  comparisonRef: string | undefined,
): Promise<string | null> {
  const { logger } = deps;
  if (comparisonRef) {
    const chosen = await resolveSessionDiffBaseRef(worktreePath, [comparisonRef]);
    if (chosen) return chosen;
    logger.warn(
      `[IPC:git] comparisonRef "${comparisonRef}" unresolvable in ${worktreePath}, falling back to the session default`,
    );
  }
  const recorded = await resolveSessionDiffBaseRef(worktreePath, [session.baseCommit]);
  if (recorded) return recorded;
  try {
    // `comparisonBranchOf` throws for a session without a project; the catch below turns that into
    // a null base.
    const tip = await resolveSessionDiffBaseRef(worktreePath, [await comparisonBranchOf(deps, session)]);
    // Unrelated histories leave no branch point, and then the tip itself is the base.
    return tip && ((await findBranchPoint(worktreePath, tip)) ?? tip);
  } catch (error) {
    logger.warn(`[IPC:git] Could not resolve a comparison branch for session ${session.id}:`, {
      error: errorMessage(error),
    });
    return null;
  }
}

/** Null for histories that have nothing in common. */
async function findBranchPoint(worktreePath: string, tip: string): Promise<string | null> {
  try {
    // Git exits with an error where there is no common ancestor, so that case ends in the catch.
    const ancestor = await askGit(worktreePath, ['merge-base', END_OF_OPTIONS, tip, 'HEAD']);
    return await resolveSessionDiffBaseRef(worktreePath, [ancestor.trim()]);
  } catch {
    return null;
  }
}

async function comparisonBranchOf(
  { worktreeManager, sessionManager }: DiffDeps,
  session: Session,
): Promise<string> {
  const project = sessionManager.getProjectForSession(session.id);
  if (!project) throw new Error('Project not found for session');
  return findComparisonBranch(worktreeManager, session, project);
}

async function readCommits(deps: DiffDeps, session: Session, executionIds: number[]): Promise<CombinedDiff> {
  // Ids count backwards, so the lowest is the newest. For [2, 4] the history is read down to 4,
  // and the diff runs from the parent of commit 4 to commit 2; commit 3 is in it too, though
  // nobody chose it.
  const [newestId, oldestId] = [Math.min(...executionIds), Math.max(...executionIds)];
  const { worktreePath } = session;
  const branch = await comparisonBranchOf(deps, session);
  const commits = await deps.gitDiffManager.getCommitHistory(worktreePath, oldestId, branch);
  const [newest, oldest] = [commits[newestId - 1], commits[oldestId - 1]];
  if (!newest || !oldest) throw new Error(`The session has no commit ${newest ? oldestId : newestId}.`);
  // A root commit has no parent, so it is compared with the empty tree and shows as wholly added.
  const from = (await findCommit(worktreePath, `${oldest.hash}^`)) ?? (await emptyTree(worktreePath));
  const { diff, stats, changedFiles } = await deps.gitDiffManager.captureCommitDiff(
    worktreePath,
    from,
    newest.hash,
  );
  return { diff, stats, changedFiles, resolvedBase: from };
}

async function readCommitted(
  worktreePath: string,
  base: string | null,
  paths: string[] | undefined,
): Promise<CombinedDiff> {
  // The base may have moved on since the session left it. If main went from A to B and the session
  // began at A, this compares with A; B would otherwise show up reversed.
  const from = base && (await findBranchPoint(worktreePath, base));
  const changes = from
    ? await readFiles(worktreePath, ['diff'], [from, 'HEAD'], paths)
    : { diff: '', stats: noChanges(), changedFiles: [] };
  return { ...changes, resolvedBase: from };
}

async function readScope(
  worktreePath: string,
  scope: Exclude<DiffScope, 'committed'>,
  paths: string[] | undefined,
) {
  switch (scope) {
    case 'staged':
      // The index against HEAD; without `--cached`, as below, it is the worktree against the
      // index.
      return readFiles(worktreePath, ['diff', '--cached'], [], paths);
    case 'unstaged':
      return readFiles(worktreePath, ['diff'], [], paths);
    case 'untracked':
      return readUntracked(worktreePath, paths);
  }
}

/** Without `paths`, all of them. A renamed file is compared with what it was under its earlier name. */
async function readFiles(
  worktreePath: string,
  command: string[],
  revisions: string[],
  paths: string[] | undefined,
): Promise<Changes> {
  if (!paths) return readChanges(worktreePath, command, ...revisions);
  // Asked without the paths, because git can pair a rename only when it sees both names. Limited
  // to the new name, the file would look entirely new.
  const renames = ['--name-status', '-z', '--diff-filter=R', END_OF_OPTIONS, ...revisions];
  const earlierNames = parseRenamesZ(await askAboutFiles(worktreePath, [...command, ...renames]));
  // With a.ts renamed to b.ts, the path b.ts becomes b.ts and a.ts; a path without an earlier name
  // stays alone, as the empty list is flattened away.
  const names = paths.flatMap((path) => [path, earlierNames.get(path) ?? []].flat());
  // Names are taken literally, so that brackets or stars in a file name match only themselves.
  // This is an option of git itself and has to stand before the command.
  return readChanges(worktreePath, ['--literal-pathspecs', ...command], ...revisions, '--', ...names);
}

/** Counts the rows that the page shows, as the group of these files does. */
async function readUntracked(worktreePath: string, paths: string[] | undefined) {
  const changedFiles = (await listUntrackedFiles(worktreePath)).filter(
    (file) => !paths || paths.includes(file),
  );
  let diff = '';
  let additions = 0;
  for await (const { file, content } of readUntrackedFiles(worktreePath, changedFiles)) {
    diff += createUntrackedFileDiffBlock(file, content);
    additions += countRows(content);
  }
  // Untracked files have no earlier state to lose rows from, hence no deletions.
  return { diff, stats: { additions, deletions: 0, filesChanged: changedFiles.length }, changedFiles };
}
