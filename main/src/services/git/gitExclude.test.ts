import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitProject, recordingLogger, temporaryFolder } from '../../../../test/builders';
import { ensureGitExcludeEntries } from './gitExclude';

test('what the program writes stays out of the status of every worktree', async () => {
  const project = await gitProject();
  const worktree = join(project.path, '../worktree');
  await project.git(['worktree', 'add', '--quiet', worktree]);
  const file = join(project.path, '.git/info/exclude');
  writeFileSync(file, '*.log'); // without a last line break
  const logger = recordingLogger();
  const exclude = (directory: string, ...lines: string[]) =>
    ensureGitExcludeEntries(directory, lines, { logger, label: '[Test]' });

  const answers = await Promise.all([
    exclude(worktree, '/.agents/', '*.log'),
    exclude(project.path, '/.agents/'),
  ]);
  expect(answers.map((answer) => answer?.added).sort()).toEqual([[], ['/.agents/']]);
  expect(readFileSync(file, 'utf8')).toBe('*.log\n/.agents/\n');
  for (const directory of [project.path, worktree]) {
    project.write('.agents/a.md', 'ours', directory);
    project.write('a.log', 'theirs', directory);
    expect(await project.git(['status', '--porcelain'], directory)).toBe('');
  }

  expect(await exclude(temporaryFolder(), '/.agents/')).toBeNull();
  expect(logger.lines).toEqual([expect.stringMatching(/^warn: \[Test\] /)]);
});

test('a project that hides all of our folder shows again what people keep in it', async () => {
  const project = await gitProject();
  const file = join(project.path, '.git/info/exclude');
  writeFileSync(file, '*.log\n.halvoran/\n*.tmp\n');
  await ensureGitExcludeEntries(project.path, ['/.agents/'], { logger: recordingLogger(), label: '[Test]' });
  for (const path of [
    'artifacts/manifest.json',
    'worktrees/a/b',
    'prototype/index.html',
    'interactive-mcp.json',
  ]) {
    project.write(`.halvoran/${path}`, 'text');
  }
  project.write('a.tmp', 'theirs');
  expect(await project.git(['status', '--porcelain', '--untracked-files=all'])).toBe(
    '?? .halvoran/artifacts/manifest.json',
  );
});
