/**
 * What stands behind project.ts, which answers the page.
 *
 *   beginHistory.ts         makes a repository of a plain folder
 *   projectScript.ts        the Run button
 *   followProject.ts        finds what is known of a repository again after it was moved
 *   takeConversationsAlong.ts   so that agents remember there what was said
 *   projectDeletion.ts      clears a repository of what we have made in it
 *   repositoryMaturity.ts   whether a repository is a fresh start
 */
export { beginHistory } from './beginHistory';
export { followProject, isProjectGone, type ProjectMoveDeps } from './followProject';
export { deleteProjectWithSessions, type ProjectDeletionDeps } from './projectDeletion';
export { startProjectScript, stopProjectScriptInternal } from './projectScript';
export { ESTABLISHED_COMMITS, isEstablishedRepo, RECHECK_MS } from './repositoryMaturity';
