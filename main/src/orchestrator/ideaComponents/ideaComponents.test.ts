/*
 * Tests how the parts of an idea are derived, set, marked stale and cleared, what agents may
 * record, and which documents the parts lead to. The board is wired to the ledger, so a body that
 * is changed through the board's router marks parts without further calls. Where a test needs all
 * parts complete, finishedIdea provides the content for them, and the ledger is then changed on
 * top of that.
 */
import { beforeEach, expect, test } from 'vitest';
import { COMBINED_BATCH_PAYLOAD_JSON } from '../../../../shared/types/artifacts';
import { IDEA_COMPONENT_KEYS, type IdeaComponentChange } from '../../../../shared/types/ideaComponents';
import { insertRow, insertRun } from '../../../../test/builders';
import { agentSocket } from '../../../../test/builders/agentSocket';
import { type Backlog, backlog } from '../../../../test/builders/backlog';
import { ArtifactRouter } from '../artifactRouter';
import { registerIdeaComponentTools } from './agentTools';
import { IdeaComponentRouter } from './ideaComponentRouter';
import { listIdeaArtifactLinks } from './listIdeaArtifactLinks';
import { resolveIdeaComponents, resolveIdeaComponentsBatch } from './resolveIdeaComponents';

let board: Backlog;
let ledger: IdeaComponentRouter;

beforeEach(() => {
  board = backlog({
    resolveIdeaComponents,
    // Reads the variable when it is called, not now: the ledger is created after the board,
    // because it needs the board's database.
    markIdeaComponentsStale: (projectId, change) => ledger.applyChange(projectId, change),
  });
  ledger = IdeaComponentRouter.initialize(board.db);
});

const spec = '## Idea spec\n\nExport.';
const architecture = '## Architecture design\n\nOne module.';
const apply = (change: IdeaComponentChange) => ledger.applyChange(1, change);
/**
 * Staleness is told in place of the state, since a stale part is stored as incomplete and would
 * look like one that was never finished.
 */
const told = (ideaId: string) =>
  resolveIdeaComponents(board.db, ideaId).map(
    ({ component, state, staleAt }) => `${component} ${staleAt ? 'stale' : state}`,
  );

/**
 * Gives an idea something to show for each of its five parts without setting any of them: two
 * headed sections in the body, an approved design, an epic and a task.
 */
async function finishedIdea(): Promise<string> {
  const idea = await board.add('idea', { body: `${spec}\n\n${architecture}` });
  const epic = await board.add('epic', { originatingIdeaId: idea });
  await board.add('task', { parentEpicId: epic });
  insertRow(board.db, 'approved_designs', {
    ...{ id: 'apd', idea_id: idea, project_id: 1, draft_revision: 1, prototype_artifact_id: 'art' },
    ...{ prototype_revision: 1, snapshot_path: '/page' },
  });
  return idea;
}

test('without a word from anybody, the parts of an idea follow from what it has', async () => {
  const [finished, empty] = [await finishedIdea(), await board.add('idea', { summary: 'Export' })];
  // The batch also answers for an id that no idea has, with the same five unfinished parts as for
  // an idea that has just a summary.
  const states = resolveIdeaComponentsBatch(board.db, [finished, empty, 'unknown']);
  const complete = (id: string) => states.get(id)!.map(({ state }) => state === 'complete');
  expect(complete(finished)).toEqual([true, true, true, true, true]);
  expect(complete(empty)).toEqual([false, false, false, false, false]);
  expect(complete('unknown')).toEqual(complete(empty));
});

// The order of the keys carries the rule: slice(1) is everything after the spec. A new
// architecture leaves the spec, the prototype and itself complete and makes epics and stories
// stale, while text before the first heading has the same effect as a new spec.
test.each([
  ['its spec', `## Idea spec\n\nImport.\n\n${architecture}`, IDEA_COMPONENT_KEYS.slice(1)],
  ['its architecture', `${spec}\n\n## Architecture design\n\nTwo.`, ['epics', 'stories']],
  ['something else', `Hello\n\n${spec}\n\n${architecture}`, IDEA_COMPONENT_KEYS.slice(1)],
])('a change of %s makes stale what was built from it', async (_, body, stale: readonly string[]) => {
  const idea = await finishedIdea();
  await board.router.applyChange(1, { actor: 'user', taskId: idea, fields: { body } });
  expect(told(idea)).toEqual(
    IDEA_COMPONENT_KEYS.map((key) => `${key} ${stale.includes(key) ? 'stale' : 'complete'}`),
  );
});

test('only what was complete goes stale, and a person or a new stamp clears the mark', async () => {
  const idea = await finishedIdea();
  const set = { op: 'set-component-state', ideaId: idea, source: 'manual' } as const;
  await apply({ ...set, component: 'prototype', state: 'skipped' });
  await apply({ ...set, component: 'epics', state: 'incomplete' });
  const mark = { op: 'mark-stale', ideaId: idea, staleReason: 'changed' } as const;
  // Four parts are named, but the prototype is skipped and the epics are incomplete by now, so
  // just architecture and stories go stale.
  await apply({ ...mark, components: IDEA_COMPONENT_KEYS.slice(1) });
  const half = ['idea-spec complete', 'prototype skipped', 'architecture stale', 'epics incomplete'];
  expect(told(idea)).toEqual([...half, 'stories stale']);
  await apply({ op: 'clear-stale', ideaId: idea, component: 'architecture' });
  await apply({ ...set, component: 'stories', state: 'incomplete' });
  expect(told(idea).slice(2)).toEqual(['architecture complete', 'epics incomplete', 'stories incomplete']);
  // The spec was neither set nor marked, so it is complete without a row, and clearing it is
  // refused.
  const missing = apply({ op: 'clear-stale', ideaId: idea, component: 'idea-spec' });
  await expect(missing).rejects.toMatchObject({ code: 'not_found' });
  // With the rows gone, the parts follow from the content again: even the skipped prototype is
  // complete, thanks to the approved design.
  await apply({ op: 'delete-for-idea', ideaId: idea });
  expect(told(idea)).toEqual(IDEA_COMPONENT_KEYS.map((key) => `${key} complete`));
});

test('an agent records the parts of its own ideas alone', async () => {
  registerIdeaComponentTools({ db: board.db });
  const { callTool } = await agentSocket(board.db);
  const [own, foreign] = [await board.add('idea'), await board.add('idea')];
  // The run is seeded from the first idea alone, which makes that one its own. Having ended does
  // not keep it from recording.
  const runId = insertRun(board.db, { workflow: 'planner', seed_idea_id: own, status: 'completed' });
  const record = (idea_id: string) =>
    callTool(runId, 'halvoran_set_idea_component', { idea_id, component: 'epics', state: 'skipped' });
  // The first idea added has this ref, so the call also shows that a ref is accepted in place of
  // an id.
  await record('IDEA-001');
  expect(told(own)).toContain('epics skipped');
  await expect(record(foreign)).rejects.toThrow('not_found');
  const read = await callTool(runId, 'halvoran_get_idea_components', { idea_id: own });
  expect(read).toMatchObject({
    components: expect.arrayContaining([{ component: 'epics', state: 'skipped' }]),
  });
});

test('the parts of an idea lead to the documents of its runs, also to one that several ideas share', async () => {
  const [one, two] = [await board.add('idea'), await board.add('idea')];
  const runId = insertRun(board.db, { workflow: 'planner', seed_idea_ids: JSON.stringify([one, two]) });
  const artifacts = ArtifactRouter.initialize(board.db);
  const report = { op: 'create', actor: 'orchestrator', runId } as const;
  // The document is filed under the first idea. Its payload is what marks it as standing for all
  // ideas of the run, so the second idea is led to it too.
  const shared = { label: 'Idea specs · 2 ideas', sourceRef: one, payloadJson: COMBINED_BATCH_PAYLOAD_JSON };
  await artifacts.apply(1, { ...report, atype: 'idea-spec', ...shared });
  // Also filed under the first idea, but without the shared payload, so the architecture of the
  // second idea leads nowhere.
  await artifacts.apply(1, { ...report, atype: 'arch-design', label: 'Of the first', sourceRef: one });
  await artifacts.apply(1, { ...report, atype: 'interactive-prototype', label: 'Without a page' });
  // Both prototypes belong to the run as a whole, and the one with a payload is expected to win
  // over the one without.
  await artifacts.apply(1, { ...report, atype: 'ui-prototype', label: 'Page', payloadJson: '{}' });
  const list = (projectId: number, id: string) => artifacts.listForRun(projectId, id);
  const links = await listIdeaArtifactLinks(board.db, list, 1, two);
  expect(links.map(({ artifact }) => artifact?.label)).toEqual([
    shared.label,
    'Page',
    undefined,
    undefined,
    undefined,
  ]);
  // The run belongs to project 1, so asking for project 2 finds no documents. All five parts are
  // still listed.
  expect(await listIdeaArtifactLinks(board.db, list, 2, two)).toMatchObject([
    { artifact: null },
    {},
    {},
    {},
    {},
  ]);
});
