/*
 * Drives the started app through the life of a project's agents: changing a shipped one, copying
 * it, deleting the copy and getting it back, and resetting the shipped one. Clicks and keys go
 * through the page, while the stored result is read over rpc. The steps build on each other, so
 * their order matters.
 */
import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from '../../../test/app';
import { axeFaults } from '../../../test/app/axeFaults';
import { eventually, gitProject, migratedDatabaseService } from '../../../test/builders';

test('a project has its agents as it wants them, and gets back those that came with the program', async () => {
  const records = migratedDatabaseService();
  const { id: projectId } = records.createProject('Garden', (await gitProject()).path);
  // The app starts on the folder of this database, so it finds the project that was just created.
  const dataDirectory = dirname(records.getDb().name);
  // Closed before the app opens the same database.
  records.close();
  const { page, rpc } = await startApp({ dataDirectory });
  const { agents } = rpc.halvoran;
  const agentOf = (agentKey: string) => agents.get.query({ projectId, agentKey });
  const { keyboard } = page;

  await page.getByRole('button', { name: 'Garden' }).waitFor();
  await keyboard.press('Control+k');
  await keyboard.type('how agents work');
  await page.getByRole('option', { name: 'Change how agents work' }).click();
  await page.getByRole('button', { name: 'Code review' }).click();
  await page.getByText('You review one task.').waitFor();
  expect(await axeFaults(page)).toEqual([]);

  // Enter is the shortcut of the Edit action, so this opens the fields.
  await keyboard.press('Enter');
  const instructions = page.getByRole('textbox', { name: 'Instructions' });
  // `fill` replaces the whole text, so the old instructions are put back below the new line. That
  // makes exactly one line added.
  await instructions.fill(`Look at money twice.\n${await instructions.inputValue()}`);
  // The tool does not show in the count that follows, which speaks of instructions only.
  await page.getByRole('checkbox', { name: 'Run commands' }).uncheck();
  await page.getByText('1 line added').waitFor();
  await keyboard.press('Control+s');
  // Asked repeatedly, since the key press does not wait for the save. The order of the tools
  // counts in this comparison.
  await eventually(() => agentOf('code-review')).toMatchObject({
    isOverridden: true,
    tools: ['Read', 'Grep', 'Glob'],
    systemPrompt: expect.stringMatching(/^Look at money twice\./),
  });

  await page.getByRole('button', { name: 'Duplicate' }).click();
  await keyboard.type('Money check');
  await keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Money check' }).waitFor();
  // One look is enough here: the heading appears only once the copy exists. The copy carries the
  // tools as they were just saved.
  expect(await agentOf('money-check')).toMatchObject({ isCustom: true, tools: ['Read', 'Grep', 'Glob'] });
  await page.getByRole('button', { name: 'Delete' }).click();
  // Undo creates the deleted agent again, and its row has to return to the list.
  await page.getByRole('button', { name: 'Undo' }).click();
  await page.getByRole('button', { name: 'Money check' }).waitFor();

  // Matched by its beginning, because the row of a changed agent also contains "yours".
  await page.getByRole('button', { name: /^Code review/ }).click();
  await page.getByRole('button', { name: 'Reset to built-in' }).click();
  await eventually(() => agentOf('code-review')).toMatchObject({ isOverridden: false });
});
