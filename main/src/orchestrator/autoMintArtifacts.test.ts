/*
 * Drives the three moments at which a run receives documents against a real backlog database, and
 * reads the result back through the artifact router. Each test changes the board, lets a moment
 * pass and compares type, label and origin of what the run then holds. Repeating a moment must
 * change nothing, which the count of artifact events proves. Board and router are built anew for
 * each test and have to share one database, because the minting code fetches the router as a
 * shared instance.
 */
import { beforeEach, expect, test } from 'vitest';
import { insertRun, recordingLogger } from '../../../test/builders';
import { type Backlog, backlog } from '../../../test/builders/backlog';
import { ArtifactRouter } from './artifactRouter';
import { handleEntityWrite, handleRunStart, handleStepCompletion } from './autoMintArtifacts';

let board: Backlog;
let router: ArtifactRouter;
const logger = recordingLogger();

beforeEach(() => {
  board = backlog();
  router = ArtifactRouter.initialize(board.db);
});

const spec = '## Idea spec\n\nExport a month.';
/**
 * `given` is spread last, so a test can override the other columns, such as the status.
 */
const run = (workflow: string, seeds: string[], given = {}) =>
  insertRun(board.db, { workflow, seed_idea_ids: JSON.stringify(seeds), ...given });
/**
 * Sorted, so the expectations do not depend on the order in which the documents were made.
 */
async function documents(runId: string) {
  const artifacts = await router.listForRun(1, runId);
  return artifacts.map(({ atype, label, stepOrigin }) => [atype, label, stepOrigin].join(' | ')).sort();
}
/**
 * Shows a write that leaves the listed fields as they were, which a comparison of the documents
 * alone would miss.
 */
const eventCount = () =>
  board.db.prepare(`SELECT COUNT(*) FROM entity_events WHERE entity_type = 'artifact'`).pluck().get();

test('the documents of a planner run grow with its idea, and nothing is made twice', async () => {
  const idea = await board.add('idea', { title: 'Export' });
  const runId = run('planner', [idea]);
  await handleRunStart(board.db, runId, logger);
  // The idea has just a title so far, and a spec needs a body or a summary.
  expect(await documents(runId)).toEqual([]);

  const body = `${spec}\n\n## Architecture design\n\nOne module.`;
  await board.router.applyChange(1, { actor: 'agent:planner', taskId: idea, fields: { body } });
  // The completed step makes the spec first, so its origin is "Plan · get context". The write that
  // follows asks for it again with another origin, and the first one stays.
  await handleStepCompletion(board.db, runId, 'context', logger);
  await handleEntityWrite(board.db, runId, 'idea', logger);
  const epic = await board.add('epic', { originatingIdeaId: idea });
  await board.add('task', { parentEpicId: epic });
  await handleEntityWrite(board.db, runId, 'task', logger);
  const all = [
    'arch-design | Architecture design | Refine · architecture design',
    'decomposed-stories | 1 epic, 1 task | Plan · decomposition',
    'idea-spec | Export | Plan · get context',
    'idea-summary | Idea summary | Plan · idea summary',
  ];
  expect(await documents(runId)).toEqual(all);
  const events = eventCount();
  // A run start would bring origins ending in "run start" if it replaced what is there.
  await handleRunStart(board.db, runId, logger);
  await handleStepCompletion(board.db, runId, 'tasks', logger);
  await handleEntityWrite(board.db, runId, 'idea', logger);
  expect(await documents(runId)).toEqual(all);
  expect(eventCount()).toBe(events);
});

test('a second idea turns the documents of the first into those of both', async () => {
  const ideas = [await board.add('idea', { title: 'One', body: spec })];
  const runId = run('planner', ideas);
  await handleEntityWrite(board.db, runId, 'idea', logger);
  const before = (await router.listForRun(1, runId)).map(({ id }) => id);

  // This idea has a summary and no body, which is enough to count as an idea with text.
  ideas.push(await board.add('idea', { title: 'Two', summary: 'Import' }));
  board.db.prepare('UPDATE workflow_runs SET seed_idea_ids = ?').run(JSON.stringify(ideas));
  await handleEntityWrite(board.db, runId, 'idea', logger);
  expect(await documents(runId)).toEqual([
    'approve-ideas | Approve ideas | Plan · approve ideas',
    'idea-spec | Idea specs · 2 ideas | Plan · idea spec',
    'idea-summary | Idea summaries · 2 ideas | Plan · idea summary',
  ]);
  const after = await router.listForRun(1, runId);
  // The filter leaves out the approval document, whose payload lists the ideas. The two that
  // remain keep the ids they had with one idea: they were changed in place, not made again.
  expect(after.filter(({ payloadJson }) => payloadJson === '{"combined":true}').map(({ id }) => id)).toEqual(
    before,
  );
});

test('a sprint shows what its tasks were planned from', async () => {
  const idea = await board.add('idea', { title: 'Export', body: spec });
  const taskId = await board.add('task', { originatingIdeaId: idea });
  board.db.exec(`INSERT INTO sprint_batches (id, project_id) VALUES ('batch', 1)`);
  board.db.prepare(`INSERT INTO sprint_batch_tasks (batch_id, task_id) VALUES ('batch', ?)`).run(taskId);
  const runId = insertRun(board.db, { batch_id: 'batch' });
  await handleEntityWrite(board.db, runId, 'idea', logger);
  // A write to the board yields documents in a planner run only; this run receives its own at the
  // start.
  expect(await documents(runId)).toEqual([]);
  await handleRunStart(board.db, runId, logger);
  // No architecture document is expected, because the spec has no such section.
  expect(await documents(runId)).toEqual([
    'decomposed-stories | 0 epics, 1 task | Sprint · run start',
    'idea-spec | Export | Sprint · run start',
    'idea-summary | Idea summary | Sprint · run start',
  ]);
});

test('a run that has failed gets nothing, nor does one that is gone', async () => {
  const idea = await board.add('idea', { body: spec });
  const runId = run('planner', [idea], { status: 'failed' });
  // The idea has a body, so it is the failed status alone that keeps the spec from being made.
  await handleStepCompletion(board.db, runId, 'context', logger);
  await handleRunStart(board.db, 'gone', logger);
  expect(await documents(runId)).toEqual([]);
});
