/*
 * Checks how `TrackerAccess` turns folders, tokens and stored connections into credentials and
 * adapters. The helper `access` builds it on a fresh backlog with mocks for the adapter factory
 * and the keychain, so a test can see what reached either of them. The folder tests follow one
 * path: a picked folder becomes a token, and the token becomes a folder again.
 */
import { expect, test, vi } from 'vitest';
import type { TrackerCredentials } from '../../../../shared/types/trackerSync';
import { backlog } from '../../../../test/builders/backlog';
import { trackerConnection } from '../../../../test/builders/trackerConnection';
import type { SecretStore } from '../../shell';
import type { TrackerAdapter } from './adapterTypes';
import { MAX_PICKED_WORKSPACE_PATHS, TrackerAccess, type TrackerAccessDeps } from './trackerAccess';

/**
 * `given` is spread last and so overrides the defaults. There is no folder picker by default,
 * which the test of the missing picker depends on.
 */
function access(given: Partial<TrackerAccessDeps> = {}) {
  const project = backlog();
  const adapterFactory = vi.fn(() => ({}) as TrackerAdapter);
  const secrets = { loadKey: vi.fn() } as unknown as SecretStore;
  const deps = { db: project.db, secrets, adapterFactory, resolveProjectPath: () => '/shop', ...given };
  return { project, adapterFactory, secrets, access: new TrackerAccess(deps) };
}

/**
 * Without a token the property is absent, and the folder is that of the project, here `/shop`.
 */
const inFolder = (workspaceDirToken?: string): TrackerCredentials => ({
  ...{ provider: 'beads', projectId: 1 },
  ...(workspaceDirToken && { workspaceDirToken }),
});
const keyed: TrackerCredentials = { provider: 'linear', apiKey: 'key' };

test('the page names a folder by what it was given for it, and only as long as that is known', async () => {
  const pickWorkspaceDirectory = vi.fn(async () => ' /picked ' as string | null);
  const initializeWorkspace = vi.fn(async () => {});
  const { access: folders } = access({ pickWorkspaceDirectory, initializeWorkspace });
  const { token, path } = (await folders.pickWorkspace('beads'))!;
  expect(path).toBe('/picked');
  await folders.initWorkspace(inFolder(token));
  await folders.initWorkspace(inFolder());
  expect(initializeWorkspace.mock.calls).toEqual([['/picked'], ['/shop']]);

  // A cancelled dialog and a blank path both count as nothing picked.
  pickWorkspaceDirectory.mockResolvedValueOnce(null).mockResolvedValueOnce('  ');
  expect([await folders.pickWorkspace('beads'), await folders.pickWorkspace('beads')]).toEqual([null, null]);
  // The picked folder was the first in the map, so filling it with the maximum of further tokens
  // pushes it out. Its token is then refused and does not fall back to `/shop`.
  for (let more = 0; more < MAX_PICKED_WORKSPACE_PATHS; more++) folders.mintWorkspaceDirToken(`/${more}`);
  await expect(folders.initWorkspace(inFolder(token))).rejects.toMatchObject({ code: 'tracker_credentials' });
});

test('a tracker with keys has no folder', async () => {
  const { access: folders } = access();
  await expect(folders.pickWorkspace('linear')).rejects.toThrow('there is no workspace folder to pick');
  await expect(folders.pickWorkspace('beads')).rejects.toThrow('built without one');
  await expect(folders.initWorkspace(keyed)).rejects.toThrow('there is no local workspace to initialize');
});

test('a connection without a key is asked in its own folder, and nobody opens the keychain', async () => {
  const { project, access: folders, adapterFactory, secrets } = access();
  const source_json = JSON.stringify({ workspacePath: '/elsewhere' });
  const beads = trackerConnection(project, { provider: 'beads', source_json });
  await folders.adapterForSource({ connectionId: beads.id });
  await folders.buildAdapter(beads);
  expect(adapterFactory).toHaveBeenCalledTimes(2);
  // Both ways must hand over the same folder and an empty key, although one goes through a token
  // and the other passes the stored row on.
  for (const call of adapterFactory.mock.calls)
    expect(call).toEqual([expect.objectContaining({ source_json }), '']);
  expect(secrets.loadKey).not.toHaveBeenCalled();
  const lost = trackerConnection(project, { provider: 'beads', source_json: null });
  await expect(folders.adapterForSource({ connectionId: lost.id })).rejects.toThrow('re-detect');
});

test('a key comes from one place', async () => {
  const { project, access: keys } = access();
  const { id } = trackerConnection(project);
  await expect(keys.adapterForSource({ connectionId: id })).rejects.toThrow('has no stored API key');
  // Neither source and both at once are refused alike.
  for (const source of [{}, { credentials: keyed, connectionId: id }])
    await expect(keys.credentialsFromSource(source as never)).rejects.toThrow(
      'exactly one of credentials / connectionId',
    );
});
