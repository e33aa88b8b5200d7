/*
 * Drives the running app through the report dialog, once without an address for reports and once
 * with one. Both tests first close the dialog of first steps, open the report by its command and
 * then act by visible roles and names, so a changed label in the dialog breaks them. Together they
 * hold down when written words survive: after closing, and when they were changed during sending.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApp } from '../../../test/app';
import { command } from '../../../test/app/command';
import { builtProgramWith } from '../../../test/build';
import { eventually } from '../../../test/builders';

/**
 * Waits for the dialog before pressing Escape, as a key pressed too early would close nothing.
 * Waiting until it is detached keeps it from covering what the test does next.
 */
async function leaveFirstSteps(page: Page): Promise<void> {
  const firstSteps = page.getByRole('dialog', { name: 'First steps' });
  await firstSteps.waitFor();
  await page.keyboard.press('Escape');
  await firstSteps.waitFor({ state: 'detached' });
}

const openReport = (page: Page) => command(page, 'Report a problem');

test('a report that has no address can be taken elsewhere, and keeps its words for later', async () => {
  const { page } = await startApp();
  await leaveFirstSteps(page);
  await openReport(page);
  const words = page.getByRole('textbox', { name: 'What happened' });
  await page.getByText('This build has no address to send reports to.').waitFor();
  await words.fill('The tea is cold');
  await page.getByRole('button', { name: 'Copy the report' }).click();
  await page.getByText('The report is copied.').first().waitFor();
  // Pasting into the emptied field reads the clipboard back through the page itself. The two
  // fields left blank must not show up as headings, so "Where" has to follow directly on the
  // words.
  await words.fill('');
  await words.press('Control+v');
  expect(await words.inputValue()).toMatch(/^## What happened\n\nThe tea is cold\n\n## Where\n\nHalvoran: /);
  await words.fill('The tea is cold');
  await page.getByRole('button', { name: 'Keep for later' }).click();
  await openReport(page);
  await eventually(() => words.inputValue()).toBe('The tea is cold');
});

test('what is written while a report is on its way stays', async () => {
  const program = await builtProgramWith({ sentryDsn: 'http://key@127.0.0.1:9/1' }, 'with-address');
  const app = await startApp({ program });
  const { page } = app;
  await leaveFirstSteps(page);
  await openReport(page);
  const words = page.getByRole('textbox', { name: 'What happened' });
  await words.fill('The tea is cold');
  await page.getByRole('textbox', { name: 'What you expected' }).fill('Hot tea');
  // Holds the app between the click and its answer, which gives the test time to change one field
  // while the button still says "Sending".
  app.pause();
  await page.getByRole('button', { name: 'Send' }).click();
  await page.getByRole('button', { name: 'Sending' }).waitFor();
  await words.fill('The tea is cold, and so is the milk');
  app.goOn();
  await page.getByText('Your report is kept').first().waitFor();
  await openReport(page);
  // The first field was changed after the click and keeps its newer text. The second was left as
  // it was sent, so its draft is gone.
  await eventually(() => words.inputValue()).toBe('The tea is cold, and so is the milk');
  expect(await page.getByRole('textbox', { name: 'What you expected' }).inputValue()).toBe('');
});
