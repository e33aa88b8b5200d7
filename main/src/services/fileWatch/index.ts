/**
 * Hears of changes in a worktree. `GitFileWatcher` and `WorktreeChangeNotifier` decide what they mean.
 *
 *   watchTree.ts        the files, with everything below a folder
 *   gitFolderWatch.ts   what git does to them: staging, commits, switches
 */
export { watchGitFolder } from './gitFolderWatch';
export { TreeWatch } from './watchTree';
