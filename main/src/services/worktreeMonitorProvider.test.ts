/*
 * Builds a repository with worktrees of different ownership, records the owners in a migrated
 * database, and checks which tag the worktree monitor's registry gives each one. The worktrees are
 * made first, then the projects, sessions and runs that claim them by path. The tag decides
 * whether a worktree counts as left over, so the cases centre on those that must not be taken for
 * an orphan.
 */
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitProject, insertRow, migratedDatabaseService, recordingLogger } from '../../../test/builders';
import { DiskUsageService } from './diskUsageService';
import { WorktreeManager } from './worktreeManager';
import { createWorktreeMonitorProvider } from './worktreeMonitorProvider';

test('every worktree is listed with its owner, and only one that nobody works in is an orphan', async () => {
  const repository = await gitProject();
  const logger = recordingLogger();
  const worktreeManager = new WorktreeManager({ logger });
  const names = ['ours', 'run', 'project', 'foreign', 'sibling', 'dismissed'];
  for (const name of names) await worktreeManager.createWorktree(repository.path, name);
  // An agent's own, and one that the user has made.
  for (const place of ['worktrees/ours/helper', '../hotfix']) {
    await repository.git(['worktree', 'add', '--quiet', join(repository.path, place)]);
  }
  // The user opened the project through a link; git names the real place.
  const link = join(repository.path, '../link');
  // The database gets paths through the link while git reports the real ones. If they were
  // compared as plain text, no owner would be found.
  symlinkSync(repository.path, link);
  const place = (name: string) => join(link, 'worktrees', name);

  const database = migratedDatabaseService();
  const project = database.createProject('Shop', link);
  // The second project's folder is itself a worktree of the first one's repository.
  const other = database.createProject('Shop, release', place('project'));
  const session = (id: string, project_id: number, worktree_path: string) =>
    database.createSession({
      id,
      name: id,
      initial_prompt: '',
      worktree_name: id,
      worktree_path,
      project_id,
    });
  session('main', project.id, link);
  session('ours', project.id, place('ours'));
  session('foreign', other.id, place('foreign'));
  session('dismissed', project.id, place('dismissed'));
  // An archived session no longer claims its worktree, which makes this the one orphan.
  database.archiveSession('dismissed');
  insertRow(database.getDb(), 'workflows', { id: 'flow', name: 'sprint' });
  insertRow(database.getDb(), 'workflow_runs', {
    id: 'run',
    workflow_id: 'flow',
    project_id: project.id,
    worktree_path: place('run'),
  });

  // The provider's callback returns this same array each time, so the push further down changes
  // what the next registry is based on.
  const unreadableDataDirs: string[] = [];
  const provider = createWorktreeMonitorProvider({
    database,
    worktreeManager,
    readSiblingClaims: async () => ({ claimedPaths: new Map([[place('sibling'), 1]]), unreadableDataDirs }),
    diskUsage: new DiskUsageService({ logger }),
  });
  // Gives one line for each worktree: branch, tag, and the session or run id. trim removes the
  // trailing blank where there is no owner.
  const registry = async () =>
    (await provider.loadRegistry(project.id)).map(({ branch, tag, sessionId, runId }) =>
      [branch, tag, sessionId ?? runId].join(' ').trim(),
    );
  // helper lies inside the worktree of session ours and counts as that session's. hotfix lies
  // outside the program's worktree folders and is made-elsewhere.
  const known = [
    'foreign other-project',
    'helper session-owned ours',
    'hotfix made-elsewhere',
    'main project-checkout main',
    'ours session-owned ours',
    'project other-project',
    'run run-owned run',
    'sibling sibling-owned',
  ];
  expect((await registry()).sort()).toEqual(['dismissed orphaned', ...known]);
  // With one data folder unreadable, a missing claim proves nothing. The worktree becomes
  // unknown-owner instead of orphaned, and the other tags stay as they were.
  unreadableDataDirs.push('/home/ada/.halvoran_dev');
  expect((await registry()).sort()).toEqual(['dismissed unknown-owner', ...known]);
  // No project has this id, and the result is an empty list, not an error.
  expect(await provider.loadRegistry(99)).toEqual([]);
});

test('where a project is itself a worktree, its repository is nothing to clear away', async () => {
  const repository = await gitProject();
  const logger = recordingLogger();
  const worktreeManager = new WorktreeManager({ logger });
  const { worktreePath } = await worktreeManager.createWorktree(repository.path, 'release');
  const database = migratedDatabaseService();
  const { id } = database.createProject('Shop, release', worktreePath);
  const diskUsage = new DiskUsageService({ logger });
  const registry = await createWorktreeMonitorProvider({ database, worktreeManager, diskUsage }).loadRegistry(
    id,
  );
  // The repository's main checkout lies outside the project's path, yet it gets the same tag as
  // the project's own folder.
  expect(registry.map(({ branch, tag }) => [branch, tag])).toEqual([
    ['main', 'project-checkout'],
    ['release', 'project-checkout'],
  ]);
});
