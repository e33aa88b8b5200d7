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
    if (!said.includes('Begin clarifying idea')) return 'Yes';
    heard.push(JSON.stringify(request.body));
    if (!answersToolCall(request)) return use('get_task', { task_id: 'IDEA-001' });
    if (said.includes('## Idea spec')) return 'It is settled.';
    return use('update_task', { task_id: 'IDEA-001', body: '## Idea spec\n\nA CSV file for each month.' });
  });
  const idea = { projectId, entityType: 'idea', title: 'Export a month' } as const;
  const { taskId } = await rpc.tasks.create.mutate(idea);

  await page.getByRole('button', { name: 'Backlog' }).click();
  await page.getByRole('button', { name: /^IDEA-001/ }).click();
  const sketch = { name: 'menu.png', mimeType: 'image/png', buffer: Buffer.from('a sketch') };
  await page.locator('.entity input[type=file]').setInputFiles(sketch);
  await page.getByRole('button', { name: 'Take off menu.png' }).waitFor();
  expect(await axeFaults(page)).toEqual([]);

  await page.keyboard.press('o');
  await page.getByRole('button', { name: 'Interview me about it' }).click();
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
