/*
 * Checks what the sweep does with linked issues that no longer show up in the source: archive the
 * item, ask the user, wait, or leave it alone. Each test starts with a project in which one issue,
 * "Known", has been read in and linked. It then changes the scripted tracker behind the app's
 * back, sweeps, and looks at the returned counts and at the stored item and link. The last group
 * gives the adapter fingerprints and a workspace head, by which the sweep also finds issues to
 * read and notices a workspace that moves under it.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { insertRun } from '../../../../test/builders';
import { type TrackedProject, trackedProject } from '../../../../test/builders/trackedProject';
import type { TrackerAdapter } from './adapterTypes';
import { composeBaselineJson } from './baseline';
import { listConflictSummaries } from './conflictRulings';
import { runDeletionSweep } from './deletionSweep';
import { runInboundSync } from './inboundSync';
import { updateBaseline, upsertLedgerEntry } from './store';

let project: TrackedProject;
let issue: string;
const EVERYTHING = { pull: true, status: 'runs' } as const;
/**
 * The connection is fetched for each sweep, so settings changed through project.configure in
 * mid-test take effect. The default adapter is likewise looked up at the call, after beforeEach
 * has set the project.
 */
const sweep = (adapter: TrackerAdapter = project.deps.adapter) =>
  runDeletionSweep({ ...project.deps, adapter }, project.connection(), EVERYTHING);
const read = () => runInboundSync(project.deps, project.connection(), EVERYTHING);
const file = (title: string) => project.trackers.model.addIssue(project.team.id, { title }).id;
/**
 * Goes through the link, so it works only for an issue that has been imported.
 */
const itemOf = (id: string) => project.item(project.linkOf(id).entity_id);

beforeEach(async () => {
  project = await trackedProject();
  issue = file('Known');
  // Without this first read there would be no link, and a sweep would have nothing to miss.
  await read();
});

test('a deleted issue takes its item into the archive, and brings it back with its news', async () => {
  const { model } = project.trackers;
  const deleted = model.issue(issue);
  model.delete(issue);
  expect(await sweep()).toMatchObject({ sweepArchived: 1 });
  expect(itemOf(issue).archived_at).not.toBeNull();
  expect(project.linkOf(issue).orphaned_at).not.toBeNull();
  // The orphaned link remembers the loss, so a second sweep neither archives again nor brings
  // anything back.
  expect(await sweep()).toMatchObject({ sweepArchived: 0, resurrected: 0 });

  // Put back under its old id, which is how the link finds it. The changed title shows that the
  // return also takes in the content.
  model.issues.set(issue, { ...deleted, title: 'Renamed since' });
  expect(await sweep()).toMatchObject({ resurrected: 1 });
  expect(itemOf(issue)).toMatchObject({ archived_at: null, title: 'Renamed since' });
  expect(project.linkOf(issue).orphaned_at).toBeNull();
});

test('an issue that only left the source stays linked', async () => {
  project.trackers.model.edit(issue, { containerId: project.trackers.model.addContainer('Harbour').id });
  // The issue is missing from the source's listing but can still be fetched by its id, and that
  // separates a move from a deletion.
  expect(await sweep()).toMatchObject({ outOfScope: 1, sweepArchived: 0 });
  expect(itemOf(issue).archived_at).toBeNull();
});

test('nothing is archived when the listing fails or the key has lost its view', async () => {
  // An unreadable listing must stop the sweep, as otherwise every linked issue would look deleted.
  project.trackers.hidden.add(project.team.id);
  await expect(sweep()).rejects.toThrow();
  expect(itemOf(issue).archived_at).toBeNull();
});

test('an item at work waits until its run is over', async () => {
  project.trackers.model.delete(issue);
  // The run is tied to the item and not finished, which locks it. Nothing is lost by waiting: the
  // sweep after the run's end archives it.
  const run = insertRun(project.db, { seed_idea_id: itemOf(issue).id });
  expect(await sweep()).toMatchObject({ entityLocked: 1, sweepArchived: 0 });
  project.db.prepare(`UPDATE workflow_runs SET status = 'completed' WHERE id = ?`).run(run);
  expect(await sweep()).toMatchObject({ sweepArchived: 1 });
});

test('with "Ask me" the user is asked once', async () => {
  project.configure({ conflict_mode: 'manual' });
  project.trackers.model.archive(issue);
  expect(await sweep()).toMatchObject({ conflictsOpened: 1 });
  // The conflict from the first sweep is still open, so no second one is added.
  expect(await sweep()).toMatchObject({ conflictsOpened: 0 });
  expect(listConflictSummaries(project.db, project.connection().id)).toMatchObject([
    { kind: 'remote_deleted' },
  ]);
  expect(itemOf(issue).archived_at).toBeNull();
});

test('an issue that we have put away ourselves surprises nobody', async () => {
  const { id, baseline_json } = project.linkOf(issue);
  // The baseline now says that the archiving was written from this side. Even with manual
  // conflicts there is nothing to ask, and the link is merely orphaned.
  updateBaseline(project.db, id, composeBaselineJson(baseline_json, { archivedWrittenAt: 'today' }));
  project.configure({ conflict_mode: 'manual' });
  project.trackers.model.archive(issue, true);
  expect(await sweep()).toMatchObject({ conflictsOpened: 0, sweepArchived: 0 });
  expect(project.linkOf(issue).orphaned_at).not.toBeNull();
});

describe('where times of change tell too little', () => {
  let head = 'head-1';
  /** The same issues, listed with fingerprints as a local workspace lists them. */
  const reconciling = (): TrackerAdapter => {
    const { adapter } = project.deps;
    // The whole issue serves as its fingerprint, so any edit changes it, even one that carries an
    // old time.
    const revisionOf = (id: string) => JSON.stringify(project.trackers.model.issue(id));
    return {
      ...adapter,
      provider: adapter.provider,
      capabilities: { ...adapter.capabilities, requiresIdReconciliation: true },
      // Spreading copies own properties only. Methods that live on a prototype have to be
      // forwarded by hand, and the call on adapter keeps their this.
      listStates: (selection) => adapter.listStates(selection),
      listFieldOptions: () => adapter.listFieldOptions(),
      listIssueRevisions: async (selection) =>
        (await adapter.listIssueIds(selection)).map((id) => ({ id, revision: revisionOf(id) })),
      getIssue: async (id) => {
        const found = await adapter.getIssue(id);
        return found && { ...found, revision: revisionOf(id) };
      },
      // Reads the variable at each call, so a test can move the head in the middle of a sweep.
      workspaceHead: async () => head,
    } as TrackerAdapter;
  };

  test('issues are read when their fingerprint is new, and only then', async () => {
    const unseen = file('Came with an old time');
    const unwanted = file('Nobody wants it');
    project.configure({ state_mapping_json: '{"FER-done":"dont"}' });
    project.trackers.model.moveTo(unwanted, 'Done');
    const first = await sweep(reconciling());
    // All three are fetched: "Known" was linked without a fingerprint, and the other two are new.
    // One of these is imported, and the one whose state is mapped to "dont" goes into the ledger.
    expect(first).toMatchObject({ reconcileFetched: 3, reconcileImported: 1, reconcileLedgered: 1 });
    expect(itemOf(unseen).title).toBe('Came with an old time');
    expect(await sweep(reconciling())).toMatchObject({ reconcileFetched: 0, reconcileSkipped: 1 });

    // The time lies far in the past, so a read by time of change would miss this edit.
    project.trackers.model.edit(issue, { title: 'Changed', updatedAt: '2020-01-01T00:00:00.000Z' });
    project.configure({ config_generation: 1 });
    // Two are fetched: the edited issue, and the unwanted one, whose verdict was reached under the
    // previous config generation and has to be reached again.
    expect(await sweep(reconciling())).toMatchObject({ reconcileFetched: 2, reconcileLedgered: 1 });
    expect(itemOf(issue).title).toBe('Changed');
  });

  test('an issue that may belong to an older item is left alone', async () => {
    const held = file('Held back');
    // No revision is recorded, so it is the reason in the ledger, not a known fingerprint, that
    // holds the issue back from both the sweep and the ordinary read.
    const verdict = { connection_id: project.connection().id, external_id: held, last_seen_revision: null };
    upsertLedgerEntry(project.db, { ...verdict, reason: 'awaiting-adoption', config_generation: 0 });
    await sweep(reconciling());
    await read();
    expect(project.linkOf(held)).toBeNull();
  });

  test('nothing is archived when the workspace changed under the sweep', async () => {
    project.trackers.model.delete(issue);
    const adapter = reconciling();
    const { getIssue } = adapter;
    adapter.getIssue = (id) => {
      // The head moves while the missing issue is being looked up, so its absence may belong to
      // another state of the workspace. The archiving is put off to the next sweep, during which
      // the head stays the same.
      head = 'head-2'; // somebody pulled
      return getIssue(id);
    };
    expect(await sweep(adapter)).toMatchObject({ archivalDeferred: 1, sweepArchived: 0 });
    expect(await sweep(reconciling())).toMatchObject({ archivalDeferred: 0, sweepArchived: 1 });
  });
});
