/*
 * Follows one session on the board through a turn, its summary, an answer given in the page and a
 * dismissed question. The scripted model serves both the agent and the summarizer, told apart by a
 * field name in the prompt, and `board` reads the rows that the assertions poll.
 */
import { expect, test } from 'vitest';
import { eventually } from '../builders';
import type { ModelRequest } from '../model/scriptedModel';
import { agentAtWork } from './agentAtWork';

const reply = {
  summary: 'The tea is planted.',
  history_sentences: ['Planted tea.'],
  state: 'needs_input',
  waiting_on: 'Shall I water it?',
};

test('the board says where a quiet session stands and what it waits for, until the question is dismissed', async () => {
  const summaries: ModelRequest[] = [];
  let heard = '';
  const { page, rpc, say } = await agentAtWork(async (request) => {
    const messages = JSON.stringify(request.body.messages);
    // A request for a summary names the fields it wants back, which an agent's conversation does
    // not.
    if (messages.includes('history_sentences')) {
      summaries.push(request);
      return JSON.stringify(reply);
    }
    // The board hears of a turn a little later than the model. Until then the session rests, as it will after it.
    await eventually(board).toMatchObject([{ state: 'running' }]);
    // Set only after the board has shown the turn as running, so a test that finds its words in
    // `heard` can wait for 'idle' without meeting the rest before the turn.
    heard = messages;
    return 'Planted. Shall I water it?';
  });
  const { getSummary, listQuick, dismissAsk } = rpc.sessions;
  const board = async () => {
    const answer = await listQuick.query({});
    return (answer.success && answer.data) || [];
  };
  await say('Plant tea');
  await eventually(() => heard).toContain('Plant tea');
  await eventually(board).toMatchObject([{ state: 'idle', unviewed: true, summary: null }]);

  const [{ id: sessionId } = { id: '' }] = await board();
  await getSummary.query({ sessionId }); // whoever looks need not wait for the quiet time
  const row = { summary: 'The tea is planted.', summaryState: 'needs_input', waitingOn: 'Shall I water it?' };
  await eventually(board).toMatchObject([row]);
  // Exactly one summary was asked for, and its request offered the model no tools.
  expect(summaries.map(({ body }) => body.tools ?? [])).toEqual([[]]);
  expect(JSON.stringify(summaries)).toMatch(/Plant tea.*Planted\. Shall I water it\?/);

  const asked = page.locator('.slip', { hasText: 'Shall I water it?' });
  await asked.getByRole('button', { name: 'Answer' }).click();
  await page.keyboard.type('Tell me first what it needs');
  await page.keyboard.press('Enter');
  // Answering takes the question off the page before any new summary is made.
  await asked.waitFor({ state: 'detached' });
  await eventually(() => heard).toContain('Tell me first');
  await eventually(board).toMatchObject([{ state: 'idle', waitingOn: null }]);
  await getSummary.query({ sessionId });
  await asked.waitFor(); // the same question once more

  await dismissAsk.mutate({ sessionId });
  // Dismissing clears the state and the question, while the summary text stays.
  expect(await board()).toMatchObject([{ ...row, summaryState: null, waitingOn: null }]);
});
