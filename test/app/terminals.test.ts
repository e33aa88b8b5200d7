import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { agentAtWork } from './agentAtWork';

test('a session in a terminal opens idle, asks in the inbox, and rests after its turn', async () => {
  const { page, rpc, projectId } = await agentAtWork(({ body }) =>
    JSON.stringify(body.messages).includes('tool_result')
      ? 'It grows.'
      : [{ type: 'tool', name: 'Bash', input: { command: 'touch tea.txt', description: 'Plant' } }],
  );
  const sessionId = await page.evaluate(async (project) => {
    const request = { projectId: project, branchName: 'in-a-terminal', substrate: 'interactive' } as const;
    const session = await window.desktopApi.sessions.createQuick(request);
    return (session.success && session.data?.sessionId) || '';
  }, projectId);
  const status = async () => {
    const session = await rpc.sessions.get.query({ sessionId });
    return session.success && session.data?.status;
  };
  await eventually(status).toBe('completed_unviewed');

  await page.evaluate((id) => window.desktopApi.sessions.sendInput(id, 'Plant tea'), sessionId);
  const { listPending, respond } = rpc.approvals;
  await eventually(() => listPending.query()).toMatchObject([{ toolName: 'Bash' }]);
  expect(await status()).toBe('running');
  const [{ id: approvalId } = { id: '' }] = await listPending.query();
  await respond.mutate({ approvalId, decision: { behavior: 'allow' } });
  await eventually(status).toBe('completed_unviewed');
});
