/*
 * Drives one idea through the page: pictures are put on it and taken off, then an interview writes
 * its spec. The scripted model plays the agent and keeps what it was sent, so the test can check
 * the prompt as well as the screen. The RPC tree creates the idea and confirms what was stored.
 */
import { expect, test } from 'vitest';
import { answersToolCall } from '../model/scriptedModel';
import { agentAtWork } from './agentAtWork';
import { axeFaults } from './axeFaults';

test('an idea with a sketch is talked through in a session of its own, until it has a spec', async () => {
  const heard: string[] = [];
  const use = (name: string, input: object) => [
    { type: 'tool' as const, name: `mcp__halvoran__halvoran_${name}`, input: { ...input } },
  ];
  const { page, rpc, projectId } = await agentAtWork((request) => {
    const said = JSON.stringify(request.body.messages);
    // Requests from outside the interview are answered here and stay out of heard. That keeps
    // heard[0] the first request of the interview and heard[1] the one that carries the answer of
    // get_task.
    if (!said.includes('Begin clarifying idea')) return 'Yes';
    heard.push(JSON.stringify(request.body));
    if (!answersToolCall(request)) return use('get_task', { task_id: 'IDEA-001' });
    // The spec is part of the messages once update_task was called with it. So the order is
    // get_task, update_task, closing words; without this check each tool answer would lead to
    // another update.
    if (said.includes('## Idea spec')) return 'It is settled.';
    return use('update_task', { task_id: 'IDEA-001', body: '## Idea spec\n\nA CSV file for each month.' });
  });
  const idea = { projectId, entityType: 'idea', title: 'Export a month' } as const;
  const { taskId } = await rpc.tasks.create.mutate(idea);

  await page.getByRole('button', { name: 'Backlog' }).click();
  await page.getByRole('button', { name: /^IDEA-001/ }).click();
  const sketch = { name: 'menu.png', mimeType: 'image/png', buffer: Buffer.from('a sketch') };
  await page.keyboard.press('Control+n');
  // The paste goes to the dialog for a new task, which Escape then closes; fault.png must not turn
  // up among the idea's attachments.
  await page.getByRole('textbox', { name: 'What should be done?' }).evaluate((field) => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(['a fault'], 'fault.png', { type: 'image/png' }));
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });
  await page.getByText('pasted picture').waitFor();
  await page.keyboard.press('Escape');
  const files = page.locator('.entity input[type=file]');
  // Two uploads overlap, and neither may push the other out: the steps below need both.
  await Promise.all([files.setInputFiles(sketch), files.setInputFiles({ ...sketch, name: 'old.png' })]);
  await page.getByRole('button', { name: 'Take off menu.png' }).click();
  await page.getByRole('button', { name: 'Undo' }).click();
  await page.getByRole('button', { name: 'Take off old.png' }).click();
  await page.getByText('old.png is taken off.').first().waitFor();
  await page.getByRole('button', { name: 'Take off menu.png' }).waitFor();
  expect(await rpc.tasks.listAttachments.query({ ideaId: taskId })).toMatchObject([{ name: 'menu.png' }]);
  expect(await axeFaults(page)).toEqual([]);

  await page.keyboard.press('o');
  // A double click must start one session only, which the count at the end shows.
  await page.getByRole('button', { name: 'Interview me about it' }).dblclick();
  await page.getByText('It is settled.').waitFor();
  expect(heard[0]).toContain('# Clarify an idea');
  expect(heard[1]).toMatch(/menu\.png.*artifacts.*\.png/);
  expect(await rpc.tasks.get.query({ taskId })).toMatchObject({
    body: expect.stringContaining('A CSV file'),
  });

  await page.getByRole('button', { name: 'Backlog' }).click();
  await page.getByRole('img', { name: /^Idea spec complete, Prototype not begun/ }).waitFor();
  await page.getByRole('button', { name: 'Open IDEA-001' }).click();
  await page.getByText('It is settled.').waitFor();
  expect(await rpc.sessions.getAll.query()).toMatchObject({ data: { length: 2 } }); // the other was there before
});
