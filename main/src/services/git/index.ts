/**
 * What the program asks of git, one module for each subject. WorktreeManager and GitDiffManager are the tables of
 * contents; start there.
 *
 *   askGit.ts        how every command runs, whatever the user has configured; gitEnv.ts and ownPrograms.ts see to that
 *   refs.ts          names, commits, and whether a folder is a checkout at all
 *   addWorktree.ts   and removeWorktree.ts, branches.ts, worktreeReads.ts, commitLog.ts
 *   commitLeftWork.ts   keeps what a worktree holds when it goes
 *   relinkWorktrees.ts   mends the links between a repository that was moved and its worktrees
 *   cutOffWork.ts    what a crash has left half removed, and how the next start ends it
 *   changes.ts       what changed between two states; diffGroups.ts sorts it by where it stands
 *   gitDiffParsers.ts   reads what git prints about them; untrackedFiles.ts shows what git does not know yet
 *   gitExclude.ts    keeps our own files out of them
 *   landing.ts       how work reaches another branch; replay.ts, wholeMove.ts and landingOrder.ts serve it
 *
 * Imports the process layer and nothing of sessions or the database.
 */
export { addWorktree, type CreatedWorktree, newPlaceBelow, placeBelow } from './addWorktree';
export { askAboutFiles, askGit, gitErrorText } from './askGit';
export { createBranchRef, deleteBranch } from './branches';
export { type Changes, getWorktreeStatus, listUntrackedFiles, readChanges } from './changes';
export { readCommitLog } from './commitLog';
export { listAbandonedLandings, listBegunRemovals, removeLandingPlace } from './cutOffWork';
export { getDiffGroups } from './diffGroups';
export { gitFoldersOf } from './gitFolders';
export { mergeOntoBranch, mergeOntoMain, squashOntoMain } from './landing';
export { LandingError, LandingStopped, MergeConflictError, PushError } from './landingErrors';
export { landingsEnded } from './landingOrder';
export { generateMergeCommands, generateSquashCommands } from './landingRecipes';
export { getRemoteUrlAndBranch, gitPush } from './push';
export {
  branchExists,
  checkedOutBranch,
  commitOf,
  emptyTree,
  findCommit,
  hasBranchesAt,
  isPartOfOtherCheckout,
  isRepositoryRoot,
  repositoryAround,
  resolveGitRefToSha,
} from './refs';
export { isWorktreeOf, relinkWorktrees } from './relinkWorktrees';
export { invalidateDiskUsage, removeWorktree, type WorktreeCleanup } from './removeWorktree';
export { listConflictedFiles } from './replay';
export { endCutOffMoves } from './wholeMove';
export {
  countOwnCommitsFromReflog,
  getBranchLandingState,
  getHeadCommit,
  getOriginBranch,
  getProjectMainBranch,
  getRepositoryCheckout,
  hasChangesToRebase,
  listBranches,
  listWorktrees,
  type WorktreeEntry,
} from './worktreeReads';
