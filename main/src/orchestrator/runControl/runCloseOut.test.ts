/*
 * Closes out runs in a git repository and database supplied by the workspace builder, then looks
 * at what is left: the row's status and outcome, the worktree directory and the branch. ownRun
 * sets up a fresh run with its own worktree for every case, and only the collaborators around git
 * and the database are stubs.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { insertRun } from '../../../../test/builders';
import { workspace } from '../../../../test/builders/workspace';
import { dismissRun, mergeRun, type RunCloseoutDeps } from './runCloseOut';

/** A run as older releases started it, in a worktree that belongs to no session. */
async function ownRun(columns: Record<string, unknown> = {}) {
  const { repository, databaseService, worktreeManager, logger } = await workspace();
  const db = databaseService.getDb();
  const worktreePath = join(repository.path, 'worktrees/own');
  await repository.git(['worktree', 'add', '--quiet', '-b', 'own', worktreePath]);
  const run = {
    status: 'awaiting_review',
    session_id: null,
    worktree_path: worktreePath,
    branch_name: 'own',
  };
  // The given columns are spread last, so a case can override a default, as the one with a session
  // id does.
  const runId = insertRun(db, { ...run, ...columns } as never);
  const endProcesses = vi.fn(async () => {});
  const deps: RunCloseoutDeps = {
    worktreeManager,
    sessionManager: { getProjectById: () => repository },
    endProcesses,
    clearPendingApprovalsForRun: vi.fn(),
    disposeMonitorResources: vi.fn(),
    // Fails on purpose. Teardown has to log this and go on, so each case that closes a run also
    // shows that a failing reaper does not spoil it.
    reapPrototypeServers: () => Promise.reject(new Error('reaper offline')),
    logger,
  };
  const rowOf = () => db.prepare('SELECT status, outcome FROM workflow_runs WHERE id = ?').get(runId);
  // This format prints bare names without the marker of the current branch, so a branch can be
  // looked up by its whole name.
  const branches = async () => (await repository.git(['branch', '--format=%(refname:short)'])).split('\n');
  return { repository, db, runId, worktreePath, deps, rowOf, branches, endProcesses };
}

test.each(['squash', 'preserve'] as const)('a run without a session is landed (%s)', async (strategy) => {
  const { db, runId, deps, repository, worktreePath, rowOf, branches } = await ownRun();
  repository.write('tea.txt', 'green', worktreePath);
  await repository.commit('Drink tea', worktreePath);
  await mergeRun(db, runId, { strategy, commitMessage: 'Drink tea' }, deps);
  expect(rowOf()).toEqual({ status: 'completed', outcome: 'merged' });
  // Squashing takes this subject from the message passed in. The other strategy is not handed the
  // message, so there it comes from the commit made in the worktree.
  expect(await repository.git(['log', '-1', '--format=%s'])).toBe('Drink tea');
  expect([existsSync(worktreePath), (await branches()).includes('own')]).toEqual([false, false]);
});

test('a plan has nothing to land, and its run ends all the same', async () => {
  const { db, runId, deps, worktreePath, rowOf } = await ownRun();
  // Nothing was committed in the worktree, so this covers the landing error that mergeRun
  // swallows.
  await mergeRun(db, runId, { strategy: 'preserve' }, deps);
  expect(rowOf()).toEqual({ status: 'completed', outcome: 'merged' });
  expect(existsSync(worktreePath)).toBe(false);
});

test('a dismissed run leaves nothing behind, and one in a session stays as it is', async () => {
  const { db, runId, deps, worktreePath, rowOf, branches, endProcesses } = await ownRun();
  await dismissRun(db, runId, deps);
  expect(rowOf()).toEqual({ status: 'canceled', outcome: 'dismissed' });
  expect([existsSync(worktreePath), (await branches()).includes('own')]).toEqual([false, false]);
  expect(endProcesses).toHaveBeenCalledWith(runId);

  // The refusal comes before the first write, hence the untouched row and worktree below.
  const hosted = await ownRun({ session_id: 's' });
  await expect(dismissRun(hosted.db, hosted.runId, hosted.deps)).rejects.toThrow('session-hosted');
  expect(hosted.rowOf()).toEqual({ status: 'awaiting_review', outcome: null });
  expect(existsSync(hosted.worktreePath)).toBe(true);
});
