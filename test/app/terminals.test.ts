/*
 * Checks sessions and shells that live in terminals: the first test follows a session's status
 * through a tool call that a person must allow, the second takes text selected in a shell into the
 * message to the agent. Both run the whole app with a scripted model.
 */
import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { agentAtWork } from './agentAtWork';
import { command } from './command';

test('a session in a terminal opens idle, asks in the inbox, and rests after its turn', async () => {
  // The first request gets a Bash call. Once the conversation holds a tool result, the reply is
  // plain text and the turn ends.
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
  // Input is sent only when the session has settled, before any turn.
  await eventually(status).toBe('stopped');

  await page.evaluate((id) => window.desktopApi.sessions.sendInput(id, 'Plant tea'), sessionId);
  const { listPending, respond } = rpc.approvals;
  await eventually(() => listPending.query()).toMatchObject([{ toolName: 'Bash' }]);
  // A session that waits for an approval still counts as running.
  expect(await status()).toBe('running');
  const [{ id: approvalId } = { id: '' }] = await listPending.query();
  await respond.mutate({ approvalId, decision: { behavior: 'allow' } });
  await eventually(status).toBe('completed_unviewed');
});

test('what a person marks in a terminal stays marked, and can go to the agent', async () => {
  const { page } = await agentAtWork(() => 'It grows.');
  await page.reload(); // which learns of the session
  await page.getByRole('navigation', { name: 'Sessions' }).getByText('grow-tea').click();
  await page.getByPlaceholder(/^Message/).waitFor();
  await command(page, 'New terminal');
  await page.getByRole('textbox', { name: /^Terminal/ }).waitFor();
  // Clearing first puts the output into the top row, where the next two steps look for it. The
  // line break at the end presses Enter.
  await page.keyboard.type('clear; echo oolong-tea\n');
  await page.locator('.xterm-rows > :first-child', { hasText: 'oolong-tea' }).waitFor();
  // The point lies within the top row, and a double click there selects the word under it.
  await page.locator('.xterm-screen').dblclick({ position: { x: 20, y: 8 } });
  await page.getByText('1 line selected').waitFor();
  await page.keyboard.press('Control+Shift+a');
  await eventually(() => page.getByPlaceholder(/^Message/).inputValue()).toContain('oolong-tea');
});
