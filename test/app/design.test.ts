/*
 * Takes an idea through a design session up to its approval, once over rpc and once through the
 * window. In both tests a scripted model plays the agents: designStep answers for the design
 * session, and the callback given to agentAtWork answers for the rest. The flags and the promise
 * declared before that callback are shared with it, so a test changes what the model does next by
 * setting them. Each test also crashes the program, and from then on must use the rpc of the new
 * one.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { agentAtWork } from './agentAtWork';
import { axeFaults } from './axeFaults';
import { designStep, halvoranTool } from './designer';

test('a run hands its idea over to a design session, where a person comments, and approves after a crash', {
  timeout: 240_000,
}, async () => {
  const options = ['Approve → design mode', 'Approve', 'Revise', 'Reject'];
  const question = {
    ...{ question: 'Is this the idea?', header: 'Idea', multiSelect: false },
    options: options.map((label) => ({ label, description: label })),
  };
  // The promise runs its function at once, so this placeholder is replaced before anything can
  // call it. Until letDesign is called, each reply to the design session waits.
  let letDesign = () => {};
  const mayDesign = new Promise<void>((resolve) => {
    letDesign = resolve;
  });
  // Read after the wait, at the moment of each reply. While it is true the model holds its reply
  // back for a minute, which leaves an attempt unfinished for the crash.
  let isHanging = false;
  const { page, rpc, projectId, crash, git } = await agentAtWork(async (request) => {
    const messages = JSON.stringify(request.body.messages);
    const design = designStep(request);
    // The design session is recognised first, as its conversation might also meet one of the
    // conditions below.
    if (design) {
      await mayDesign;
      return isHanging ? { delayMs: 60_000 } : design;
    }
    // This has to come before the check for tool results. The planner first reports a step, then
    // has one tool result and asks the question, and from then on its messages contain both the
    // question and a tool result. With the order reversed it would ask for ever.
    if (messages.includes('Is this the idea?')) return 'It is being designed.';
    if (messages.includes('"tool_result"')) {
      return [{ type: 'tool', name: 'AskUserQuestion', input: { questions: [question] } }];
    }
    return halvoranTool('report_step', { step_id: 'approve-idea', status: 'running' });
  });
  const idea = { title: 'Export', body: '## Idea spec\n\nExport a month.' };
  const { taskId: ideaId } = await rpc.tasks.create.mutate({ projectId, entityType: 'idea', ...idea });
  const workflows = await rpc.workflows.list.query({ projectId });
  const workflowId = workflows.find(({ name }) => name === 'planner')?.id ?? '';
  // The function runs in the page and cannot see the variables of the test, so the project is
  // passed in as an argument.
  const planning = await page.evaluate(async (project) => {
    const request = { projectId: project, branchName: 'plan', substrate: 'sdk' } as const;
    const session = await window.desktopApi.sessions.createQuick(request);
    return (session.success && session.data?.sessionId) || '';
  }, projectId);
  await rpc.runs.start.mutate({
    ...{ workflowId, projectId, sessionId: planning, ideaIds: [ideaId] },
    executionModel: 'orchestrated',
  });

  const asked = async () => (await rpc.questions.listPending.query())[0];
  await eventually(async () => JSON.stringify(await asked())).toContain('design mode');
  // Answers are keyed by the full text of the question, and the value is the label of the chosen
  // option.
  await rpc.questions.answer.mutate({
    questionId: (await asked())?.id ?? '',
    answer: { answers: { [question.question]: 'Approve → design mode' } },
  });

  // The gate is answered before the design session has said a word.
  const listed = await rpc.sessions.listQuick.query({ projectId });
  // The design session is found by its name, which is the title of the idea.
  const session = listed.success ? listed.data?.find(({ name }) => name === idea.title) : undefined;
  const { id: sessionId, worktreeName } = session!;
  letDesign();
  // Takes the program as a parameter, so that the same query can be put to the one that is started
  // after the crash.
  const draft = (program = rpc) => program.design.draftStatus.query({ sessionId });
  await eventually(draft).toMatchObject({ draftRevision: 1, fresh: true });
  const worktrees = (await git(['worktree', 'list', '--porcelain'])).split('\n');
  // Git prints a line such as "worktree /tmp/a/name" for each worktree. The one that ends with the
  // name of the session is picked and its prefix cut off, which leaves the path.
  const worktree = worktrees.find((line) => line.endsWith(`/${worktreeName}`))?.replace('worktree ', '');
  // By now the agent has written its page into this worktree, yet git must not see a change there.
  expect(await git(['status', '--porcelain'], worktree)).toBe('');

  const prototype = (await rpc.artifacts.listBySession.query({ sessionId })).find(
    ({ atype }) => atype === 'interactive-prototype',
  )!;
  const document = { runId: prototype.runId, atype: 'interactive-prototype', sourceRef: ideaId } as const;
  const button = { tag: 'button', designId: 'export', label: 'Export' };
  // pickedIndex is a position in ancestorStack, so 0 means the button itself.
  const anchor = { kind: 'element', designId: 'export', ancestorStack: [button], pickedIndex: 0 } as const;
  // The const assertion makes ancestorStack a readonly tuple. Spreading the anchor and setting the
  // stack again gives the call an ordinary array.
  const { commentId } = await rpc.feedback.createComment.mutate({
    ...{ ...document, body: 'Say what is exported' },
    anchor: { ...anchor, ancestorStack: [button] },
  });
  // Set before the comment is sent, so that the first attempt is certain to hang.
  isHanging = true;
  await rpc.feedback.sendDesign.mutate({ ...document, commentIds: [commentId] });
  const batch = async (program = rpc) =>
    (await program.feedback.list.query({ runId: document.runId })).batches[0];
  // Waits until the attempt is under way. A crash before that would not show that a dispatched
  // batch is taken up again.
  await eventually(batch).toMatchObject({ status: 'dispatched', attemptCount: 1 });

  // Cleared before the restart, so that the second attempt gets its reply and the count goes from
  // 1 to 2.
  isHanging = false;
  const next = (await crash()).rpc.halvoran;
  await eventually(() => batch(next)).toMatchObject({ status: 'applied', attemptCount: 2 });
  const { draftRevision = 0, ideaVersion = 0, markdown, fresh } = (await draft(next)) ?? {};
  expect([markdown, fresh]).toEqual(['A button "Export a month".', true]);

  // Kept in the project, it is still the same page.
  await next.artifacts.commit.mutate({ artifactId: prototype.id });
  expect(await draft(next)).toMatchObject({ fresh: true });
  const approval = { sessionId, draftRevision, expectedIdeaVersion: ideaVersion };
  // A version that is not the current one is refused with a code instead of an exception. The same
  // approval with the right version then succeeds, so a refusal uses nothing up.
  expect(await next.design.approve.mutate({ ...approval, expectedIdeaVersion: 9 })).toMatchObject({
    code: 'stale-idea-version',
  });
  expect(await next.design.approve.mutate(approval)).toEqual({ ok: true, ideaId });
  // Approval appends to the body of the idea and leaves the text that was there as it is.
  expect((await next.tasks.get.query({ taskId: ideaId }))?.body).toBe(
    `${idea.body}\n\n## Design spec\n\nA button "Export a month".\n`,
  );
  expect((await next.design.approvedDesign.query({ entityId: ideaId }))?.html).toContain('Export a month');
  const parts = await next.ideaComponents.get.query({ ideaId });
  expect(parts.find(({ component }) => component === 'prototype')).toMatchObject({ state: 'complete' });
});

test('a person tries a prototype, says on an element what should change, and approves the next one', {
  timeout: 180_000,
}, async () => {
  // The first acknowledgement is swapped for plain words, so the page is changed while the batch
  // stays unacknowledged. Later ones pass through, which is what the button "Let it go on" relies
  // on.
  let isForgetful = true;
  const { page, rpc, projectId, crash } = await agentAtWork((request) => {
    const step = designStep(request) ?? 'done';
    if (!isForgetful || !JSON.stringify(step).includes('ack_design_feedback')) return step;
    isForgetful = false;
    return 'The page is changed.';
  });
  const idea = { projectId, entityType: 'idea', title: 'Export', body: 'Export a month.' } as const;
  const { taskId: ideaId } = await rpc.tasks.create.mutate(idea);
  await page.getByRole('button', { name: 'Backlog' }).click();
  await page.getByText('Export', { exact: true }).click();
  // A double click must not start two sessions. The list of names below has a single "Export"
  // beside the session that was there before.
  await page.getByRole('button', { name: 'Design it' }).dblclick();

  const sheet = page.getByRole('tabpanel', { name: 'Prototype' });
  const live = sheet.frameLocator('iframe[title="Prototype"]');
  // The button renames itself to "Saved" when pressed, so finding it under that name proves that
  // the scripts of the page run.
  await live.getByRole('button', { name: 'Export' }).click();
  await live.getByRole('button', { name: 'Saved' }).waitFor();
  await sheet.getByText('Is this the design?').waitFor();
  const sessions = await rpc.sessions.listQuick.query({ projectId });
  expect(sessions.success && sessions.data?.map(({ name }) => name)).toEqual(['grow-tea', 'Export']);

  // What is typed in the page answers nothing, whatever its scripts do with the keyboard.
  await live.locator('body').evaluate(() => {
    document.body.dataset.typed = '';
    addEventListener('keydown', ({ key }) => {
      document.body.dataset.typed += key;
      // The page tries to give the focus away after each key. If that worked, the next 1 would not
      // reach the page and the typed text would stop growing.
      parent.focus();
    });
  });
  await live.getByRole('heading').click();
  for (const typed of ['1', '11', '111']) {
    await page.keyboard.press('1');
    await eventually(() => live.locator('body').getAttribute('data-typed')).toBe(typed);
  }

  await sheet.getByText('Comment', { exact: false }).first().click();
  const still = sheet.frameLocator('iframe[title="Prototype, to comment on"]');
  // The frame for comments still says "Saved", so a person comments on the state they brought
  // about in the live page.
  await still.getByRole('button', { name: 'Saved' }).click();
  await sheet.getByRole('textbox').fill('Say what is exported');
  await still.getByRole('heading').click(); // whoever goes on to the next element leaves a comment behind
  // The field on the heading is closed while empty and leaves no comment. Only the first one and
  // "Larger" remain, hence the 2 on the button for sending.
  await sheet.getByRole('textbox', { name: 'March' }).press('Escape');
  await sheet.getByText('Not sent yet').waitFor();
  // The same without a mouse.
  await still.locator('body').press('j');
  await still.locator('body').press('Enter');
  await sheet.getByRole('textbox').fill('Larger');
  await page.keyboard.press('Enter');
  expect(await axeFaults(page)).toEqual([]);
  await sheet.getByRole('button', { name: 'Send 2 comments' }).click();
  await still.getByRole('button', { name: 'Export a month' }).waitFor();
  await sheet.getByRole('button', { name: 'Let it go on' }).click();
  await sheet.getByText('Changed').first().waitFor();

  await sheet.getByRole('button', { name: 'Approve it' }).click();
  // The click does not tell when the approval is done, so the body of the idea is polled.
  await eventually(async () => (await rpc.tasks.get.query({ taskId: ideaId }))?.body).toContain(
    '## Design spec',
  );

  // Whoever designs the idea once more goes on from there, also when the program ends before a word was said.
  const { worktreePath, sessionId } = await page.evaluate(
    async ([project, designIdeaId]) => {
      const answer = await window.desktopApi.sessions.createQuick({ projectId: project, designIdeaId });
      return (answer.success && answer.data) || { worktreePath: '', sessionId: '' };
    },
    [projectId, ideaId] as const,
  );
  // In a new conversation the scripted agent writes a button that says only "Export". The longer
  // label must therefore come from the design that was approved.
  expect(readFileSync(join(worktreePath, '.halvoran/prototype/index.html'), 'utf8')).toContain(
    'Export a month',
  );
  const next = (await crash()).rpc.halvoran;
  await eventually(() => next.design.draftStatus.query({ sessionId })).toMatchObject({ fresh: true });
});
