import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { eventually } from '../builders';
import type { ScriptedBlock } from '../model/scriptedModel';
import { agentAtWork } from './agentAtWork';

const FILE = '.halvoran/prototype/index.html';
const KICKOFF = 'Begin the design session';
const REVISION = 'I have a comment on the prototype';

const tool = (name: string, input: object) =>
  [{ type: 'tool', name: `mcp__halvoran__halvoran_${name}`, input }] as ScriptedBlock[];

/** What the agent of a design session does next, by what stands in its conversation. */
function nextStep(messages: string, write: (label: string) => void) {
  const isRevision = messages.includes(REVISION);
  const turn = messages.slice(messages.lastIndexOf(isRevision ? REVISION : KICKOFF));
  const label = isRevision ? 'Export a month' : 'Export';
  const [, batch_id, attempt_id] = /batch_id \\"(\w+)\\" and attempt_id \\"(\w+)/.exec(turn) ?? [];
  const steps = [
    () => {
      write(label);
      return tool('report_artifact', { atype: 'interactive-prototype', label: 'Export', file: FILE });
    },
    () => tool('save_design_draft', { markdown: `A button "${label}".` }),
    () =>
      isRevision ? tool('ack_design_feedback', { batch_id, attempt_id }) : tool('get_design_context', {}),
  ];
  return steps[turn.split('"tool_result"').length - 1]?.() ?? `The button says "${label}".`;
}

test('a run hands its idea over to a design session, where a person comments, and approves after a crash', {
  timeout: 240_000,
}, async () => {
  const options = ['Approve → design mode', 'Approve', 'Revise', 'Reject'];
  const question = {
    ...{ question: 'Is this the idea?', header: 'Idea', multiSelect: false },
    options: options.map((label) => ({ label, description: label })),
  };
  let worktree = '';
  let letDesign = () => {};
  const mayDesign = new Promise<void>((resolve) => {
    letDesign = resolve;
  });
  let isHanging = false;
  const { page, rpc, projectId, restart, git } = await agentAtWork(async ({ body }) => {
    const messages = JSON.stringify(body.messages);
    if (messages.includes(KICKOFF)) {
      await mayDesign;
      if (isHanging) return { delayMs: 60_000 };
      return nextStep(messages, (label) => {
        mkdirSync(join(worktree, '.halvoran/prototype'), { recursive: true });
        writeFileSync(join(worktree, FILE), `<button data-design-id="export">${label}</button>`);
      });
    }
    if (messages.includes('Is this the idea?')) return 'It is being designed.';
    if (messages.includes('"tool_result"')) {
      return [{ type: 'tool', name: 'AskUserQuestion', input: { questions: [question] } }];
    }
    return tool('report_step', { step_id: 'approve-idea', status: 'running' });
  });
  const idea = { title: 'Export', body: '## Idea spec\n\nExport a month.' };
  const { taskId: ideaId } = await rpc.tasks.create.mutate({ projectId, entityType: 'idea', ...idea });
  const workflows = await rpc.workflows.list.query({ projectId });
  const workflowId = workflows.find(({ name }) => name === 'planner')?.id ?? '';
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
  await rpc.questions.answer.mutate({
    questionId: (await asked())?.id ?? '',
    answer: { answers: { [question.question]: 'Approve → design mode' } },
  });

  // The gate is answered before the design session has said a word.
  const listed = await rpc.sessions.listQuick.query({ projectId });
  const session = listed.success ? listed.data?.find(({ name }) => name === idea.title) : undefined;
  const { id: sessionId, worktreeName } = session!;
  const worktrees = (await git(['worktree', 'list', '--porcelain'])).split('\n');
  worktree = worktrees.find((line) => line.endsWith(`/${worktreeName}`))?.replace('worktree ', '') ?? '';
  letDesign();
  const draft = (program = rpc) => program.design.draftStatus.query({ sessionId });
  await eventually(draft).toMatchObject({ draftRevision: 1, fresh: true });
  expect(await git(['status', '--porcelain'], worktree)).toBe('');

  const prototype = (await rpc.artifacts.listBySession.query({ sessionId })).find(
    ({ atype }) => atype === 'interactive-prototype',
  )!;
  const document = { runId: prototype.runId, atype: 'interactive-prototype', sourceRef: ideaId } as const;
  const button = { tag: 'button', designId: 'export', label: 'Export' };
  const anchor = { kind: 'element', designId: 'export', ancestorStack: [button], pickedIndex: 0 } as const;
  const { commentId } = await rpc.feedback.createComment.mutate({
    ...{ ...document, body: 'Say what is exported' },
    anchor: { ...anchor, ancestorStack: [button] },
  });
  isHanging = true;
  await rpc.feedback.sendDesign.mutate({ ...document, commentIds: [commentId] });
  const batch = async (program = rpc) =>
    (await program.feedback.list.query({ runId: document.runId })).batches[0];
  await eventually(batch).toMatchObject({ status: 'dispatched', attemptCount: 1 });

  isHanging = false;
  const next = await restart('kill');
  await eventually(() => batch(next)).toMatchObject({ status: 'applied', attemptCount: 2 });
  const { draftRevision = 0, ideaVersion = 0, markdown, fresh } = (await draft(next)) ?? {};
  expect([markdown, fresh]).toEqual(['A button "Export a month".', true]);

  const approval = { sessionId, draftRevision, expectedIdeaVersion: ideaVersion };
  expect(await next.design.approve.mutate({ ...approval, expectedIdeaVersion: 9 })).toMatchObject({
    error: 'stale-idea-version',
  });
  expect(await next.design.approve.mutate(approval)).toEqual({ ok: true, ideaId });
  expect((await next.tasks.get.query({ taskId: ideaId }))?.body).toBe(
    `${idea.body}\n\n## Design spec\n\nA button "Export a month".\n`,
  );
  expect((await next.design.approvedDesign.query({ entityId: ideaId }))?.html).toContain('Export a month');
  const parts = await next.ideaComponents.get.query({ ideaId });
  expect(parts.find(({ component }) => component === 'prototype')).toMatchObject({ state: 'complete' });
});
