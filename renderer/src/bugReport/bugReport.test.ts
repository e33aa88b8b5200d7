import { test } from 'vitest';
import { startApp } from '../../../test/app';
import { eventually } from '../../../test/builders';

test('a report that nobody takes says why, and keeps its words for later', async () => {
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
  await words.fill('The tea is cold');
  await page.getByRole('button', { name: 'Send', exact: true }).click();
  await page.getByText('This build has no address to send reports to.').waitFor();
  await page.getByRole('button', { name: 'Keep for later' }).click();
  await openReport();
  await eventually(() => words.inputValue()).toBe('The tea is cold');
});
