/*
 * Runs a project's script in the real app and reads its log from the page. The script prints one
 * harmless line and one with the word "error", so the filter has one to drop and one to keep.
 */
import { expect, test } from 'vitest';
import { agentAtWork } from '../../../test/app/agentAtWork';
import { eventually } from '../../../test/builders';

test("the output of a project's script is shown, and its problems alone", async () => {
  const { page, projectId } = await agentAtWork(() => 'Yes.');
  await page.evaluate((id) => {
    const run_script = "echo 'water boils'; echo 'error: no tea'";
    return window.desktopApi.projects.update(id, { run_script });
  }, projectId);
  await page.reload();
  await page.getByRole('button', { name: 'grow-tea' }).click();
  await page.getByRole('button', { name: 'Add a tab' }).click();
  await page.getByRole('menuitem', { name: /^Run / }).click();

  // Reads the text of each line without its time, which stands in an element of its own.
  const lines = () => page.locator('.log-line span').allInnerTexts();
  await eventually(lines).toEqual(expect.arrayContaining(['water boils', 'error: no tea']));
  await page.getByRole('radio', { name: /^Problems/ }).click();
  // Compares the whole list, so a harmless line left behind would fail it.
  await eventually(lines).toEqual(['error: no tea']);
});
