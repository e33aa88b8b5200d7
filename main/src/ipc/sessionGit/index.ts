/**
 * What the page can do with the branch of a session. `createGitOps` beside this folder is the table of contents.
 *
 *   comparisonBranch.ts   what the work is compared with; comparisonBases.ts offers the choice
 *   worktreeDiff.ts       the change as it stands, combinedDiff.ts what the page wants to see of it
 *   commitAll.ts          commits it
 *   landing.ts            brings it to the main branch; closeOut.ts tells the backlog and the runs
 *
 * Import each module by its own path.
 */
export {};
