import { beforeEach, expect, test } from 'vitest';
import { eventually, insertRow, insertRun } from '../../../../test/builders';
import { type Backlog, backlog } from '../../../../test/builders/backlog';
import { FeedbackRouter } from '../feedbackRouter';
import { composeNewBody, validateArchSection } from './revisedBody';
import { runRevisionBatch } from './revisionWorker';
import { sendFeedbackHandler } from './sendFeedbackHandler';

const OLD = '# Idea\n\nIntro.\n\n## Architecture design\n\nOld.\n\n## Rollout\n\nShip.';

test.each([
  ['without an architecture', 'idea-spec', '# Idea\n\nOld.', '# Idea\n\nNew.\n', '# Idea\n\nNew.\n'],
  [
    'that rewrote the architecture',
    'idea-spec',
    OLD,
    'New.\n\n## Architecture design\n\nMine!\n\n## Rollout\n\nShip.',
    'New.\n\n## Architecture design\n\nOld.\n\n## Rollout\n\nShip.',
  ],
  ['that dropped it', 'idea-spec', OLD, 'New.', 'New.\n\n## Architecture design\n\nOld.'],
  ['with its heading', 'arch-design', OLD, '## Architecture design\n\nNew.', OLD.replace('Old.', 'New.')],
  ['without its heading', 'arch-design', OLD, 'New.', OLD.replace('Old.', 'New.')],
] as const)('a revision %s leaves the rest of the idea as it was', (_, atype, body, answer, composed) => {
  expect(composeNewBody(atype, body, answer)).toEqual({ ok: true, body: composed });
});

test('a spec that leaves a code block open does not swallow the architecture', () => {
  const composed = composeNewBody('idea-spec', OLD, 'New.\n\n```sh\nrun');
  expect(composed).toEqual({
    ok: true,
    body: 'New.\n\n```sh\nrun\n```\n\n## Architecture design\n\nOld.',
  });
});

test.each([
  ['a section of its own', '## Architecture design\n\nNew.\n\n## Rollout\n\nMore.', false],
  ['an empty heading', '## Architecture design\n\nNew.\n\n##\nMore.', false],
  ['another section first', '## Rollout\n\nMore.', false],
  ['headings within code', 'New.\n\n```\n## a\n```\n\n~~~\n## b\n~~~', true],
  ['an open code block', 'New.\n\n```\ncode', false],
  ['a code block closed by another mark', 'New.\n\n```\ncode\n~~~', false],
  ['a code block closed too shortly', 'New.\n\n````\ncode\n```', false],
])('an architecture with %s', (_, answer, ok) => {
  expect(validateArchSection(answer).ok).toBe(ok);
});

let board: Backlog;
let router: FeedbackRouter;
let idea: string;
let runId: string;

beforeEach(async () => {
  board = backlog();
  router = FeedbackRouter.initialize(board.db);
  idea = await board.add('idea', { body: OLD });
  runId = insertRun(board.db, { workflow: 'planner', seed_idea_id: idea, status: 'awaiting_review' });
  openGate('gate');
  const anchor = { quote: 'gone', occurrence: 0, bodyHash: 'h' };
  const draft = { runId, atype: 'arch-design', sourceRef: idea, anchor, body: 'Use a queue' } as const;
  await router.apply(1, { op: 'create-comment', ...draft });
});

function openGate(id: string): void {
  const gate = { id, project_id: 1, run_id: runId, kind: 'decision', blocking: 1, title: 'Approve' };
  insertRow(board.db, 'review_items', gate);
}

const settleGate = () => board.db.exec(`UPDATE review_items SET status = 'resolved' WHERE id = 'gate'`);

/** Sends the comment and has the document revised by an agent that answers so. */
async function revise(queryFn: (question: { prompt: string }) => Promise<string> | string) {
  const document = { runId, atype: 'arch-design', sourceRef: idea } as const;
  const sent = await sendFeedbackHandler(document, {
    db: board.db,
    feedbackRouter: router,
    launchRevision: (revision) =>
      runRevisionBatch(revision, {
        db: board.db,
        feedbackRouter: router,
        applyTaskChange: (projectId, change) => board.router.applyChange(projectId, change),
        queryFn: async (question) => ({ revisedDocument: await queryFn(question) }),
      }),
  });
  if (!sent.ok) return sent;
  await eventually(() => router.listBatches(runId).at(-1)?.status).not.toBe('pending');
  return { ...router.listBatches(runId).at(-1), comment: router.listComments(runId)[0]?.status };
}

test('the document is revised as its reader asked, and the gate stays open', async () => {
  let asked = '';
  const settled = await revise(({ prompt }) => {
    asked = prompt;
    return 'A queue.';
  });
  expect(settled).toMatchObject({ status: 'applied', round: 1, comment: 'addressed' });
  expect(asked).toContain('Use a queue');
  expect(asked).toContain('no longer appears verbatim in the current document');
  expect(asked).not.toContain('Rollout');
  expect(board.item(idea).body).toBe(OLD.replace('Old.', 'A queue.'));
  const open = board.db.prepare(`SELECT COUNT(*) FROM review_items WHERE status = 'pending'`);
  expect(open.pluck().get()).toBe(1);
});

test.each<[string, () => Promise<string> | string, RegExp]>([
  ['the agent fails', () => Promise.reject(new Error('the limit is reached')), /^the limit is reached$/],
  ['nothing comes back', () => '  ', /no document/],
  ['the answer goes beyond its section', () => '## Rollout', /outside the architecture section/],
  [
    'the idea changes meanwhile',
    async () => {
      await board.router.applyChange(1, { actor: 'user', taskId: idea, fields: { title: 'New' } });
      return 'A queue.';
    },
    /^the document changed during revision — resend to try again$/,
  ],
  [
    'the gate is answered meanwhile, whatever opens next',
    () => {
      settleGate();
      openGate('next');
      return 'A queue.';
    },
    /review gate resolved/,
  ],
])('when %s, the idea stays as it is and the comments come back', async (_, answer, reason) => {
  expect(await revise(answer)).toMatchObject({
    status: 'failed',
    error: expect.stringMatching(reason),
    comment: 'draft',
  });
  expect(board.item(idea).body).toBe(OLD);
});

test('a round that was given up meanwhile writes nothing any more', async () => {
  const settled = await revise(async () => {
    await router.sweepInterruptedBatches();
    return 'A queue.';
  });
  expect(settled).toMatchObject({ status: 'failed', comment: 'draft' });
  expect(board.item(idea).body).toBe(OLD);
});

test('what was written just before the program ended counts, and only for its own document', async () => {
  const draft = { runId, sourceRef: idea, anchor: { quote: 'Intro', occurrence: 0, bodyHash: 'h' } };
  await router.apply(1, { op: 'create-comment', ...draft, atype: 'idea-spec', body: 'Say more' });
  await router.apply(1, { op: 'send-batch', ...draft, atype: 'idea-spec' });
  const document = { runId, atype: 'arch-design', sourceRef: idea } as const;
  const { batchId } = await router.apply(1, { op: 'send-batch', ...document });
  const revision = { ...document, projectId: 1, batchId, gateReviewItemIds: ['gate'] };
  void runRevisionBatch(revision, {
    db: board.db,
    feedbackRouter: { apply: () => new Promise<never>(() => {}) }, // nobody hears of it any more
    applyTaskChange: (projectId, change) => board.router.applyChange(projectId, change),
    queryFn: async () => ({ revisedDocument: 'A queue.' }),
  });
  await eventually(() => board.item(idea).body).toContain('A queue.');
  expect(await router.sweepInterruptedBatches()).toBe(1);
  const comments = router.listComments(runId).map(({ atype, status }) => `${atype} ${status}`);
  expect(comments.toSorted()).toEqual(['arch-design addressed', 'idea-spec draft']);
});

test('changes can be asked for only at a gate of the run, for an idea of its own', async () => {
  const refused = { ok: false, error: 'not_parked' };
  board.db.exec(`UPDATE workflow_runs SET status = 'running'`);
  expect(await revise(() => 'x')).toMatchObject(refused);
  board.db.exec(`UPDATE workflow_runs SET status = 'awaiting_input'`);
  settleGate();
  expect(await revise(() => 'x')).toMatchObject(refused);
  openGate('again');
  board.db.exec(`UPDATE workflow_runs SET seed_idea_id = 'ide_other'`);
  expect(await revise(() => 'x')).toMatchObject({ ok: false, error: 'not_found' });
  expect(router.listBatches(runId)).toEqual([]);
});
