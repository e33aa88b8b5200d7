/*
 * Keeps the git status of sessions current and answers the RPC questions about diffs. Two watchers
 * for each session, one on its files and one on its git folder, lead to the same refresh, and the
 * status manager sends out what changed. `followed` remembers which path each session is watched
 * at, so that following can be repeated and ended cleanly.
 */
import type { AppServices } from '../ipc/services';
import { readWorktreeDiff } from '../ipc/sessionGit/worktreeDiff';
import { emitGuarded, gitStatusEvents } from '../orchestrator/rpc/events';
import { watchGitFolder } from '../services/fileWatch';
import { landingsEnded, resolveGitRefToSha } from '../services/git';
import { GitFileWatcher } from '../services/gitFileWatcher';
import { GitStatusManager } from '../services/gitStatusManager';
import { runToolsWith } from '../utils/commandRunner';
import { ToolRunner } from '../utils/runElsewhere';
import { shippedFile } from '../utils/shippedFile';
import type { BootHooks } from './bootStep';

declare module '../ipc/services' {
  interface AppServices {
    gitStatusManager: GitStatusManager;
  }
}

/** Shows a live git status on every session, and what the runs have changed. */
export function followWorktrees(services: AppServices): BootHooks {
  const { databaseService, sessionManager, gitDiffManager, logger, rpcContext } = services;
  const gitStatusManager = new GitStatusManager({
    sessionManager,
    onStatusChanged: (sessionId, status) => emitGuarded(gitStatusEvents, 'changed', { sessionId, status }),
    logger,
  });
  const watcher = new GitFileWatcher({ logger });
  const refresh = (id: string) => void gitStatusManager.refreshSessionGitStatus(id);
  watcher.on('needs-refresh', refresh);
  const followed = new Map<string, { worktreePath: string; stop: () => void }>();
  // Also serves a session whose folder has changed. The old watch on the git folder is stopped
  // before its entry is replaced, or it would run on with nobody left to stop it.
  const follow = (id: string, worktreePath: string) => {
    watcher.startWatching(id, worktreePath);
    followed.get(id)?.stop();
    followed.set(id, { worktreePath, stop: watchGitFolder(worktreePath, () => refresh(id), logger) });
  };
  const followAll = (projectId?: number) => {
    for (const { id, worktree_path } of databaseService.getAllSessions(projectId)) {
      // A session moved from `/a` to `/b` is followed anew, and so is one without an entry. One at
      // the same path is left alone, so followAll can be called at any time.
      if (followed.get(id)?.worktreePath !== worktree_path) follow(id, worktree_path);
    }
  };
  sessionManager.on('session-created', ({ id, worktreePath }) => follow(id, worktreePath));
  sessionManager.on('project:updated', ({ id }) => followAll(id)); // its folder may be another one
  // Both watchers end before the cached status is cleared, so that no later file event fills it
  // again.
  sessionManager.on('session-deleted', ({ id }) => {
    watcher.stopWatching(id);
    followed.get(id)?.stop();
    followed.delete(id);
    gitStatusManager.clearGitStatusCache(id);
  });

  services.gitStatusManager = gitStatusManager;
  rpcContext.loadGitStatuses = () =>
    databaseService.getAllSessions().flatMap(({ id }) => {
      // Sessions for which this answers nothing are left out; their status can follow through
      // `onStatusChanged`.
      const status = gitStatusManager.queueInitialLoad(id);
      return status ? { sessionId: id, status } : [];
    });
  rpcContext.gitDiff = async (worktreePath, baseRef, comparisonRef) => {
    // `comparisonRef` wins over `baseRef` when it is given. The ref becomes a sha first, so the
    // diff rests on a fixed commit even if a branch moves meanwhile.
    const resolvedBase = await resolveGitRefToSha(worktreePath, comparisonRef ?? baseRef);
    return readWorktreeDiff(gitDiffManager, worktreePath, resolvedBase);
  };
  // Compares two refs, so the lists for the worktree stay empty, and `baseRef` goes back as it was
  // given, without being resolved.
  rpcContext.gitDiffOfTask = async (worktreePath, baseRef, taskRef) => {
    const { diff, stats, changedFiles } = await gitDiffManager.getDiffOfTask(worktreePath, baseRef, taskRef);
    const worktree = { entries: [], groups: [], committedUnavailable: false };
    return { diff, stats, changedFiles, resolvedBase: baseRef, worktree };
  };

  return {
    afterFirstPaint() {
      runToolsWith(new ToolRunner(shippedFile('toolRunner.js')));
      // Takes up the sessions of earlier runs only now. One created since the start is already
      // followed through its event and is skipped.
      followAll();
    },
    settle: landingsEnded,
    // Ends the three sources of refreshes: polling, file watchers and the watches on git folders.
    stop() {
      gitStatusManager.stopPolling();
      watcher.stopAll();
      for (const { stop } of followed.values()) stop();
    },
  };
}
