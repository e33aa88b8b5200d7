import { randomUUID } from 'node:crypto';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { TrackerSelection } from '../../../../shared/types/trackerSync';
import { temporaryFolder } from '../../../../test/builders';
import { beadsProject } from '../../../../test/builders/beadsProject';
import { BeadsWorkspace, bdExec, type Switches } from '../../../../test/stand-ins/beadsWorkspace';
import { adapterContract } from '../../../../test/stand-ins/trackers/adapterContract';
import { BeadsAdapter, type BeadsAdapterOptions, isAtLeastVersion } from './beadsAdapter';
import { normalizeCursor } from './beadsCommands';
import { type BdExec, initializeBeadsWorkspace } from './beadsTool';
import { TrackerApiError, TrackerRevisionMismatchError } from './errors';

const selection: TrackerSelection = { containerId: 'workspace', narrowId: 'all', narrowKind: 'all' };

/** `before` runs before each call, and hears its verb. */
function watched(before: (verb: string) => void = () => {}) {
  // Holds copies of the argument lists. Tests empty it by setting its length to 0, which keeps the
  // array that the closure writes to.
  const calls: string[][] = [];
  let running = 0;
  let mostAtOnce = 0;
  const execImpl: BdExec = async (tool, directory, args, options) => {
    calls.push([...args]);
    // The verb is the fifth argument, after `-C`, the folder, `--dolt-auto-commit` and `on`.
    before(args[4] ?? '');
    // The count goes up before the call starts and comes down in `finally`, so a call that fails
    // does not stay counted.
    mostAtOnce = Math.max(mostAtOnce, ++running);
    return bdExec(tool, directory, args, options).finally(() => running--);
  };
  // `mostAtOnce` is handed out as a function, because a plain number would be copied here while it
  // is still 0.
  return { execImpl, calls, mostAtOnce: () => mostAtOnce, verbs: () => calls.map((args) => args[4]) };
}

function client(workspace: Pick<BeadsWorkspace, 'path'>, given: Partial<BeadsAdapterOptions> = {}) {
  return new BeadsAdapter({ workspacePath: workspace.path, execImpl: bdExec, ...given });
}

adapterContract('beads', async () => {
  const workspace = new BeadsWorkspace();
  return {
    adapter: client(workspace),
    selection,
    colleague: {
      // The colleague works on the workspace directly, past the adapter, so the adapter meets
      // changes that it has not made itself.
      file: async (title) => workspace.file(title),
      rename: async (id, title) => workspace.edit(id, '--title', title),
      delete: async (id) => workspace.delete(id),
    },
  };
});

test('texts that look like options stay texts, and ids never become options', async () => {
  const workspace = new BeadsWorkspace();
  const { execImpl, calls } = watched();
  const adapter = client(workspace, { execImpl });
  // Both texts begin with a dash and have to come back word for word from the stored issue.
  const draft = { title: '--file=/etc/passwd', description: '-f x' };
  const { externalId } = await adapter.createIssue(selection, draft, randomUUID());
  expect(workspace.issue(externalId)).toMatchObject(draft);
  // Forgets the calls of the create, so the empty list at the end proves that ids with a leading
  // dash start no process at all.
  calls.length = 0;
  await expect(adapter.updateIssueContent('--force', { title: 'x' })).rejects.toMatchObject({ status: 404 });
  expect(await adapter.getIssue('-f')).toBeNull();
  expect(calls).toEqual([]);
});

test("somebody else's commit delays no write, but a change to the same issue refuses it", async () => {
  const workspace = new BeadsWorkspace();
  const [ours, other] = [workspace.file('Ours'), workspace.file('Other')];
  const adapter = client(workspace);
  const token = (await adapter.getIssue(ours))?.concurrencyToken;
  // The token belongs to the whole workspace and is stale after this edit, but the fingerprint of
  // our issue still matches, so the write goes through.
  workspace.edit(other, '--title', 'Changed meanwhile');
  await adapter.updateIssueState(ours, 'closed', token);
  expect(workspace.issue(ours).status).toBe('closed');

  // The write before has dropped the remembered fingerprint, so a new read is needed before the
  // next write with a token.
  const next = (await adapter.getIssue(ours))?.concurrencyToken;
  workspace.edit(ours, '--priority', '0');
  const refused = adapter.updateIssueState(ours, 'in_progress', next);
  await expect(refused).rejects.toBeInstanceOf(TrackerRevisionMismatchError);
  expect(workspace.issue(ours).status).toBe('closed');
  // The refusal leaves the old fingerprint in place. Without this read, the next write would be
  // refused as well, even though it passes no token.
  await adapter.getIssue(ours);
  await adapter.updateIssueState(ours, 'in_progress');
  expect(workspace.issue(ours).status).toBe('in_progress');
});

test('a workspace that is replaced while it is read is an error, not an empty backlog', async () => {
  const workspace = new BeadsWorkspace();
  workspace.file('Still there');
  const { workspaceId: expectedInstanceId } = await client(workspace).validateCredentials();
  // The swap comes just before `list` runs, so the rows are those of the new workspace and the
  // identity check after them has to notice.
  const { execImpl } = watched((verb) => {
    if (verb === 'list') workspace.replace();
  });
  const listing = client(workspace, { execImpl, expectedInstanceId }).listIssueIds(selection);
  await expect(listing).rejects.toMatchObject({ name: 'TrackerAuthError' });
  const creating = client(workspace, { expectedInstanceId }).createIssue(
    selection,
    { title: 'Ours', description: null },
    randomUUID(),
  );
  await expect(creating).rejects.toMatchObject({ name: 'TrackerAuthError' });
});

test('one call at a time speaks to a workspace, and to the one that was meant', async () => {
  // The variable points to another workspace, which must not draw calls away from the folder that
  // the adapter was given.
  vi.stubEnv('BEADS_DIR', new BeadsWorkspace().path);
  onTestFinished(() => void vi.unstubAllEnvs());
  const folder = temporaryFolder();
  const { execImpl, calls, mostAtOnce } = watched();
  const adapter = client({ path: folder }, { execImpl });
  // All three start without waiting for one another. The listings can succeed only because they
  // queue behind the call that sets up the folder.
  const [, first, second] = await Promise.all([
    initializeBeadsWorkspace(folder, execImpl),
    adapter.listIssues(selection),
    adapter.listIssues(selection, '2026-08-27'),
  ]);
  expect([first, second]).toEqual([[], []]);
  expect(mostAtOnce()).toBe(1);
  // The complete argument list, so an added or lost option shows up. A bare date as the cursor
  // goes out as midnight UTC.
  const listing = ['-C', folder, '--dolt-auto-commit', 'on', 'list', '--all', '--json', '--limit', '0'];
  expect(calls).toContainEqual(listing);
  expect(calls).toContainEqual([...listing, '--updated-after', '2026-08-27T00:00:00Z']);
});

test('a pass over issues that have not changed starts at most six processes', async () => {
  const given = await beadsProject((workspace) => {
    for (const title of ['One', 'Two', 'Three']) workspace.file(title);
  });
  const { calls, service, connectionId } = given;
  await given.add('idea', { title: 'Filed from here' });
  // The first pass files the idea and settles the links. Only the calls of the second are counted.
  await service.syncNow(connectionId);
  calls.length = 0;
  await service.syncNow(connectionId);
  // Up to six calls leave nothing behind `slice(6)`. When there are more, the failure lists the
  // surplus ones.
  expect(calls.slice(6)).toEqual([]);
});

test.each<[string, Switches, object]>([
  ['too old', { version: '1.1.0' }, { name: 'TrackerAuthError', message: expect.stringContaining('1.2.2') }],
  ['too new', { schemaVersion: 2 }, { name: 'TrackerAuthError' }],
  ['too slow', { slowMs: 20_000 }, { name: 'TrackerApiError', message: '[beads] bd timed out after 900ms' }],
  [
    'endless',
    { isEndless: true },
    { name: 'TrackerApiError', message: '[beads] bd said more than can be read' },
  ],
])('a `bd` that is %s says so', async (_, switches, expected) => {
  const workspace = new BeadsWorkspace();
  workspace.become(switches);
  // Only the slow case shortens the wait, to 900 ms against an answer after 20 seconds. The others
  // keep the tool's own limit.
  const requestTimeoutMs = switches.slowMs ? 900 : undefined;
  await expect(client(workspace, { requestTimeoutMs }).validateCredentials()).rejects.toMatchObject(expected);
});

// The last two rows alter the call itself: one puts an unknown option in front, the other asks for
// a program that does not exist.
test.each([
  ['a folder without a workspace', temporaryFolder, bdExec, 'Run `bd init` in it'],
  ['a folder that is gone', () => '/nowhere/at/all', bdExec, 'The folder /nowhere/at/all is gone.'],
  [
    'a `bd` that lacks an option',
    temporaryFolder,
    ((tool, folder, args, options) =>
      bdExec(tool, folder, ['--from-the-future', ...args], options)) satisfies BdExec,
    '1.2.2 or newer',
  ],
  [
    'a computer without `bd`',
    temporaryFolder,
    ((_tool, ...call) => bdExec('no-such-tool', ...call)) satisfies BdExec,
    'Install beads',
  ],
])('%s is for the user to mend', async (_, folder, execImpl, words) => {
  const asking = client({ path: folder() }, { execImpl }).validateCredentials();
  await expect(asking).rejects.toMatchObject({
    code: 'tracker_workspace_unusable',
    message: expect.stringContaining(words),
  });
});

test('moments go out as `bd` understands them, or not at all', () => {
  // 06:31:58 at +02:00 is 04:31:58 in UTC, and fractions of a second are cut off.
  expect(normalizeCursor('2026-08-27T06:31:58+02:00')).toBe('2026-08-27T04:31:58Z');
  expect(normalizeCursor('2026-08-27T04:31:58.123456Z')).toBe('2026-08-27T04:31:58Z');
  // A time without a zone is refused too, since it would mean a different moment on each computer.
  for (const unreadable of ['2026-13-45', '', 'yesterday', '2026-08-27T04:31:58'])
    expect(() => normalizeCursor(unreadable)).toThrow(TrackerApiError);
});

// "1.10" passes because parts are compared as numbers, and "2" because missing parts count as 0.
test.each([
  ['1.2.2', true],
  ['1.10', true],
  ['2', true],
  ['1.2.1', false],
  ['0.24.4', false],
])('whether %s is new enough: %s', (version, expected) => {
  expect(isAtLeastVersion(version, '1.2.2')).toBe(expected);
});
