/*
 * Runs the artifacts, feedback and ideaComponents routers through one tRPC caller, on top of the
 * real shared routers and a backlog database built anew for each test. Setup that the procedures
 * do not offer, such as creating runs, sessions and artifacts, goes straight to the database or to
 * ArtifactRouter. Failures are checked by what a caller sees, the RPC code or the message.
 */
import { beforeEach, expect, test } from 'vitest';
import { insertRow, insertRun } from '../../../../../test/builders';
import { type Backlog, backlog } from '../../../../../test/builders/backlog';
import { ArtifactRouter } from '../../artifactRouter';
import { FeedbackRouter } from '../../feedbackRouter';
import { IdeaComponentRouter } from '../../ideaComponents/ideaComponentRouter';
import { createContext } from '../context';
import { router } from '../procedures';
import { artifactsRouter } from './artifacts';
import { feedbackRouter } from './feedback';
import { ideaComponentsRouter } from './ideaComponents';

const documentRouters = router({
  artifacts: artifactsRouter,
  feedback: feedbackRouter,
  ideaComponents: ideaComponentsRouter,
});

let board: Backlog;
let page: ReturnType<typeof documentRouters.createCaller>;
// The shared routers and the context must get the same database, because a procedure may read the
// run through the context and then write through the shared instance. Initializing again here also
// keeps instances from holding the database of the previous test.
beforeEach(() => {
  board = backlog();
  ArtifactRouter.initialize(board.db);
  FeedbackRouter.initialize(board.db);
  IdeaComponentRouter.initialize(board.db);
  page = documentRouters.createCaller(createContext({ db: board.db }));
});

/**
 * The target shared by the comments below; the refused calls spread it and change one member each.
 */
const spec = { runId: 'run', atype: 'idea-spec', sourceRef: 'ide' } as const;
/**
 * Has no kind, so it matches the quote form of the anchor and not the element form.
 */
const anchor = { quote: 'Export', occurrence: 0, bodyHash: 'h' };

test('a person keeps, renames and comments on what a run shows, and is told what cannot be done', async () => {
  insertRun(board.db, { id: 'run' });
  const report = {
    op: 'create',
    actor: 'agent:x',
    runId: 'run',
    atype: 'project-brief',
    label: 'Brief',
  } as const;
  const { artifactId } = await ArtifactRouter.getInstance().apply(1, report);
  await page.artifacts.update({ artifactId, label: 'Our brief' });
  // The CONFLICT expected further down depends on this first commit.
  await page.artifacts.commit({ artifactId });
  expect(await page.artifacts.get({ artifactId })).toMatchObject({ label: 'Our brief', committed: true });
  // Reading an unknown artifact gives null, while committing the same id below is refused.
  expect(await page.artifacts.get({ artifactId: 'art_none' })).toBeNull();

  const { commentId } = await page.feedback.createComment({ ...spec, anchor, body: 'Which?' });
  await page.feedback.updateComment({ runId: 'run', commentId, body: 'When?' });
  // The calls all start while this array is built and are only awaited one by one, so no entry may
  // depend on the outcome of an earlier one. The blank body passes the input schema and is refused
  // by the feedback rules. The run that is gone is refused earlier, in the lookup of the project,
  // hence the different form of its message.
  for (const [refused, code, message] of [
    [page.artifacts.commit({ artifactId }), 'CONFLICT', /^already_committed: /],
    [page.artifacts.commit({ artifactId: 'art_none' }), 'NOT_FOUND', /^not_found: /],
    [page.feedback.createComment({ ...spec, anchor, body: ' ' }), 'BAD_REQUEST', /^invalid_body: /],
    [
      page.feedback.createComment({ ...spec, atype: 'ui-prototype', anchor, body: 'x' }),
      'BAD_REQUEST',
      /^invalid_anchor: /,
    ],
    [
      page.feedback.createComment({ ...spec, runId: 'gone', anchor, body: 'x' }),
      'NOT_FOUND',
      /^\[feedback\.createComment\] run gone not found$/,
    ],
    [
      documentRouters.createCaller(createContext()).artifacts.get({ artifactId }),
      'PRECONDITION_FAILED',
      /db/,
    ],
  ] as const) {
    await expect(refused).rejects.toMatchObject({ code, message: expect.stringMatching(message) });
  }
  // Exactly one comment is left, which shows that the refused ones stored nothing.
  expect((await page.feedback.list({ runId: 'run' })).comments).toMatchObject([{ body: 'When?' }]);
});

test('the documents of a session are those of all its runs', async () => {
  insertRow(board.db, 'sessions', {
    ...{ id: 's', name: 's', initial_prompt: '', worktree_name: 's', worktree_path: '/s', project_id: 1 },
  });
  // The run without a session is the counterexample: its artifact must not turn up in the list.
  for (const [id, session_id] of [
    ['one', 's'],
    ['two', 's'],
    ['other', null],
  ]) {
    insertRun(board.db, { id: id!, session_id });
    // Each label repeats the run id, so the labels in the result tell which runs were included.
    const report = { op: 'create', actor: 'agent:x', atype: 'generic', label: id! } as const;
    await ArtifactRouter.getInstance().apply(1, { ...report, runId: id! });
  }
  const shown = await page.artifacts.listBySession({ sessionId: 's' });
  // Sorted first, so the test does not depend on the order of the list.
  expect(shown.map(({ label }) => label).sort()).toEqual(['one', 'two']);
});

test('a person corrects the parts of an idea, and lists come in the order that was asked for', async () => {
  const idea = await board.add('idea');
  await page.ideaComponents.setState({ ideaId: idea, component: 'prototype', state: 'skipped' });
  const answers = await page.ideaComponents.getMany({ ideaIds: [idea, 'unknown', idea] });
  // Three ids give three answers in the order asked: the repeated idea is answered twice, and the
  // unknown one gets a derived state instead of being dropped. Index 1 is the prototype part, the
  // one set above.
  expect(answers.map((states) => states[1])).toMatchObject([
    { state: 'skipped', source: 'manual', builtAgainstVersion: 1 },
    { state: 'incomplete', source: 'derived' },
    { state: 'skipped' },
  ]);
  const part = { component: 'epics' } as const;
  // Nothing was ever set for the epics part of this idea, so there is no entry to clear. An idea
  // that does not exist is refused with another message.
  await expect(page.ideaComponents.clearStale({ ideaId: idea, ...part })).rejects.toThrow(/^not_found: /);
  await expect(page.ideaComponents.clearStale({ ideaId: 'gone', ...part })).rejects.toThrow(
    'idea gone not found',
  );
});
