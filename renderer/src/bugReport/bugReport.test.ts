import { expect, test } from 'vitest';
import { startApp } from '../../../test/app';
import { eventually } from '../../../test/builders';

test('a report that has no address can be taken elsewhere, and keeps its words for later', async () => {
  const { page } = await startApp();
  const firstSteps = page.getByRole('dialog', { name: 'First steps' });
  await firstSteps.waitFor();
  await page.keyboard.press('Escape');
  await firstSteps.waitFor({ state: 'detached' });
  const openReport = async () => {
    await page.keyboard.press('Control+k');
    await page.keyboard.type('Report a problem');
    await page.keyboard.press('Enter');
  };
  await openReport();
  const words = page.getByRole('textbox', { name: 'What happened' });
  await page.getByText('This build has no address to send reports to.').waitFor();
  await words.fill('The tea is cold');
  await page.getByRole('button', { name: 'Copy the report' }).click();
  await page.getByText('The report is copied.').first().waitFor();
  await words.fill('');
  await words.press('Control+v');
  expect(await words.inputValue()).toMatch(/^## What happened\n\nThe tea is cold\n\n## Where\n\nHalvoran: /);
  await words.fill('The tea is cold');
  await page.getByRole('button', { name: 'Keep for later' }).click();
  await openReport();
  await eventually(() => words.inputValue()).toBe('The tea is cold');
});
