/*
 * Checks a workflow that the agent starts by itself, from the card that counts its agents to the
 * notice it leaves for the person. The scripted model starts the workflow and also answers for the
 * agents within it. Afterwards the test commits and lands a file over RPC, which must clear the
 * notice.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { agentAtWork } from './agentAtWork';
import { axeFaults } from './axeFaults';

/**
 * The second agent waits for the first, so there is a time when exactly one of two is done.
 */
const script = `export const meta = { name: 'look-around', description: 'Looks twice', phases: [{ title: 'Look' }] }
await agent('Look at the beds')
await agent('Look at the tea')
`;

test('a workflow that Claude runs by itself shows its agents, and its notice goes with the landing', async () => {
  const { page, rpc, say, projectId } = await agentAtWork(({ body }) => {
    const said = JSON.stringify(body.messages);
    // Requests of the workflow's own agents. The delay of 1.5 seconds each keeps "1 of 2 agents
    // done" on the page long enough to be seen.
    if (said.includes('[Workflow harness'))
      return { blocks: [{ type: 'text', text: 'Green.' }], delayMs: 1500 };
    // The workflow is called once: as soon as a tool result is among the messages, the answer is
    // plain text. Otherwise the model would go on starting workflows.
    const isNew = said.includes('Look around') && !said.includes('tool_result');
    return isNew ? [{ type: 'tool', name: 'Workflow', input: { script } }] : 'All is well.';
  });
  await page.getByText('grow-tea').first().click();
  await say('Look around');
  await page
    .getByRole('button', { name: /Allow$/ })
    .first()
    .click();
  const card = page.getByRole('article', { name: 'Look around' });
  await card.getByText('Look at the tea').waitFor();
  await card.getByText('1 of 2 agents done').waitFor();
  expect(await axeFaults(page)).toEqual([]);
  await card.getByText('2 agents,').waitFor();

  const pending = () => rpc.reviewItems.list.query({ projectId, status: 'pending' });
  await eventually(pending).toMatchObject([{ title: 'Dynamic workflow finished: look-around' }]);
  const [session] = await rpc.sessions.getAll.query().then((answer) => (answer.success && answer.data) || []);
  const { id: sessionId = '', worktreePath = '' } = session ?? {};
  // Landing needs something to land, so a file is written in the session's worktree and committed
  // first.
  writeFileSync(join(worktreePath, 'tea.md'), 'green');
  await rpc.sessionGit.commit.mutate({ sessionId, commitMessage: 'Grow tea' });
  await rpc.sessionGit.squashAndRebaseToMain.mutate({ sessionId, commitMessage: 'Grow tea' });
  await eventually(pending).toEqual([]);

  // Landing clears the notice but leaves the card, which goes when the person puts it away.
  await card.getByRole('button', { name: 'Put away' }).click();
  await card.waitFor({ state: 'detached' });
});
