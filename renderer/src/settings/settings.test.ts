/*
 * Drives the running app through its settings as a person would, with keys, fields and buttons.
 * The first test also reads `config.json` to tell what was saved from what is merely shown, and
 * starts the app a second time on the same data directory. The others look at the palette's order
 * and focus, and at accessibility faults on each settings page.
 */
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type RunningApp, startApp } from '../../../test/app';
import { axeFaults } from '../../../test/app/axeFaults';
import { eventually, gitProject } from '../../../test/builders';

async function openSettings({ page }: RunningApp): Promise<Page> {
  // The start button shows that the app has drawn itself; the shortcut is pressed after that.
  await page.getByRole('button', { name: 'Start something new' }).first().waitFor();
  await page.keyboard.press('Control+,');
  await page.getByRole('heading', { name: 'Settings' }).waitFor();
  return page;
}

test('what a person sets counts at once and after a restart, and what is wrong is refused below its field', async () => {
  const app = await startApp();
  const { dataDirectory } = app;
  const { path } = await gitProject();
  await app.page.evaluate(
    (folder) => window.desktopApi.projects.create({ name: 'Garden', path: folder }),
    path,
  );
  // The project was created through the bridge and not by a click, so the page is loaded afresh
  // before the test goes on.
  await app.page.reload();
  const page = await openSettings(app);
  // Reads the file anew at each call, so `eventually` can wait for a save that is still on its
  // way.
  const stored = () => JSON.parse(readFileSync(join(dataDirectory, 'config.json'), 'utf8'));

  await page.keyboard.press('Control+f');
  await page.keyboard.type('sprint');
  const cap = page.getByRole('textbox', { name: 'With agents in chats' });
  await cap.fill('99');
  await page.getByText('Enter a whole number from 1 to 50.').waitFor();
  // 99 is above the limit of 50, so the field objects and the block does not even come into being.
  expect(stored().sprintMaxTasks).toBeUndefined();
  await cap.fill('12');
  // Only the changed cap is written. The other one stays out of the file and keeps following its
  // usual value.
  await eventually(() => stored().sprintMaxTasks).toEqual({ sdk: 12 });

  // 51 is still in the field when the page is left, which must tell the person that the earlier 12
  // stands.
  await cap.fill('51');
  await page.getByRole('button', { name: 'Shortcuts' }).click();
  await page.getByText('“With agents in chats” stays as it was.').first().waitFor();
  const keys = page.getByRole('button', { name: /^Start something new: / });
  await keys.click();
  await page.keyboard.press('b');
  await page.getByText('or you could no longer type with this key').waitFor();
  // The button still listens after the refused `b`, so no second click is needed.
  await page.keyboard.press('Control+l');
  await page.getByText('"Backlog" has the same keys. Only one of them works.').waitFor();
  // A conflict is a notice and no refusal: the keys that Backlog has too are saved all the same.
  await eventually(() => stored().keyboardShortcuts).toEqual({ newSession: 'mod+l' });

  await page.getByRole('button', { name: 'General' }).click();
  await page.getByRole('button', { name: 'Dark' }).click();
  await eventually(() => stored().theme).toBe('dark');
  await app.quit();
  // With this storage gone, the dark theme after the restart has to come from the data directory's
  // other files.
  rmSync(join(dataDirectory, 'browser/Default/Local Storage'), { recursive: true }); // as if cut off before it wrote

  const next = await openSettings(await startApp({ dataDirectory }));
  await eventually(() => next.evaluate(() => document.documentElement.className)).toBe('dark');
  await next.getByRole('button', { name: 'Workflows' }).click();
  await eventually(() => next.getByRole('textbox', { name: 'With agents in chats' }).inputValue()).toBe('12');
  await next.getByRole('button', { name: /usually 15, back to it$/ }).click();
  // Going back to the usual value saves `undefined`, which JSON leaves out, so an empty block
  // remains.
  await eventually(() => stored().sprintMaxTasks).toEqual({});
});

test('the palette leads to a screen before the settings that speak of it, and into the setting itself', async () => {
  const app = await startApp();
  await app.page.getByRole('dialog', { name: 'First steps' }).waitFor();
  await app.page.keyboard.press('Escape');
  const page = await openSettings(app);
  const find = async (words: string) => {
    await page.keyboard.press('Control+k');
    await page.keyboard.type(words);
    // This option repeats the typed words, so once it shows, the list answers the whole query and
    // not its first letters.
    await page.getByRole('option', { name: `Start a session: “${words}”` }).waitFor();
  };
  await find('how workfl');
  expect(await page.getByRole('option').first().innerText()).toMatch(/^Change how workflows run/);
  await page.keyboard.press('Escape');
  await find('sound');
  await page.keyboard.press('Enter');
  await eventually(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe('With a sound');
});

test('everybody can use the settings of every subject', async () => {
  const app = await startApp();
  await app.page.getByRole('dialog', { name: 'First steps' }).waitFor();
  await app.page.keyboard.press('Escape');
  const page = await openSettings(app);
  const subjects = await page.getByRole('navigation', { name: 'Settings' }).getByRole('button').all();
  // Faults are gathered over all subjects before the check, so one failing run names them all.
  const faults: string[] = [];
  for (const subject of subjects) {
    await subject.click();
    faults.push(...(await axeFaults(page)));
  }
  expect(faults).toEqual([]);
});
