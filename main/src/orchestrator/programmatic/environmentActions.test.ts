/*
 * Sets up Git projects and checks where packages count as missing, and that an installation
 * follows the lock file and leaves the working tree clean. The second test runs npm itself, on a
 * project whose only dependency is one of its own folders.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitProject } from '../../../../test/builders';
import { createEnvironmentActions } from './environmentActions';

const manifest = (more: object) => JSON.stringify({ name: 'shop', version: '1.0.0', ...more });

// The last column holds the folders where an installer would have to run, relative to the worktree
// and sorted.
test.each([
  ['nothing to install', { 'package.json': manifest({}) }, []],
  ['no valid manifest', { 'package.json': 'not JSON' }, []],
  [
    'packages at the root and in a folder of its own',
    {
      'package.json': manifest({ dependencies: { a: '1' } }),
      'docs/package.json': manifest({ devDependencies: { b: '1' } }),
    },
    ['.', 'docs'],
  ],
  [
    'a workspace, which one installation serves',
    {
      'package.json': manifest({ devDependencies: { a: '1' } }),
      'package-lock.json': '{}',
      'web/package.json': manifest({ dependencies: { b: '1' } }),
    },
    ['.'],
  ],
])('a worktree with %s', async (_, files: Record<string, string>, missing) => {
  const project = await gitProject();
  for (const [file, text] of Object.entries(files)) project.write(file, text);
  // The search asks Git for tracked files, so manifests have to be committed to be found.
  await project.commit('A project');
  expect(await createEnvironmentActions(project.path).missingDependencyDirs()).toEqual(missing);
});

test('packages are installed as the lock file says, which stays as it is', async () => {
  const project = await gitProject();
  project.write('tool/package.json', manifest({ name: 'tool' }));
  project.write('package.json', manifest({ dependencies: { tool: 'file:tool' } }));
  // Without this, the installed packages would show up in the `git status` that must be empty
  // below.
  project.write('.gitignore', 'node_modules/\n');
  // The dependency is a link to a folder of the project, so there is no package to download.
  const lock = {
    ...{ name: 'shop', version: '1.0.0', lockfileVersion: 3, requires: true },
    packages: {
      '': { name: 'shop', version: '1.0.0', dependencies: { tool: 'file:tool' } },
      'node_modules/tool': { resolved: 'tool', link: true },
      tool: { version: '1.0.0' },
    },
  };
  project.write('package-lock.json', JSON.stringify(lock));
  await project.commit('A project');
  const environment = createEnvironmentActions(project.path);
  expect(await environment.describe()).toContain('not installed in: .');

  const result = await environment.run('install_dependencies');
  expect(result).toMatchObject({ ok: true, summary: expect.stringMatching(/^npm ci .* in \.$/) });
  expect(existsSync(join(project.path, 'node_modules/tool/package.json'))).toBe(true);
  expect(JSON.parse(readFileSync(join(project.path, 'package-lock.json'), 'utf8'))).toEqual(lock);
  expect(await project.git(['status', '--porcelain'])).toBe('');
  expect(await environment.missingDependencyDirs()).toEqual([]);

  // An empty lock file no longer fits the manifest, so `npm ci` refuses. The packages are already
  // there and no folder is missing, which makes `run` fall back to the root.
  project.write('package-lock.json', '{}');
  const failed = await environment.run('install_dependencies');
  expect(failed).toMatchObject({ ok: false, detail: expect.stringContaining('npm') });
});
