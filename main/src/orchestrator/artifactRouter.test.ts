/*
 * Exercises ArtifactRouter against a migrated database and real temporary folders, so that rows,
 * events and copied files are checked together. Before each test one run of project 1 is set up,
 * and a listener notes in `heard` what is announced for that project. The tests report through
 * `report`, keep through `commit`, and read the outcome back from the router, the event table or
 * the store on disk. Neither the store nor the folder of the run exists at first; a test that
 * needs files writes them itself.
 */
import { existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type Database from 'better-sqlite3';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import {
  ARTIFACT_TYPES,
  type ArtifactChangedEvent,
  type ArtifactType,
} from '../../../shared/types/artifacts';
import { insertRun, migratedDatabase, temporaryFolder } from '../../../test/builders';
import {
  ArtifactRouter,
  artifactChangeEvents,
  artifactProjectChannel,
  type CreateArtifact,
} from './artifactRouter';
import { loadCommittedHtml } from './artifactSnapshots';

let db: Database.Database;
let router: ArtifactRouter;
let store: string;
let runFolder: string;
/**
 * Lines such as "created Brief". A deletion carries no artifact, so it would read "deleted
 * undefined".
 */
let heard: string[];

beforeEach(() => {
  db = migratedDatabase();
  insertRun(db, { id: 'run' });
  store = join(temporaryFolder(), 'kept');
  const runs = temporaryFolder();
  runFolder = join(runs, 'run');
  router = ArtifactRouter.initialize(db, {
    resolveCommitStore: () => store,
    resolveRunFolder: (runId) => join(runs, runId),
  });
  heard = [];
  const keep = ({ action, artifact }: ArtifactChangedEvent) =>
    void heard.push(`${action} ${artifact?.label}`);
  artifactChangeEvents.on(artifactProjectChannel(1), keep);
  // The emitter belongs to the module, not to the router of one test. A listener left on it would
  // put each line a second time into the list of the next test.
  onTestFinished(() => void artifactChangeEvents.off(artifactProjectChannel(1), keep));
});

/**
 * `given` is spread last, so a test can replace even the run. The id comes back whether the
 * artifact is new or refreshed.
 */
async function report(atype: ArtifactType, label: string, given: Partial<CreateArtifact> = {}) {
  const change = { op: 'create', actor: 'agent:test', runId: 'run', atype, label, ...given } as const;
  return (await router.apply(1, change)).artifactId;
}
const commit = (artifactId: string) => router.apply(1, { op: 'commit', actor: 'user', artifactId });
const history = (id: string) =>
  db.prepare('SELECT kind, changes_json FROM entity_events WHERE entity_id = ? ORDER BY seq').all(id);
const listed = async () =>
  (await router.listForRun(1, 'run')).map(({ label, committed }) => `${label}${committed ? ', kept' : ''}`);

function writePage(text: string, path = 'prototype/index.html'): void {
  mkdirSync(join(runFolder, 'prototype'), { recursive: true });
  writeFileSync(join(runFolder, path), text);
}

test('a report refreshes its artifact, and only a difference counts as news', async () => {
  const secret = JSON.stringify({ markdown: 'secret' });
  const id = await report('project-brief', 'Brief', { stepOrigin: 'first' });
  await report('project-brief', 'Brief', { stepOrigin: 'second' });
  expect(await report('project-brief', 'Brief', { payloadJson: secret })).toBe(id);
  await report('project-brief', 'Brief 2');
  expect(await router.getById(id)).toMatchObject({ payloadJson: secret, stepOrigin: 'first' });
  await router.apply(1, { op: 'update', actor: 'user', artifactId: id, payloadJson: null });
  // Five changes make four lines: the second report differs in `stepOrigin` alone, which does not
  // count as content.
  expect(heard).toEqual(['created Brief', 'updated Brief', 'updated Brief 2', 'updated Brief 2']);
  // The creation is skipped. A payload shows up as "present" or "cleared" only, so its text stays
  // out of the history.
  expect(history(id).slice(1)).toEqual(
    [
      { field: 'payload_json', from: null, to: 'present' },
      { field: 'label', from: 'Brief', to: 'Brief 2' },
      { field: 'payload_json', from: 'present', to: 'cleared' },
    ].map((change) => ({ kind: 'updated', changes_json: JSON.stringify([change]) })),
  );
});

test('every type can be reported, and two of them once for each idea', async () => {
  for (const atype of ARTIFACT_TYPES) await report(atype, atype);
  const one = await report('idea-spec', 'One', { sourceRef: 'ide_1' });
  expect(await report('idea-spec', 'Two', { sourceRef: 'ide_2' })).not.toBe(one);
  expect(await report('idea-spec', 'One again', { sourceRef: 'ide_1' })).toBe(one);
  // The loop made one idea-spec without an idea. `ide_1` and `ide_2` add one each, and "One again"
  // adds none.
  expect(await listed()).toHaveLength(ARTIFACT_TYPES.length + 2);
});

test('what is refused changes nothing', async () => {
  const artifactId = await report('generic', 'Mine');
  db.exec(`INSERT INTO projects (id, name, path) VALUES (2, 'Other', '/other')`);
  const foreign = { op: 'commit', actor: 'user', artifactId } as const;
  // The artifact exists, but its run belongs to project 1.
  await expect(router.apply(2, foreign)).rejects.toMatchObject({ code: 'wrong_project' });
  await expect(commit('art_none')).rejects.toMatchObject({ code: 'not_found' });
  await expect(report('generic', 'No', { runId: 'none' })).rejects.toMatchObject({ code: 'run_not_found' });
  await expect(report('generic', 'No', { payloadJson: '{' })).rejects.toMatchObject({
    code: 'invalid_payload',
  });
  await expect(report('poem' as ArtifactType, 'No')).rejects.toMatchObject({ code: 'invalid_atype' });
  expect(heard).toEqual(['created Mine']);
  expect(await listed()).toEqual(['Mine']);
});

test('verifications bring their pictures together, and the latest attempt at a task tells the result', async () => {
  const entry = (taskRef: string, attempt: number) => ({ taskRef, attempt });
  const deliver = (payload: object) =>
    report('screenshots', 'Screenshots', { payloadJson: JSON.stringify(payload) });
  // T1 passes at attempt 2. Attempt 1 arrives later with b.png: its picture is added, but its null
  // verdict does not replace "pass".
  await deliver({ fileNames: ['a.png'], verdict: 'pass', reports: [entry('T1', 2)] });
  // Both are sent without waiting for each other. Each has to merge with what the one before it
  // stored, or a picture or a report would be lost.
  await Promise.all([
    deliver({ fileNames: ['b.png'], verdict: null, reports: [entry('T1', 1)] }),
    deliver({ fileNames: ['a.png'], reports: [entry('T2', 1)] }),
  ]);
  const [artifact] = await router.listForRun(1, 'run');
  expect(JSON.parse(artifact!.payloadJson!)).toEqual({
    fileNames: ['a.png', 'b.png'],
    verdict: 'pass',
    reports: [entry('T1', 2), entry('T2', 1)],
  });
});

test('a kept prototype outlives its run, and a newer one takes its place', async () => {
  const payloadJson = JSON.stringify({ fileName: 'prototype/index.html' });
  writePage('first');
  const first = await report('ui-prototype', 'First', { payloadJson });
  // Without a payload the file name stays as it was. This is the one update behind revision 2
  // below: 1 + 1.
  await report('ui-prototype', 'First!');
  await commit(first);
  expect(await listed()).toEqual(['First!, kept']);
  // The copy is made and the row is gone, so the id alone finds nothing. With run and type the
  // store is searched as well.
  expect(await router.getById(first)).toBeNull();
  expect(await router.getById(first, 'run', 'ui-prototype')).toMatchObject({ id: first, committed: true });
  expect(await router.findCurrentPrototype(['run'])).toMatchObject({ artifactId: first, revision: 2 });

  writePage('second');
  const second = await report('ui-prototype', 'Second', { payloadJson });
  // The new row hides the kept copy of the same type, although that copy is still in the store.
  expect(await listed()).toEqual(['Second']);
  await commit(second);
  await report('generic', 'Unwanted');
  await router.reapForRun(1, 'run');
  // No row is left that needs the files: "Second" was copied when it was committed, and "Unwanted"
  // is deleted.
  expect(existsSync(runFolder)).toBe(false);
  expect(await listed()).toEqual(['Second, kept']);
  expect(await loadCommittedHtml(store, 'run', 'ui-prototype')).toBe('second');
  expect(readdirSync(join(store, 'run'))).toEqual(['ui-prototype']);
});

test('a kept artifact whose file is missing stays with its run until it can be copied', async () => {
  const artifactId = await report('ui-prototype', 'Page');
  // The run has no folder yet, so nothing can be copied, and the row stays in the table marked as
  // committed.
  await commit(artifactId);
  await expect(commit(artifactId)).rejects.toMatchObject({ code: 'already_committed' });
  const unwanted = await report('generic', 'Unwanted');
  mkdirSync(runFolder);
  // Only what nobody committed goes. The committed row remains, and because of it the folder does
  // too.
  expect(await router.reapForRun(1, 'run')).toEqual({ deleted: [unwanted] });
  expect(existsSync(runFolder)).toBe(true);
  expect(await router.getById(artifactId)).toMatchObject({ committed: true });
  // The report named no file, yet the page at this default path is found. The second reaping then
  // makes the copy that the commit could not.
  writePage('here');
  await router.reapForRun(1, 'run');
  expect(await router.getById(artifactId)).toBeNull();
  expect(await loadCommittedHtml(store, 'run', 'ui-prototype')).toBe('here');
});

test.each([
  ['a path that leads out of it', () => '../secret'],
  ['a link', () => 'link'],
  ['a linked folder', () => 'away/secret'],
])('nothing from outside the folder of a run gets into the project by %s', async (_, nameFile) => {
  writePage('');
  const outside = join(runFolder, '..');
  writeFileSync(join(outside, 'secret'), 'key');
  symlinkSync(join(outside, 'secret'), join(runFolder, 'link'));
  symlinkSync(outside, join(runFolder, 'away'));
  const payloadJson = JSON.stringify({ fileName: nameFile() });
  const artifactId = await report('generic', 'Page', { payloadJson });
  await commit(artifactId);
  // The id alone finds rows only, so this shows that the artifact is still in the table: it counts
  // as committed, but was not copied.
  expect(await router.getById(artifactId)).toMatchObject({ committed: true });
  expect(existsSync(join(store, 'run', 'generic'))).toBe(false);
});

test('each idea of a run keeps its own document', async () => {
  const keep = async (sourceRef: string, label: string) =>
    commit(await report('arch-design', label, { sourceRef }));
  await keep('ide_1', 'One');
  await keep('ide_2', 'Two');
  await keep('ide_1', 'One again');
  // "One again" takes the place of "One" and leaves "Two" alone. Being created last, it is listed
  // last.
  expect(await listed()).toEqual(['Two, kept', 'One again, kept']);
  await report('arch-design', 'Two again', { sourceRef: 'ide_2' });
  // The new row hides the kept document of `ide_2` only.
  expect(await listed()).toEqual(['One again, kept', 'Two again']);
});
