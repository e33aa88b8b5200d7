/*
 * Drives the finding tools as an agent would, by calls over a socket, and checks the answers
 * against the rows in review_items. Every test builds its own inbox, with the router initialized
 * before any tool is called, because the handlers fetch its instance. A reported finding is
 * answered before it is stored, so the tests list the findings, which waits for pending writes,
 * before they look at rows. Runs of workflows and chats stand for the two sorts of callers, whose
 * rights differ.
 */
import { expect, test } from 'vitest';
import { eventually, insertRow, insertRun, recordingLogger } from '../../../../test/builders';
import { agentSocket } from '../../../../test/builders/agentSocket';
import { backlog } from '../../../../test/builders/backlog';
import { ReviewItemRouter, reviewItemChangeEvents, reviewItemProjectChannel } from '../reviewItemRouter';
import { selectRun } from '../workflowStore';
import { registerFindingTools } from './agentTools';

interface Listed {
  findings: { finding_id: string; title: string; source: string }[];
  next?: number;
}

async function inboxOfAgents() {
  const { db, add } = backlog();
  ReviewItemRouter.initialize(db);
  registerFindingTools({ db, logger: recordingLogger() });
  const { callTool } = await agentSocket(db);
  const list = (runId: string, args = {}) => callTool<Listed>(runId, 'halvoran_list_run_findings', args);
  const report = (runId: string, args: Record<string, unknown>) =>
    callTool(runId, 'halvoran_report_finding', args);
  // The arguments come after the default, so a test can pass another resolution_kind.
  const resolve = (runId: string, args: Record<string, unknown>) =>
    callTool(runId, 'halvoran_resolve_finding', { resolution_kind: 'fixed', ...args });
  // Reads the bare row, which also shows columns the list leaves out, such as entity_id and
  // status.
  const item = (id: unknown) => db.prepare('SELECT * FROM review_items WHERE id = ?').get(id);
  return { db, add, callTool, list, report, resolve, item };
}

test('a finding stands in the inbox under the name of the agent that made it', async () => {
  const { db, add, list, report, item } = await inboxOfAgents();
  const task = await add('task');
  const runId = insertRun(db, { workflow: 'planner' });
  const seen: unknown[] = [];
  // The listener must stand before the first report, since the event comes from a write in the
  // background. It hears one event only, so the later reports add nothing to seen.
  reviewItemChangeEvents.once(reviewItemProjectChannel(1), (event) => seen.push(event));
  const locations = [{ path: 'src/a.ts', line: 3 }];
  const finding = { title: 'Race', body: 'Two writers.', severity: 'error', blocking: true, locations };
  expect(await report(runId, { ...finding, category: 'bug', suggested_fix: 'A lock' })).toEqual({
    recorded: true,
  });
  // The prefix of the sub-agent's name is dropped, which gives agent:code-review. The task is
  // named by its ref, but the row must hold its id.
  await report(runId, { title: 'Second', reported_by: 'halvoran-code-review', task_id: 'TASK-001' });
  // No such task exists. The finding must be kept all the same, without a link.
  await report(runId, { title: 'Third', task_id: 'TASK-999' });
  await eventually(() => seen).toEqual([expect.objectContaining({ action: 'created' })]);

  const { findings } = await list(runId);
  expect(findings).toEqual([
    expect.objectContaining({
      ...finding,
      category: 'bug',
      suggested_fix: 'A lock',
      source: 'agent:planner',
    }),
    expect.objectContaining({ title: 'Second', source: 'agent:code-review' }),
    expect.objectContaining({ title: 'Third' }),
  ]);
  expect(findings.map(({ finding_id }) => item(finding_id))).toMatchObject([
    { entity_id: null },
    { entity_type: 'task', entity_id: task },
    { entity_id: null },
  ]);
  expect(item(findings[0]!.finding_id)).toMatchObject({ run_id: runId, kind: 'finding', status: 'pending' });
});

test('a long list reaches the agent in pages', async () => {
  const { db, list, report } = await inboxOfAgents();
  const runId = insertRun(db);
  // Eight bodies of 2,500 characters make 20,000, more than one answer may hold.
  const titles = Array.from({ length: 8 }, (_, index) => `Finding ${index}`);
  for (const title of titles) await report(runId, { title, body: 'x'.repeat(2_500) });
  const first = await list(runId);
  expect(first.findings.length).toBeLessThan(titles.length);
  const rest = await list(runId, { next: first.next });
  const third = rest.next ? await list(runId, { next: rest.next }) : { findings: [] };
  const read = [first, rest, third].flatMap(({ findings }) => findings.map(({ title }) => title));
  // One digit per title keeps the sorted order equal to the numeric one. The comparison fails if a
  // page drops a finding or repeats one.
  expect(read.sort()).toEqual(titles);
});

test('an agent that reports without end is stopped, and nothing is stored of what is too long', async () => {
  const { db, list, report, resolve } = await inboxOfAgents();
  const runId = insertRun(db);
  // Had this report been stored or stayed in the count, six of the following 205 would be refused
  // instead of five.
  await expect(report(runId, { title: 'x'.repeat(7_000_000) })).rejects.toThrow();
  // All are sent without waiting for one another, so the limit has to count reports whose rows are
  // not written yet. Of 205, 200 pass and 5 are refused.
  const reports = Array.from({ length: 205 }, (_, index) => report(runId, { title: `Finding ${index}` }));
  const answers = await Promise.allSettled(reports);
  const refused = answers.filter(({ status }) => status === 'rejected');
  expect(refused).toHaveLength(5);
  expect(refused[0]).toMatchObject({
    reason: { message: expect.stringContaining('200 findings of this run') },
  });
  const [first] = (await list(runId)).findings;
  // Settling one leaves 199 open, which makes room for exactly the one that follows.
  await resolve(runId, { finding_id: first?.finding_id });
  await report(runId, { title: 'One more' });
});

test('a workflow run settles its own findings and those it was seeded with; a chat any of its project', async () => {
  const { db, list, report, resolve, item } = await inboxOfAgents();
  const other = insertRun(db);
  // Only the first is blocking, so it is the one a run can stand still for.
  for (const title of ['own', 'foreign', 'seeded']) await report(other, { title, blocking: title === 'own' });
  const ids = Object.fromEntries((await list(other)).findings.map((one) => [one.title, one.finding_id]));
  // This run did not report the seeded finding. It may settle it only because the id is in its
  // seed list.
  const runId = insertRun(db, { seed_finding_ids: JSON.stringify([ids.seeded]) });
  const chat = insertRun(db, { workflow: '__quick__' });

  // Puts the run by hand into the state of waiting for a person, so that settling its blocking
  // finding has something to resume.
  db.prepare(`UPDATE workflow_runs SET status = 'awaiting_review' WHERE id = ?`).run(other);
  await resolve(other, { finding_id: ids.own, note: 'a lock' });
  expect(item(ids.own)).toMatchObject({
    status: 'resolved',
    resolved_by: 'agent:sprint',
    resolution: 'fixed:a lock',
  });
  expect(selectRun(db, other)?.status).toBe('running'); // it had stood still for this one
  await resolve(runId, { finding_id: ids.seeded });
  // The finding is in the same project, yet a workflow run gets the answer it would get for an id
  // that does not exist.
  await expect(resolve(runId, { finding_id: ids.foreign })).rejects.toThrow('not_found');
  await resolve(chat, { finding_id: ids.foreign, resolution_kind: 'triaged' });
  // The chat may settle it, so the call gets past the check of rights and fails because the
  // finding is already settled.
  await expect(resolve(chat, { finding_id: ids.foreign })).rejects.toThrow('invalid_status');

  insertRow(db, 'projects', { id: 2, name: 'Elsewhere', path: '/elsewhere' });
  // Also a chat, but in project 2: its wider rights end at the border of its project.
  const elsewhere = insertRun(db, { project_id: 2, workflow: '__quick__' });
  await report(other, { title: 'later' });
  const [later] = (await list(other)).findings;
  await expect(resolve(elsewhere, { finding_id: later?.finding_id })).rejects.toThrow('not_found');
  expect((await list(elsewhere, { scope: 'project' })).findings).toEqual([]);
  expect((await list(chat, { scope: 'project' })).findings).toMatchObject([{ title: 'later' }]);
});

test('an agent opens the gates that it may open, and settles none', async () => {
  const { db, add, report, resolve, item } = await inboxOfAgents();
  const idea = await add('idea');
  // The seed makes the idea one of the run's own, and the size guard accepts no others.
  const runId = insertRun(db, { workflow: 'planner', seed_idea_id: idea });
  const decide = (payload: object, title = 'Which ideas?') =>
    report(runId, { kind: 'decision', title, payload });

  // The answer carries an id, unlike that of a finding, because a decision is stored before the
  // call returns. In the payload, kind comes last, after the agent's own fields.
  const { review_item_id: gate } = await decide({ gate: 'approve-ideas', ideaRefs: ['IDEA-001'] });
  expect(item(gate)).toMatchObject({
    kind: 'decision',
    blocking: 1,
    source: 'agent:planner',
    payload_json: '{"gate":"approve-ideas","ideaRefs":["IDEA-001"],"kind":"decision"}',
  });
  // The run opened this gate itself, but a decision is not a finding, so the tool does not settle
  // it.
  await expect(resolve(runId, { finding_id: gate })).rejects.toThrow('not_found');

  // Without an ideaRef the title is searched. It splits at the colon and the space into
  // idea-size-guard and IDEA-001, and the second word matches the idea's ref.
  const guard = await decide({ gate: 'idea-size-guard' }, 'idea-size-guard: IDEA-001');
  expect(item(guard.review_item_id)).toMatchObject({
    title: 'Idea too large to plan in one pass',
    source: 'gate:human-step:idea-size-guard',
    entity_type: 'idea',
    entity_id: idea,
  });
  // The run has no such idea, so the refusal lists the refs it could have named.
  await expect(decide({ gate: 'idea-size-guard', ideaRef: 'IDEA-008' })).rejects.toThrow('one of IDEA-001');
  await expect(decide({ gate: 'approve-plan' })).rejects.toThrow('Ask the user the question');
  await expect(decide({ gate: 'merge' })).rejects.toThrow('one of approve-ideas');
});
