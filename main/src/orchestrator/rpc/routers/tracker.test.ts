/*
 * Runs the tracker router through createCaller against a facade of mock functions, so the input
 * schemas and the error translation do real work while no tracker is contacted. The first test
 * compares what the facade received with what was sent. The table then spoils one valid payload in
 * one place per case, and the last test follows an error back to the caller. The mocks are shared
 * by all tests and keep their calls between them.
 */
import { expect, test, vi } from 'vitest';
import { type ConnectPayload, TrackerError } from '../../../../../shared/types/trackerSync';
import { createContext } from '../context';
import type { TrackerSyncFacade } from '../contracts/trackerSync';
import { trackerRouter } from './tracker';

class Refusal extends TrackerError {
  readonly code = 'tracker_credentials';
}

/**
 * Four methods are enough for these tests. The cast below hides the rest from the compiler, so a
 * test that reaches another method needs a mock for it here first.
 */
const trackerSync = {
  connect: vi.fn(async () => ({ connectionId: 'one' })),
  updateSettings: vi.fn(),
  wizardInitWorkspace: vi.fn(async () => {}),
  wizardGroups: vi.fn(async () => ({ sections: [] })),
};
const tracker = trackerRouter.createCaller(
  createContext({ trackerSync: trackerSync as unknown as TrackerSyncFacade }),
);

const key = { provider: 'linear', apiKey: 'key' } as const;
const folder = { provider: 'beads', projectId: 1, workspaceDirToken: 'token' } as const;
/**
 * A complete payload that passes the schema. The refusal cases spread one change over it, so the
 * change alone explains the refusal.
 */
const connection: ConnectPayload = {
  ...{ projectId: 1, credentials: key, sourceLabel: 'Ferry', selectionMode: 'all', selectionJson: null },
  source: { containerId: 'team', narrowId: 'all', narrowKind: 'all' },
  ...{ stateMapping: {}, statusSyncMode: 'auto', pullMode: 'auto', pushMode: 'auto', conflictMode: 'auto' },
  ...{ mirrorSubissues: true, reconcile: [] },
};

test('what is right arrives as it was sent', async () => {
  const overlays = {
    priorityMapping: { toProvider: { P0: 'critical', P6: null } },
    categoryMapping: { toProvider: { bug: 'Bug' } },
  };
  const mapped = { ...connection, ...overlays };
  await tracker.connect(mapped);
  expect(trackerSync.connect).toHaveBeenLastCalledWith(mapped);
  // The router splits the id off: the facade gets 'one' and the two mappings as separate
  // arguments.
  await tracker.updateSettings({ connectionId: 'one', ...overlays });
  expect(trackerSync.updateSettings).toHaveBeenLastCalledWith('one', overlays);
  await tracker.wizardInitWorkspace({ credentials: folder });
  expect(trackerSync.wizardInitWorkspace).toHaveBeenLastCalledWith(folder);
});

test.each([
  ['an unknown priority', { priorityMapping: { toProvider: { P9: 'x' } } }],
  ['an unknown kind', { categoryMapping: { toProvider: { epic: 'x' } } }],
  ['a mapping that is none', { priorityMapping: { toProvider: 'critical' } }],
  ['a key for a tracker without keys', { credentials: { provider: 'beads', apiKey: 'key' } }],
  ['a path', { credentials: { ...folder, workspacePath: '/etc' } }],
  ['two sources of the key', { connectionId: 'one' }],
])('%s is refused before anybody is asked', async (_, wrong) => {
  // The first test has already called connect, and that call would make the last expectation fail.
  trackerSync.connect.mockClear();
  const attempt = tracker.connect({ ...connection, ...wrong } as never);
  await expect(attempt).rejects.toMatchObject({ code: 'BAD_REQUEST' });
  expect(trackerSync.connect).not.toHaveBeenCalled();
});

test('refusals of the trackers keep their kind', async () => {
  trackerSync.wizardGroups.mockRejectedValueOnce(new Refusal('no key'));
  await expect(tracker.wizardGroups({ connectionId: 'one' })).rejects.toMatchObject({
    code: 'PRECONDITION_FAILED',
    message: 'tracker_credentials: no key',
  });
  // Without a facade in the context the call fails before any question is asked.
  const without = trackerRouter.createCaller(createContext());
  await expect(without.connections({ projectId: 1 })).rejects.toMatchObject({ code: 'PRECONDITION_FAILED' });
});
