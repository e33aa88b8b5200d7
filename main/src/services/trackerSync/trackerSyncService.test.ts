/*
 * Runs the sync service against scripted trackers that listen on a local address, so that each
 * request takes the way through the real clients, the store and both routers. Before each test the
 * shared variables get a new backlog, new trackers with one container, and a started service. A
 * test files issues in the tracker's model, connects, waits for the first pass and then compares
 * the backlog, the model and the stored rows. Issues that the first pass is to find must be filed
 * before `connect`, and the helpers must be called inside a test, as they read the shared
 * variables.
 */
import Database from 'better-sqlite3';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { ConnectPayload, TrackerChange } from '../../../../shared/types/trackerSync';
import { eventually, recordingLogger } from '../../../../test/builders';
import { type Backlog, backlog } from '../../../../test/builders/backlog';
import { type Container, type ScriptedTrackers, scriptedTrackers } from '../../../../test/stand-ins/trackers';
import { ReviewItemRouter } from '../../orchestrator/reviewItemRouter';
import { TaskChangeRouter } from '../../orchestrator/taskChangeRouter';
import type { SecretStore } from '../../shell';
import type { ClaimDecision } from './claimGate';
import { getConnection, listUnresolvedOutbox, readSecret } from './store';
import { createAdapterFactory } from './trackerClients';
import { TrackerSyncService } from './trackerSyncService';

/**
 * The helpers read these variables when they are called. A test may therefore put in another
 * project or service halfway, as the one with two computers does, and the same helpers go on with
 * the new ones.
 */
let project: Backlog;
let trackers: ScriptedTrackers;
let team: Container;
let service: TrackerSyncService;
let changes: TrackerChange[];
/**
 * Read each time the key is loaded, so a test can lock the keychain although the service is
 * already running.
 */
let keychain: 'found' | 'refused';

const secrets: SecretStore = {
  loadKey: async () => keychain,
  isAvailable: () => true,
  // Reversing stands in for encryption: "abc" is stored as "cba". A test can thus tell from the
  // stored bytes that the text went through `encrypt`, and `decrypt` gets it back.
  encrypt: (text) => Buffer.from([...text].reverse().join('')),
  decrypt: (encrypted) => [...encrypted.toString()].reverse().join(''),
};

beforeEach(async () => {
  keychain = 'found';
  changes = [];
  project = backlog();
  trackers = await scriptedTrackers();
  team = trackers.model.addContainer('Ferry');
  // Comes last, because the service takes the database and router of `project` and the address of
  // `trackers` as they are at this moment.
  service = startService(project);
});

/**
 * Takes the database and router as arguments, so that a test can start a second service on a copy
 * of the backlog.
 */
function startService({ db, router }: Pick<Backlog, 'db' | 'router'>): TrackerSyncService {
  const started = new TrackerSyncService({
    ...{ db, router, secrets, logger: recordingLogger() },
    reviewRouter: ReviewItemRouter.initialize(db),
    announce: (change) => changes.push(change),
    adapterFactory: createAdapterFactory(trackers.origin),
  });
  started.start();
  // Stopping comes first: it clears the timers that could begin new work. Only then does `idle`
  // wait for the passes still under way, so that they do not run on into the next test.
  onTestFinished(async () => {
    started.stop();
    await started.idle();
  });
  return started;
}

/**
 * `given` replaces whole top-level fields and merges nothing inside them: whoever passes
 * `credentials` must name the provider and the key. The tracker's key is read when this is called,
 * which matters to tests that change it afterwards.
 */
const payload = (given: Partial<ConnectPayload> = {}) =>
  ({
    projectId: project.projectId,
    credentials: { provider: 'linear', apiKey: trackers.apiKey },
    source: { containerId: team.id, narrowId: 'all', narrowKind: 'all' },
    sourceLabel: 'Ferry · whole team',
    ...{ selectionMode: 'all', selectionJson: null, stateMapping: {}, reconcile: [] },
    ...{ statusSyncMode: 'auto', pullMode: 'auto', pushMode: 'auto', conflictMode: 'auto' },
    mirrorSubissues: true,
    ...given,
  }) as ConnectPayload;

async function connect(given: Partial<ConnectPayload> = {}): Promise<string> {
  const { connectionId } = await service.connect(payload(given));
  await settled(connectionId);
  return connectionId;
}

/** The first pass begins in a moment. */
async function settled(connectionId: string): Promise<void> {
  // The time of the sync can be in the store while the service still holds the pass as running.
  // `idle` then waits until that pass has ended, so that a test sees its complete result.
  await eventually(() => getConnection(project.db, connectionId)?.last_sync_at).not.toBeNull();
  await service.idle();
}

const file = (title: string, given = {}) => trackers.model.addIssue(team.id, { title, ...given }).id;
/**
 * Rows come in the order in which they were inserted. Tests count on that when they take
 * `ideas()[0]` for the first item.
 */
const ideas = () =>
  project.db.prepare('SELECT id, title, body, archived_at FROM ideas ORDER BY rowid').all() as {
    id: string;
    title: string;
    body: string | null;
    archived_at: string | null;
  }[];
const summary = () => service.connections(project.projectId)[0]!;
/**
 * Goes through the router as a change by the user, so that the service hears of it; an UPDATE in
 * the database would queue nothing. In these tests position 9 becomes "Done" at the tracker.
 */
const move = (id: string, position: number) =>
  project.router.applyChange(1, { actor: 'user', taskId: id, stageId: project.stage(position) });
const stateOf = (issue: string) =>
  team.states.find(({ id }) => id === trackers.model.issue(issue).stateId)?.name;

// The container is a function because this table is built before `beforeEach` has set `team`.
// Plane is given the id of the container, Dart its name.
test.each([
  ['plane', { workspaceSlug: 'ferry' }, () => team.id],
  ['dart', {}, () => team.name],
] as const)(
  '%s files an idea and its tasks once, though the answers are lost',
  async (provider, more, container) => {
    const id = await connect({
      credentials: { provider, apiKey: trackers.apiKey, ...more },
      source: { containerId: container(), narrowId: 'all', narrowKind: 'all' },
    });
    const body = 'One.\n\nTwo,\nthree.';
    const idea = await project.add('idea', { title: 'Cabins', body });
    // Clearing the time of the next attempt makes writes that failed due at once; otherwise a pass
    // could skip them until their delay is over.
    const sync = async () => {
      project.db.exec('UPDATE tracker_outbox SET next_attempt_at = NULL');
      await service.syncNow(id);
    };
    const filed = () => [...trackers.model.issues.values()].map(({ title, parentId }) => [title, parentId]);
    // Each POST reaches the model, but its answer gets lost. The service must then treat the write
    // as one that may or may not have succeeded.
    trackers.beforeAnswer = ({ method }) => {
      if (method === 'POST') trackers.mishaps.push('answer lost');
    };
    await sync();
    expect(filed()).toEqual([['Cabins', null]]);
    trackers.beforeAnswer = () => {};
    await project.add('task', { title: 'Draw them', originatingIdeaId: idea });
    // The first write has to be matched with the issue that is already there before the task's
    // issue can name it as its parent. Several passes leave room for both, and show that further
    // ones file nothing more.
    for (let pass = 0; pass < 3; pass++) await sync();
    const [issue] = trackers.model.issues.keys();
    // A blind retry would show up as a second "Cabins", and a lost link as a task whose parent is
    // null.
    expect(filed()).toEqual([
      ['Cabins', null],
      ['Draw them', issue],
    ]);
    expect(listUnresolvedOutbox(project.db, id)).toEqual([]);
    expect(ideas()).toMatchObject([{ id: idea, body }]);
  },
);

describe('connecting', () => {
  test('stores the key encrypted and brings the issues in', async () => {
    file('Choose a cabin');
    const id = await connect();
    expect(ideas()).toMatchObject([{ title: 'Choose a cabin' }]);
    expect(readSecret(project.db, id)?.toString()).toBe('yek-rekcart');
    expect(summary()).toMatchObject({
      ...{ id, status: 'active', workspaceName: 'Ferry', sourceLabel: 'Ferry · whole team' },
      ...{ pushTarget: true, isSyncing: false, isKeyRefused: false },
      log: [
        { line: '1 issue imported' },
        { line: 'content changes off' },
        { line: 'archive off' },
        { line: 'sync complete · 1 change' },
      ],
    });
    expect(changes).toContainEqual({ projectId: 1, connectionId: id, kind: 'connection' });
  });

  test.each([
    ['a wrong key', () => (trackers.apiKey = 'another'), 'tracker_key_refused'],
    ['a locked keychain', () => (keychain = 'refused'), 'tracker_no_keychain'],
  ])('with %s is refused, and nothing is stored', async (_, spoil, code) => {
    // Built before `spoil` runs, so it carries the key that was right until then, while the
    // tracker already expects another one.
    const wanted = payload();
    spoil();
    await expect(service.connect(wanted)).rejects.toMatchObject({ code });
    expect(service.connections(1)).toEqual([]);
  });

  test('again goes on where the retired connection stopped', async () => {
    file('Choose a cabin');
    const id = await connect();
    service.disconnect(id);
    expect(service.connections(1)).toEqual([]);
    expect(readSecret(project.db, id)).toBeNull();
    // Stored times have whole seconds.
    project.db.exec("UPDATE entity_external_links SET updated_at = datetime('now', '-1 minute')");
    // Moved while no connection is active. The links were set back by a minute because a link and
    // a move within the same second would have equal times, and the move would not count as the
    // newer of the two.
    await move(ideas()[0]!.id, 9);
    // The same id shows that the retired row was taken up again. Its links still hold, so the
    // issue does not come in as a second idea.
    expect(await connect()).toBe(id);
    expect(ideas()).toHaveLength(1);
    await service.syncNow(id);
    expect(stateOf([...trackers.model.issues.keys()][0]!)).toBe('Done');
  });

  test('links what the user calls the same, and keeps what either side knows', async () => {
    const detailed = file('Ship the sync', { description: 'As agreed in May.', priority: 1 });
    const bare = file('Print a timetable');
    // Each pair has something to give in both directions: this issue brings its state, and the
    // idea of the same name brings its text.
    trackers.model.moveTo(bare, 'Done');
    const local = await project.add('idea', { title: 'Ship the sync' });
    const written = await project.add('idea', { title: 'Print a timetable', body: 'On A4.' });
    const rows = await service.reconcilePreview(
      1,
      [...trackers.model.issues.values()].map(({ id, title }) => ({ externalId: id, title })),
    );
    expect(rows.map(({ suggestedExternalId }) => suggestedExternalId)).toEqual([detailed, bare]);

    // Pairing by index is right only because the order of the suggestions has just been checked.
    const pairs = rows.map(({ entityType, entityId }, index) => ({
      entityType,
      entityId,
      externalId: [detailed, bare][index]!,
    }));
    await expect(
      service.connect(payload({ reconcile: [pairs[0]!, { ...pairs[1]!, externalId: detailed }] })),
    ).rejects.toMatchObject({ code: 'tracker_same_issue' });
    // Calls the service and not the helper `connect`, which would wait for the first pass. Content
    // sync has to be switched on before that pass reads anything.
    const { connectionId } = await service.connect(payload({ reconcile: pairs }));
    service.updateSettings(connectionId, { contentSyncMode: 'auto' });
    await settled(connectionId);
    await service.syncNow(connectionId);
    expect(ideas()).toHaveLength(2);
    expect(project.item(local)).toMatchObject({ body: 'As agreed in May.', priority: 'P0' });
    expect(project.item(written).stage_position).toBe(9);
    expect(trackers.model.issue(bare)).toMatchObject({ description: 'On A4.', priority: 3 });
  });
});

describe('the schedule', () => {
  test('does one pass at a time, gives everybody its result, and writes one row when nothing is new', async () => {
    file('Choose a cabin');
    const id = await connect();
    // SQLite's count of all rows changed over this database connection. `pluck` gives the bare
    // number, so the difference of two readings is what a pass has written.
    const writes = project.db.prepare('SELECT total_changes()').pluck();
    const before = writes.get() as number;
    // Asked in one go: the first call starts a pass, and the other two get its promise, "Sync now"
    // included. One result object for all three leaves a set of size 1.
    const asked = [service.syncConnection(id), service.syncNow(id), service.syncConnection(id)];
    expect(new Set(await Promise.all(asked)).size).toBe(1);
    expect(writes.get()).toBe(before + 1);
  });

  test('sends a burst of changes once, ten seconds after the last', async () => {
    const issue = file('Choose a cabin');
    await connect();
    // Faked only after connecting, which needs real time. The first move sets the timer to 10 s.
    // The second, at 9 s, sets it to 19 s. At 18 s nothing has been sent, and the last second sets
    // it off.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const { id } = ideas()[0]!;
    await move(id, 10);
    vi.advanceTimersByTime(9_000);
    await move(id, 9);
    vi.advanceTimersByTime(9_000);
    expect(stateOf(issue)).toBe('Backlog');
    vi.advanceTimersByTime(1_000);
    // The drain talks to the tracker over real connections, and `eventually` has to wait for it,
    // so the clock must run again.
    vi.useRealTimers();
    await eventually(() => stateOf(issue)).toBe('Done');
  });

  test('keeps the work of a manual direction for "Sync now"', async () => {
    const manual = { statusSyncMode: 'manual', pullMode: 'manual', pushMode: 'manual' } as const;
    const issue = file('Choose a cabin');
    const id = await connect(manual);
    expect(ideas()).toEqual([]);
    expect(summary().log.map(({ line }) => line)).toEqual([
      'import held · manual — use Sync now',
      'push held · manual — use Sync now',
      'status held (manual) · use Sync now',
      'content changes off',
      'archive off',
      'sync complete · 0 changes',
    ]);
    await project.add('idea', { title: 'From here' });
    await service.syncNow(id);
    expect(ideas().map(({ title }) => title)).toEqual(['From here', 'Choose a cabin']);
    expect(trackers.model.issues.size).toBe(2);
    await move(ideas()[1]!.id, 9);
    // An automatic pass leaves the waiting move alone; only the manual one below sends it.
    await service.syncConnection(id);
    expect(stateOf(issue)).toBe('Backlog');
    await service.syncNow(id);
    expect(stateOf(issue)).toBe('Done');
  });

  test('settles what waits for a direction that is switched off', async () => {
    file('Choose a cabin');
    const id = await connect({ statusSyncMode: 'manual' });
    await move(ideas()[0]!.id, 9);
    expect(listUnresolvedOutbox(project.db, id)).toHaveLength(1);
    // The waiting write is settled in the store by the change of settings itself: no pass runs
    // between this line and the next.
    service.updateSettings(id, { statusSyncMode: 'off' });
    expect(listUnresolvedOutbox(project.db, id)).toEqual([]);
  });

  test('reads all issues anew when the selection changes', async () => {
    file('Ours', { assigneeId: 'user-ada' });
    file('Theirs', { assigneeId: 'user-bob' });
    const id = await connect({ selectionMode: 'assignee', selectionJson: '{"assigneeIds":["user-ada"]}' });
    expect(ideas()).toHaveLength(1);
    // Nobody asks for a sync here; the change of settings starts one. "Theirs" has not changed
    // since the last pass, so reading only what is new would miss it.
    service.updateSettings(id, { selectionMode: 'all', selectionJson: null });
    await eventually(() => ideas()).toHaveLength(2);
  });
});

describe('a connection that cannot run', () => {
  test('waits for a new key of the same workspace, and then sends what waited', async () => {
    const issue = file('Choose a cabin');
    const id = await connect();
    trackers.apiKey = 'renewed';
    await move(ideas()[0]!.id, 9);
    await service.syncNow(id);
    expect(summary()).toMatchObject({ status: 'paused', isKeyRefused: true });

    const renewed = { provider: 'linear', apiKey: 'renewed' } as const;
    const { workspace } = trackers.model;
    // The new key is valid now but belongs to another workspace. It must be refused, and the
    // stored key must stay as it was.
    Object.assign(workspace, { id: 'another' });
    await expect(service.rotateCredentials(id, renewed)).rejects.toMatchObject({
      code: 'tracker_identity_mismatch',
    });
    expect(readSecret(project.db, id)?.toString()).toBe('yek-rekcart');
    Object.assign(workspace, { id: 'workspace-1' });
    await service.rotateCredentials(id, renewed);
    // Taking the new key resumes the connection but does not wait for the sync that follows, hence
    // `eventually`.
    await eventually(() => stateOf(issue)).toBe('Done');
    expect(summary()).toMatchObject({ status: 'active', isKeyRefused: false });
  });

  test('asks nobody while another computer runs its tracker', async () => {
    const id = await connect();
    // The gate's functions read this variable on each call, so a new value below changes the
    // answers of the gate already set.
    let decision: ClaimDecision = { allowed: false, reason: 'Paused: Linear runs on the laptop' };
    const holdReason = () => (decision.allowed ? null : decision.reason);
    const release = vi.fn();
    service.setClaimGate({ acquire: async () => decision, release, holdReason });
    trackers.requests.length = 0;
    await service.syncNow(id);
    expect(trackers.requests).toEqual([]);
    expect(summary()).toMatchObject({ status: 'paused', holdReason: 'Paused: Linear runs on the laptop' });
    expect(await service.resume(id)).toEqual(decision);
    decision = { allowed: true };
    expect(await service.resume(id)).toEqual(decision);
    expect(summary().status).toBe('active');
    service.disconnect(id);
    expect(release).toHaveBeenCalledOnce();
    expect(await service.resume(id)).toEqual({ allowed: false, reason: 'Not paused' });
  });
});

describe('an item that goes', () => {
  test('takes the issues of its tasks along when the user says so', async () => {
    const id = await connect();
    const idea = await project.add('idea', { title: 'From here' });
    const epic = await project.add('epic', { originatingIdeaId: idea });
    const task = await project.add('task', { title: 'A part', parentEpicId: epic });
    // The first pass files the idea's issue, the second can put the task's under it. The epic
    // between them gets none: the task has number 2, and two issues are canceled in the end.
    await service.syncNow(id);
    await service.syncNow(id);
    expect(service.linksForEntity('task', task)).toMatchObject([
      { identifier: 'FER-2', removalAction: 'cancel' },
    ]);
    expect(service.hasLinkedDescendants('idea', idea)).toBe(true);

    // Must be staged before the deletion, because the service applies it when it hears that the
    // item is gone.
    service.stageUnlinkRuling('idea', idea, { cancelRemote: true });
    await project.router.applyDelete(1, { actor: 'user', taskId: idea });
    await service.syncNow(id);
    expect([...trackers.model.issues.keys()].map(stateOf)).toEqual(['Canceled', 'Canceled']);
  });

  test('leaves its issue alone otherwise', async () => {
    const issue = file('Choose a cabin');
    const id = await connect();
    await project.router.applyDelete(1, { actor: 'user', taskId: ideas()[0]!.id });
    await service.syncNow(id);
    expect(stateOf(issue)).toBe('Backlog');
    expect(ideas()).toEqual([]);
  });
});

describe('both sides stay equal', () => {
  test('after a move that was taken back, of which the tracker never hears', async () => {
    const issue = file('Choose a cabin');
    const id = await connect();
    const idea = ideas()[0]!.id;
    await move(idea, 9);
    // Both moves fall within the ten seconds of the debounce, so nothing has been sent when the
    // item is back where it was.
    await move(idea, 1);
    trackers.requests.length = 0;
    await service.syncNow(id);
    expect(JSON.stringify(trackers.requests)).not.toContain('issueUpdate');
    expect(stateOf(issue)).toBe('Backlog');
  });

  test.each([
    ['local', 'Ours'],
    ['remote', 'Theirs'],
  ] as const)('after the user has decided for the %s title', async (choice, title) => {
    const issue = file('Choose a cabin');
    const id = await connect({ conflictMode: 'manual' });
    service.updateSettings(id, { contentSyncMode: 'auto' });
    const idea = ideas()[0]!.id;
    // Both sides change the same field between two passes, and with manual conflict mode neither
    // may win by itself.
    await project.router.applyChange(1, { actor: 'user', taskId: idea, fields: { title: 'Ours' } });
    trackers.model.edit(issue, { title: 'Theirs' });
    await service.syncNow(id);
    const [conflict] = service.conflicts(id);
    expect(conflict).toMatchObject({ field: 'title', localValue: 'Ours', remoteValue: 'Theirs' });
    await service.resolveConflictChoice(conflict!.id, choice);
    await service.syncNow(id);
    await service.syncNow(id);
    expect([project.item(idea).title, trackers.model.issue(issue).title]).toEqual([title, title]);
    expect(service.conflicts(id)).toEqual([]);
  });

  test('while a run works on a mirrored task', async () => {
    const id = await connect({ conflictMode: 'manual' });
    const idea = await project.add('idea', { title: 'From here' });
    const task = await project.add('task', { title: 'A part', originatingIdeaId: idea });
    await service.syncNow(id);
    await service.syncNow(id);
    const stageId = project.stage(7);
    // Done by the orchestrator and not by the user. The item must keep exactly this stage,
    // although the tracker only knows the broader "In Progress" and reports it back in later
    // passes.
    await project.router.applyChange(1, { actor: 'orchestrator', taskId: task, stageId });
    await service.syncNow(id);
    await service.syncNow(id);
    const part = [...trackers.model.issues.values()].find(({ title }) => title === 'A part')!;
    expect(stateOf(part.id)).toBe('In Progress');
    expect(project.item(task).stage_id).toBe(stageId);
    expect(service.conflicts(id)).toEqual([]);
    expect(project.db.prepare('SELECT title FROM review_items').all()).toEqual([]);
  });

  test('when another computer with the same backlog takes over', async () => {
    file('Choose a cabin');
    const first = await connect();
    const idea = await project.add('idea', { title: 'From here' });
    await project.add('task', { title: 'A part', originatingIdeaId: idea });
    // Sorted, because the two computers may hold the same items in different order. Only missing
    // or repeated titles make the lists differ.
    const passes = async (id: string) => {
      for (let pass = 0; pass < 3; pass++) await service.syncNow(id);
      const items = project.db.prepare('SELECT title FROM ideas UNION ALL SELECT title FROM tasks').pluck();
      const issues = [...trackers.model.issues.values()].map(({ title }) => title);
      return [items.all().sort(), issues.sort()];
    };
    const all = ['A part', 'Choose a cabin', 'From here'];
    expect(await passes(first)).toEqual([all, all]);
    service.stop();

    // Links and what was sent stay on the computer that had the connection.
    const db = new Database(project.db.serialize());
    // Vitest runs these hooks in reverse order. Registered before the second service, this one
    // closes the database after that service has stopped.
    onTestFinished(() => void db.close());
    db.exec('DELETE FROM entity_external_links; DELETE FROM tracker_outbox; DELETE FROM tracker_connections');
    project = { ...project, db, router: new TaskChangeRouter(db) };
    service = startService(project);
    // Without links the second service has to recognise what already exists on both sides. A
    // failure would show as a repeated title, such as two of "From here".
    expect(await passes(await connect())).toEqual([all, all]);
  });
});
