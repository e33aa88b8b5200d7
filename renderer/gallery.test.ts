/*
 * Builds the gallery once, opens its scenes in a real Chromium and checks there what needs layout,
 * focus and a content policy to show. The build and the browser are shared by all tests, while
 * `open` gives each scene a page of its own that is closed with its test. The address's hash picks
 * the scene, and local storage the theme. Page state changes asynchronously, so the tests wait for
 * a visible sign of each step before they measure or press on.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { type Browser, chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { findBrowser } from '../scripts/browser.mjs';
import { axeFaults } from '../test/app/axeFaults';
import { eventually } from '../test/builders';

// The gallery is built like the page itself, and opened from a file as the application does.
let browser: Browser;
let address: string;

beforeAll(async () => {
  const outDir = join(homedir(), 'gallery'); // of this test file alone
  const configFile = fileURLToPath(new URL('vite.config.ts', import.meta.url));
  await build({ configFile, mode: 'gallery', logLevel: 'error', build: { outDir, minify: false } });
  address = pathToFileURL(join(outDir, 'index.html')).href;
  // Chromium does not start its sandbox as root, so root goes without. Where `getuid` does not
  // exist, as on Windows, the comparison is with undefined and the sandbox stays on.
  browser = await chromium.launch({
    executablePath: findBrowser(),
    chromiumSandbox: process.getuid?.() !== 0,
  });
});
// If the build or the launch failed there is no browser to close, and an error here would only add
// to the first.
afterAll(() => browser?.close());

async function open(scene: string, theme = 'paper'): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 1440, height: 600 }, reducedMotion: 'reduce' });
  // Registered before `goto`, so the theme is stored before the document's own scripts look for
  // it.
  await page.addInitScript((stored) => localStorage.setItem('theme', stored), theme);
  await page.goto(`${address}#${scene}`);
  // Registered before the wait below, so the page is closed even if its heading never comes.
  onTestFinished(() => page.close());
  // The document counts as loaded before its script has come, and many open at once.
  await page.locator('h1').first().waitFor({ state: 'attached', timeout: 60_000 });
  return page;
}

test('the document begins in the stored theme and runs no inline script but its own', async () => {
  const page = await open('nothing');
  const themes = await page.evaluate(() => [document.documentElement.className, document.body.className]);
  expect(themes).toEqual(['paper', 'paper']);
  // Stored name, then the theme expected: names are matched exactly, so "Dark" falls back to
  // paper.
  for (const [stored, theme] of [
    ['dark', 'dark'],
    ['light', 'light'],
    ['Dark', 'paper'],
    ['', 'paper'],
  ] as const) {
    await page.addInitScript((name) => localStorage.setItem('theme', name), stored);
    // Goes on as soon as the new document has begun; the locator below then waits for the classes
    // on both elements.
    await page.reload({ waitUntil: 'commit' });
    await page.locator(`html.${theme} > body.${theme}`).waitFor({ state: 'attached' });
  }
  // An inline script runs during `append` if it may run at all, so the title can be read straight
  // after it.
  const title = await page.evaluate(() => {
    const script = document.createElement('script');
    script.textContent = 'document.title = "injected"';
    document.head.append(script);
    return document.title;
  });
  expect(title).toBe('Halvoran');
});

test('everybody can use the components in every theme, and the screens made of them', async () => {
  const scenes = { paper: ['', 'session'], light: ['', 'diff', 'backlog'], dark: ['', 'run'] };
  // All seven pages are open at once, which is why `open` waits so patiently for a heading.
  const faults = await Promise.all(
    Object.entries(scenes).flatMap(([theme, names]) => names.map((scene) => faultsOf(scene, theme))),
  );
  // Compared as a list, so that a failure prints every fault and not just their number.
  expect(faults.flat()).toEqual([]);
});

async function faultsOf(scene: string, theme: string): Promise<string[]> {
  const faults = await axeFaults(await open(scene, theme));
  return faults.map((fault) => `${scene} in ${theme}: ${fault}`);
}

test('of more tabs than there is room for, the open one is always in sight', async () => {
  const page = await open('');
  const strip = page.getByRole('tablist', { name: 'Documents' });
  for (const name of ['Summary', 'Chat', 'Run', 'Files']) {
    await strip.getByRole('tab', { selected: true }).press('ArrowLeft');
    // Finding the tab by name and as selected waits until the key has taken effect, before
    // anything is measured.
    const isInSight = await strip.getByRole('tab', { name, selected: true }).evaluate((tab) => {
      const [own, all] = [tab, tab.parentElement!].map((element) => element.getBoundingClientRect());
      // One pixel of tolerance on each side, as these edges can be fractions.
      return own!.left >= all!.left - 1 && own!.right <= all!.right + 1;
    });
    // The name is compared along with the result only to tell in a failure which tab was out of
    // sight.
    expect([name, isInSight]).toEqual([name, true]);
  }
});

test('a person answers, finds, writes and comes back from the keyboard alone', async () => {
  const page = await open('session');
  const press = (keys: string) => page.keyboard.press(keys);
  // Other screens may stay in the document, hidden, so the locators look only into the one on
  // show. They are resolved anew at each use and follow the person from screen to screen.
  const title = page.locator('.screen:not([hidden]) h1');
  const composer = page.locator('.screen:not([hidden]) textarea');
  await composer.fill('Round half up');

  // Answers are given while one writes, and type nothing.
  const [first] = await page.locator('.ask-card').all();
  await eventually(() => first?.getAttribute('class')).toContain('live');
  await page.waitForTimeout(READABLE_AFTER_MS);
  // Alt with a digit is the answer key everywhere but on macOS, where it is Control.
  await press('Alt+1');
  await first?.getByText('Allowed').waitFor();
  expect(await composer.inputValue()).toBe('Round half up');

  // The palette finds and opens; its keys do nothing on the page below.
  await press('Control+k');
  await page.keyboard.type('timetable');
  await page.getByRole('option', { name: /Speed up the timetable/ }).waitFor();
  await press('Enter');
  await eventually(() => title.innerText()).toBe('Speed up the timetable query');
  // Another session has its own draft, and neither the search text nor Enter has ended up in it.
  expect(await composer.inputValue()).toBe('');

  // A toggle leads away and back, to the same draft and the same place in the conversation.
  await composer.fill('Which index?');
  const conversation = page.locator('.screen:not([hidden]) .chat');
  // A place that is not the top, so that a conversation rebuilt from its start would be noticed.
  await conversation.evaluate((chat) => chat.scrollTo(0, 12));
  await press('Control+l');
  await eventually(() => title.innerText()).toBe('Backlog');
  await press('Control+l');
  expect(await composer.inputValue()).toBe('Which index?');
  expect(await conversation.evaluate((chat) => chat.scrollTop)).toBe(12);

  // Dialogs give the focus back.
  await composer.focus();
  await press('Control+/');
  await page.getByRole('dialog').waitFor();
  await press('Escape');
  // The focus is checked only once the dialog has left the document.
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  expect(await composer.evaluate((field) => field === document.activeElement)).toBe(true);
});

/**
 * Declared below its use, which works because test bodies run after the whole module has been
 * evaluated.
 */
const READABLE_AFTER_MS = 400;
