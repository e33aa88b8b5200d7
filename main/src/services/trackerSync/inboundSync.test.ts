/*
 * Runs whole inbound passes against a tracker that the tests edit directly, and checks what
 * reaches the backlog, the links and the cursor. A typical test files an issue, lets a first pass
 * import and link it, changes one side or both, and reads the counts that the next pass reports.
 * The passes of a test build on each other through the stored connection and the baseline of each
 * link, so their order matters. Later groups cover issues that carry a key of ours, work that has
 * to wait, and conflicts, settled automatically or by the user's answer.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { STAGE_POSITIONS } from '../../../../shared/types/backlog';
import { insertRun } from '../../../../test/builders';
import { type TrackedProject, trackedProject } from '../../../../test/builders/trackedProject';
import { trackerConnection } from '../../../../test/builders/trackerConnection';
import { TASK_ALL_CHANNEL, taskChangeEvents } from '../../orchestrator/taskChangeRouter';
import { composeBaselineJson } from './baseline';
import { formClientKey } from './clientKeys';
import { listConflictSummaries, resolveConflictChoice } from './conflictRulings';
import { DartAdapter } from './dartAdapter';
import type { TrackerApiError } from './errors';
import { runInboundSync } from './inboundSync';
import { enqueueOutbox, resolveOutbox, updateBaseline, upsertLink } from './store';
import type { Directions } from './syncContext';

/**
 * The helpers below read this variable when they are called, so a test may put another project in
 * its place and go on using them.
 */
let project: TrackedProject;
beforeEach(async () => {
  project = await trackedProject();
});

/**
 * Asks for the connection on every call, so that a pass starts from the cursor that the one before
 * it has stored.
 */
const pass = (directions: Partial<Directions> = {}) =>
  runInboundSync(project.deps, project.connection(), { pull: true, status: 'runs', ...directions });
/**
 * Returns the issue's id, which the other helpers take. What is given may include an id, as for
 * issues that carry a client key.
 */
const file = (title: string, given = {}) =>
  project.trackers.model.addIssue(project.team.id, { title, ...given }).id;
/**
 * Goes through the link, so a pass must have linked the issue before.
 */
const itemOf = (issue: string) => project.item(project.linkOf(issue).entity_id);
/**
 * A change by the user, made without a pass: the next pass finds it as a local change and has to
 * weigh it against the tracker's.
 */
const move = (id: string, position: number) =>
  project.router.applyChange(1, { actor: 'user', taskId: id, stageId: project.stage(position) });
const rename = (id: string, title: string) =>
  project.router.applyChange(1, { actor: 'user', taskId: id, fields: { title } });
const countItems = () => (project.db.prepare('SELECT COUNT(*) AS n FROM ideas').get() as { n: number }).n;

describe('new issues', () => {
  test('become ideas, each on the stage of its state', async () => {
    const { model } = project.trackers;
    const backlogged = file('Choose a cabin', { description: 'With a window.', priority: 2 });
    const doing = file('In the works');
    model.moveTo(doing, 'In Progress');
    const done = file('Long ago');
    model.moveTo(done, 'Done');

    // Each pass returns a report of its own, so these counts never include an earlier pass.
    expect(await pass()).toMatchObject({ imported: 3, updated: 0 });
    expect(itemOf(backlogged)).toMatchObject({
      type: 'idea',
      title: 'Choose a cabin',
      priority: 'P1',
      body: `With a window.\n\n---\n<!-- halvoran:tracker linear:${backlogged} -->\nImported from Linear`,
    });
    const positions = [backlogged, doing, done].map((issue) => itemOf(issue).stage_position);
    // The issue that was never moved lands on 1, "In Progress" on 6 and "Done" on 9.
    expect(positions).toEqual([1, 6, 9]);
    expect(project.linkOf(backlogged)).toMatchObject({ external_identifier: 'FER-1', entity_type: 'idea' });

    // With nothing new in the tracker, a second pass has to report zeros throughout and leave the
    // connection as it was, cursor included.
    const before = project.connection();
    expect(before.cursor_external_id).toBe(done);
    expect(Object.values(await pass()).every((count) => count === 0)).toBe(true);
    expect(project.connection()).toEqual(before);
  });

  test('wait while importing does, and hold nothing up that is linked', async () => {
    const known = file('Known');
    // Links "Known" first, so that holding back imports concerns just the issue filed after this.
    await pass();
    const held = file('New');
    project.trackers.model.edit(known, { title: 'Known better' });
    expect(await pass({ pull: false })).toMatchObject({ importDeferred: 1, updated: 1 });
    expect(itemOf(known).title).toBe('Known better');
    // The issue that waited must still be found, although "Known" was changed after it and is
    // already dealt with.
    expect(await pass()).toMatchObject({ imported: 1, updated: 0 });
    expect(itemOf(held).title).toBe('New');
    expect(project.connection().cursor_external_id).toBe(known); // what came after it was settled before
  });

  test('that changed while a listing ran are not lost behind the cursor', async () => {
    // "Latest" is there to carry the cursor beyond "Early".
    const [early] = [file('Early'), file('Latest')];
    await pass();
    const cursor = project.connection().cursor_updated_at!;
    // One second before the cursor: a pass that asked strictly for later changes would miss this
    // edit.
    const justBefore = new Date(Date.parse(cursor) - 1000).toISOString();
    project.trackers.model.edit(early, { title: 'Late news', updatedAt: justBefore });
    expect(await pass()).toMatchObject({ updated: 1 });
    expect(itemOf(early).title).toBe('Late news');
    // Taking in an older change must not set the cursor back.
    expect(project.connection().cursor_updated_at).toBe(cursor);
  });

  test('come in part by part where the tracker takes too few requests for all', async () => {
    const source = { containerId: 'Ferry', narrowId: 'all', narrowKind: 'all' };
    project = await trackedProject({ provider: 'dart', source_json: JSON.stringify(source) });
    const { trackers, deps } = project;
    for (let number = 0; number < 40; number++) file(`Task ${number}`);
    const counts: number[] = [];
    const statuses: unknown[] = [];
    for (let passes = 1; passes <= 3; passes++) {
      // The allowance rises from 20 to 40 to 60 requests within ten minutes, a window far longer
      // than this loop should take.
      trackers.limit = { requests: passes * 20, inMs: 600_000 };
      // A new adapter for each pass carries nothing over in memory, so any progress has to come
      // from what was stored.
      const adapter = new DartAdapter({ apiKey: trackers.apiKey, origin: trackers.addressOf('dart') });
      const reading = runInboundSync({ ...deps, adapter }, project.connection(), {
        pull: true,
        status: 'runs',
      });
      // A pass that breaks off rejects. Its status is noted here instead of failing the test,
      // because the first two are meant to hit the limit.
      statuses.push(
        await reading.then(
          () => 'done',
          ({ status }: TrackerApiError) => status,
        ),
      );
      counts.push(countItems());
    }
    // Both broken passes end with 429, and the third one completes the 40 items.
    expect([statuses, counts[2]]).toEqual([[429, 429, 'done'], 40]);
    // What was read before the limit must be kept, and the second pass must get at least eleven
    // items further instead of spending its requests on the same ones.
    expect(counts[0]).toBeGreaterThan(10);
    expect(counts[1]).toBeGreaterThan(counts[0]! + 10);
  });

  test('come in once, whichever connection sees them first', async () => {
    // A second connection to the same source, so both passes see the same issue as new.
    const sibling = trackerConnection(project, { source_json: project.connection().source_json });
    const issue = file('Shared');
    const everything = { pull: true, status: 'runs' } as const;
    // The two run at once and either may come first, hence the sorted counts: one imports the
    // issue, the other imports nothing.
    const reports = await Promise.all([pass(), runInboundSync(project.deps, sibling, everything)]);
    expect(reports.map(({ imported }) => imported).sort()).toEqual([0, 1]);
    expect(countItems()).toBe(1);
    expect(project.trackers.model.issue(issue).title).toBe('Shared');
  });
});

describe('an issue that we have filed ourselves', () => {
  // The issue's id is a key formed from the connection and the item, so a pass can match them
  // without a stored link. With no rowState there is no outbox row, as when another computer filed
  // the issue. "done" is a create that went through and left no link, "pending" one that is still
  // open.
  const fileOurs = async (given: { rowState?: 'done' | 'pending'; isDeleted?: boolean } = {}) => {
    const idea = await project.add('idea', { title: 'Ours' });
    const key = formClientKey(project.connection(), idea);
    file('Ours', { id: key });
    if (given.rowState) {
      const { id } = enqueueOutbox(project.db, {
        connection_id: project.connection().id,
        kind: 'create_issue',
        entity_type: 'idea',
        entity_id: idea,
        client_key: key,
        payload_json: '{}',
      });
      // A new row is open until it is resolved, so "pending" needs no further step.
      if (given.rowState === 'done') resolveOutbox(project.db, id, 'done');
    }
    // Deleted last, so that the pass meets a finished create whose item is gone.
    if (given.isDeleted) await project.router.applyDelete(1, { actor: 'user', taskId: idea });
    return { idea, key };
  };

  test('is linked to its item when the answer was lost, and when another computer filed it', async () => {
    const lost = await fileOurs({ rowState: 'done' });
    const elsewhere = await fileOurs();
    // Puts the item on a stage that the issue's own state would not give it, to show that linking
    // leaves the stage alone.
    await move(elsewhere.idea, STAGE_POSITIONS.readyForDevelopment);
    await pass();
    expect([lost, elsewhere].map(({ key }) => project.linkOf(key).entity_id)).toEqual([
      lost.idea,
      elsewhere.idea,
    ]);
    // Two ideas and two issues: a higher count would mean that the pass had imported an issue
    // beside its own item.
    expect(countItems()).toBe(2);
    expect(project.item(elsewhere.idea).stage_position).toBe(6); // no state of the tracker says otherwise
  });

  test('does not return once its item was deleted, and waits while its create is open', async () => {
    await fileOurs({ rowState: 'done', isDeleted: true });
    await pass();
    expect(countItems()).toBe(0);
    const { key } = await fileOurs({ rowState: 'pending' });
    await pass();
    // While the create is open, the pass must not set the link.
    expect(project.linkOf(key)).toBeNull();
  });
});

describe('a linked issue', () => {
  let issue: string;
  let item: string;
  // Each test begins with a link whose baseline holds the old texts, against which later changes
  // on either side are measured.
  beforeEach(async () => {
    issue = file('Old title', { description: 'Old text' });
    await pass();
    item = itemOf(issue).id;
  });

  test('brings its texts, its priority and its state', async () => {
    const { id, baseline_json } = project.linkOf(issue);
    // A note in the baseline that has nothing to do with the issue's fields. It must survive when
    // the pass records the new values.
    updateBaseline(project.db, id, composeBaselineJson(baseline_json, { lastWrittenAt: 'then' }));
    project.trackers.model.edit(issue, { title: 'New title', description: 'New text', priority: 1 });
    project.trackers.model.moveTo(issue, 'Done');
    expect(await pass()).toMatchObject({ updated: 1, autoResolved: 0 });
    expect(itemOf(issue)).toMatchObject({ title: 'New title', priority: 'P0', stage_position: 9 });
    expect(itemOf(issue).body).toMatch(/^New text\n\n---\n<!--/);
    expect(JSON.parse(project.linkOf(issue).baseline_json!)).toMatchObject({
      title: 'New title',
      lastWrittenAt: 'then',
      lastWrittenGroup: 'completed',
    });
    // This mark belongs to a change that is still being applied. If it stayed after a finished
    // pass, the issue would count as cut off.
    expect(project.linkOf(issue).baseline_json).not.toContain('applyingOver');
  });

  test('keeps a status that has to wait, and lets the rest through', async () => {
    project.trackers.model.edit(issue, { title: 'New title' });
    project.trackers.model.moveTo(issue, 'Done');
    // The title goes through while the stage is counted as waiting and stays on 1.
    expect(await pass({ status: 'held' })).toMatchObject({ updated: 1, stageDeferred: 1 });
    expect(itemOf(issue)).toMatchObject({ title: 'New title', stage_position: 1 });
    // Nothing has changed in the tracker since, so the stage can come just from what the held pass
    // left undone.
    expect(await pass()).toMatchObject({ updated: 1 });
    expect(itemOf(issue).stage_position).toBe(9);
    project.trackers.model.moveTo(issue, 'Backlog');
    // With status off, the move is neither applied nor counted as waiting.
    expect(await pass({ status: 'off' })).toMatchObject({ updated: 0, stageDeferred: 0 });
  });

  test('is read again when its last change here was cut off', async () => {
    const { id, baseline_json } = project.linkOf(issue);
    project.trackers.model.edit(issue, { title: 'New title' });
    // The state that an interruption leaves: the baseline already names the new title, and
    // applyingOver keeps the one before it. Compared with the new title alone, the issue would
    // look unchanged and the item would keep its old title.
    const noted = composeBaselineJson(baseline_json, { title: 'New title', applyingOver: baseline_json! });
    updateBaseline(project.db, id, noted);
    expect(await pass()).toMatchObject({ updated: 1 });
    expect(itemOf(issue).title).toBe('New title');
  });

  test('waits, with all later ones, while a write of ours to it is open', async () => {
    const write = {
      connection_id: project.connection().id,
      kind: 'update_state',
      payload_json: '{}',
    } as const;
    // An open write to this issue. The pass must not take in the issue's state before that write
    // is settled.
    const { id } = enqueueOutbox(project.db, { ...write, external_id: issue });
    project.trackers.model.edit(issue, { title: 'New title' });
    // Has no open write of its own, yet it has to wait behind the edited issue.
    file('Later');
    expect(await pass()).toMatchObject({ updated: 0, imported: 0 });
    resolveOutbox(project.db, id, 'done');
    expect(await pass()).toMatchObject({ updated: 1, imported: 1 });
  });

  test('leaves an item alone that a run works on, and comes back to it', async () => {
    const task = await project.add('task');
    // Moves the link from the idea to a task that a run can work on. The old link goes first, so
    // that the issue is never linked twice.
    const { baseline_json, external_id, ...link } = project.linkOf(issue);
    project.db.exec('DELETE FROM entity_external_links');
    upsertLink(project.db, { ...link, entity_type: 'task', entity_id: task, external_id, baseline_json });
    const run = insertRun(project.db, { task_id: task });
    project.trackers.model.moveTo(issue, 'Done');
    project.trackers.model.edit(issue, { title: 'New title' });
    // Both counts rise in one pass: part of the change gets through, and the run holds back the
    // rest.
    expect(await pass()).toMatchObject({ updated: 1, entityLocked: 1 });
    project.db.prepare(`UPDATE workflow_runs SET status = 'completed' WHERE id = ?`).run(run);
    // The end of the run is the only thing that is new, so this pass has to remember what was held
    // back.
    expect(await pass()).toMatchObject({ updated: 1, entityLocked: 0 });
    expect(project.item(task)).toMatchObject({ title: 'New title', stage_position: 9 });
  });

  // Adds to the link's baseline and keeps the rest of it, as if a write of ours had been recorded
  // there.
  const stamp = (changes: object) => {
    const { id, baseline_json } = project.linkOf(issue);
    updateBaseline(project.db, id, composeBaselineJson(baseline_json, changes));
  };
  const developing = () =>
    project.router.applyChange(1, {
      actor: 'orchestrator',
      taskId: item,
      stageId: project.stage(STAGE_POSITIONS.inDevelopment),
    });

  test('tells nothing new when it stands where we have put it', async () => {
    await developing();
    // Records that "started" is our own doing. "In Progress" would otherwise put the item on 6,
    // back from the 7 where development has it.
    stamp({ lastWrittenGroup: 'started' });
    project.trackers.model.moveTo(issue, 'In Progress');
    expect(await pass()).toMatchObject({ updated: 0, autoResolved: 0, conflictsOpened: 0 });
    expect(itemOf(issue).stage_position).toBe(7);
    project.trackers.model.moveTo(issue, 'Done'); // a colleague's
    // "Done" is not the group we have written, so it counts as news. Our own move was told
    // already, so there is no conflict to resolve.
    expect(await pass()).toMatchObject({ updated: 1, autoResolved: 0 });
    expect(itemOf(issue).stage_position).toBe(9);
  });

  test('takes the tracker’s texts and our stage when both have changed, and says so', async () => {
    await rename(item, 'Local title');
    await move(item, STAGE_POSITIONS.wontDo);
    project.trackers.model.edit(issue, { title: 'Remote title' });
    project.trackers.model.moveTo(issue, 'Done');
    // Two fields clash and each is settled its own way: the title follows the tracker, and the
    // stage stays on 10 instead of going to 9.
    expect(await pass()).toMatchObject({ autoResolved: 2, updated: 1, conflictsOpened: 0 });
    expect(itemOf(issue)).toMatchObject({ title: 'Remote title', stage_position: 10 });
    // In the order of their creation: the title's finding comes before that of the stage.
    const findings = project.db.prepare('SELECT title, body FROM review_items ORDER BY rowid').all() as {
      body: string;
    }[];
    expect(findings[0]?.body).toContain('- halvoran — OVERWRITTEN: Local title');
    expect(findings[1]?.body).toContain('- Linear — NOT applied: Done');
    // A settled clash must not be reported again by the next pass.
    expect(await pass()).toMatchObject({ autoResolved: 0 });
  });

  test('leaves a card where the user puts it while its new title arrives', async () => {
    project.trackers.model.edit(issue, { title: 'Remote title' });
    project.trackers.model.moveTo(issue, 'Done');
    // The first change that the pass makes sets off the user's move, so it falls in the middle of
    // the pass. "once" keeps the move's own event from setting off another.
    taskChangeEvents.once(TASK_ALL_CHANNEL, () => void move(item, STAGE_POSITIONS.wontDo));
    await pass();
    // The "Done" that the pass had read would mean 9. The later choice of the user has to win.
    expect(itemOf(issue)).toMatchObject({ title: 'Remote title', stage_position: 10 });
  });

  describe('with "Ask me"', () => {
    // What an answer would send to the tracker. The tests share this array, so it is emptied
    // before each of them.
    const queued: string[] = [];
    // Answers the first conflict in the list. Both write-backs are replaced by recorders, so the
    // tracker itself hears nothing of the answer.
    const rule = (choice: 'remote' | 'local') => {
      const [conflict] = listConflictSummaries(project.db, project.connection().id);
      const deps = {
        ...project.deps,
        enqueueStageWriteBack: (_: unknown, __: unknown, stageId: string | null) =>
          void queued.push(stageId!),
        enqueueContentWriteBack: () => void queued.push('content'),
      };
      return resolveConflictChoice(deps, conflict!.id, choice);
    };
    beforeEach(async () => {
      queued.length = 0;
      project.configure({ conflict_mode: 'manual' });
      // The title now differs on both sides from the baseline, which makes it a conflict.
      await rename(item, 'Local title');
      project.trackers.model.edit(issue, { title: 'Remote title' });
    });

    // Choosing "local" has to send our title, as the tracker shows another one. Choosing "remote"
    // sends nothing, as the tracker has that value already.
    test.each([
      ['remote', 'Remote title', []],
      ['local', 'Local title', ['content']],
    ] as const)('the %s value holds once it was chosen', async (choice, title, writes) => {
      expect(await pass()).toMatchObject({ conflictsOpened: 1, updated: 0 });
      expect(itemOf(issue).title).toBe('Local title');
      expect(listConflictSummaries(project.db, project.connection().id)).toMatchObject([
        {
          field: 'title',
          localValue: 'Local title',
          remoteValue: 'Remote title',
          entityTitle: 'Local title',
        },
      ]);
      expect(await rule(choice)).toEqual({
        projectId: 1,
        connectionId: project.connection().id,
        kind: 'conflicts',
      });
      // After "local" the tracker still says "Remote title", because the write was just recorded,
      // and even so the question must not come back.
      for (const _ of [1, 2]) expect(await pass()).toMatchObject({ conflictsOpened: 0 });
      expect(itemOf(issue).title).toBe(title);
      expect(queued).toEqual(writes);
    });

    test('what nobody was asked about comes as soon as the answer is there', async () => {
      // Changed in the tracker alone, so there is nothing to ask about. It still waits for the
      // answer about the title.
      project.trackers.model.moveTo(issue, 'Done');
      expect(await pass()).toMatchObject({ conflictsOpened: 1, stageDeferred: 1 });
      expect(await pass()).toMatchObject({ conflictsOpened: 0, stageDeferred: 1, skipped: 1 });
      await rule('remote');
      // The answer settles the title, and this pass brings the stage that had waited.
      expect(await pass()).toMatchObject({ updated: 1, stageDeferred: 0 });
      expect(itemOf(issue)).toMatchObject({ title: 'Remote title', stage_position: 9 });
    });

    // An answer covers the value that was asked about. After "remote" the newest title is a plain
    // change and comes in. After "local" it differs from the title just chosen, so the user is
    // asked again.
    test.each([
      ['remote', { conflictsOpened: 0, updated: 1 }, 'Newest title'],
      ['local', { conflictsOpened: 1, updated: 0 }, 'Local title'],
    ] as const)('what a colleague wrote after the question outlives the answer "%s"', async (...given) => {
      const [choice, report, title] = given;
      await pass();
      project.trackers.model.edit(issue, { title: 'Newest title' });
      // While the question is open, a newer title neither opens a second one nor reaches the item.
      expect(await pass()).toMatchObject({ conflictsOpened: 0, skipped: 1 });
      await rule(choice);
      expect(await pass()).toMatchObject(report);
      expect(itemOf(issue).title).toBe(title);
    });

    test('a stage that was chosen does not go back to the tracker as ours', async () => {
      // The same title on both sides leaves the stage as the one thing to ask about.
      await rename(item, 'Remote title');
      await move(item, STAGE_POSITIONS.wontDo);
      project.trackers.model.moveTo(issue, 'Done');
      expect(await pass()).toMatchObject({ conflictsOpened: 1 });
      await rule('remote');
      expect(itemOf(issue).stage_position).toBe(9);
      // The chosen state is noted as if we had written it, so later passes and writes don't take
      // the new stage for a change of ours.
      expect(JSON.parse(project.linkOf(issue).baseline_json!)).toMatchObject({
        lastWrittenGroup: 'completed',
      });
    });
  });
});

test('a task that was mirrored into the tracker hears of a colleague’s "Done"', async () => {
  const task = await project.add('task', { title: 'Mirrored' });
  // The key ties the issue to the task, so the first pass links the two instead of importing an
  // idea.
  const issue = file('Mirrored', { id: formClientKey(project.connection(), task) });
  await pass();
  // Linking leaves the task on its stage. The tracker's state at that time becomes the ground
  // against which the later "Done" is news, not a conflict.
  expect(project.item(task).stage_position).toBe(6);
  project.trackers.model.moveTo(issue, 'Done');
  expect(await pass()).toMatchObject({ updated: 1, autoResolved: 0 });
  expect(project.item(task).stage_position).toBe(9);
});
