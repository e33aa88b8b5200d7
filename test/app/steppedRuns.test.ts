import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { agentAtWork } from './agentAtWork';

const stepOf = (text: string) => /\(id: `([\w-]+)`\)/.exec(text)?.[1];

test('the program leads a plan from step to step, waits at its gates and does again what is sent back', {
  timeout: 180_000,
}, async () => {
  const steps: { step: string; prompt: string }[] = [];
  const { page, rpc, projectId } = await agentAtWork((request) => {
    const prompt = JSON.stringify(request.body.messages);
    const step = stepOf(prompt);
    if (step) steps.push({ step, prompt });
    return step === 'adversarial-review' ? '## Blocking\n\nNone.\n\nREVIEW: CLEAN' : 'done';
  });
  const sessionId = await page.evaluate(async (project) => {
    const { createQuick } = window.desktopApi.sessions;
    const session = await createQuick({ projectId: project, branchName: 'plan', substrate: 'sdk' });
    return (session.success && session.data?.sessionId) || '';
  }, projectId);
  const workflows = await rpc.workflows.list.query({ projectId });
  const workflowId = workflows.find(({ name }) => name === 'planner')?.id ?? '';
  const { runId } = await rpc.runs.start.mutate({ workflowId, projectId, sessionId });

  const openGate = async () => {
    const items = await rpc.reviewItems.list.query({ projectId, status: 'pending' });
    return items.find(({ kind, blocking }) => kind === 'decision' && blocking);
  };
  const answer = async (
    gate: string,
    decision: { outcome: 'approve' | 'revise' | 'reject'; resolution?: string },
  ) => {
    await eventually(async () => (await openGate())?.source).toBe(`gate:human-step:${gate}`);
    expect((await rpc.runs.get.query({ runId })).status).toBe('awaiting_review');
    const { id: reviewItemId } = (await openGate())!;
    await rpc.reviewItems.resolve.mutate({ projectId, reviewItemId, ...decision });
  };
  await answer('approve-idea', { outcome: 'revise', resolution: 'use tabs' });
  await answer('approve-idea', { outcome: 'approve' });
  await answer('approve-design', { outcome: 'reject' });
  await eventually(async () => (await rpc.runs.get.query({ runId })).status).toBe('awaiting_review');

  const design = ['expand-spec', 'ui-prototype', 'architecture', 'adversarial-review'];
  expect(steps.map(({ step }) => step)).toEqual(['context', 'context', ...design]);
  expect(steps.map(({ prompt }) => prompt.includes('use tabs'))).toEqual([
    false,
    true,
    ...design.map(() => false),
  ]);
  expect(await openGate()).toBeUndefined();
  const { stepStates } = await rpc.runs.getPhaseState.query({ runId });
  expect(stepStates.filter(({ status }) => status === 'failed')).toEqual([]);
});
