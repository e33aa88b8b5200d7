/*
 * Checks the border between the page and the rest of the program: which channels a script may call
 * or subscribe to, what reaches the log, and where links and navigation lead. All tests share one
 * program and one page, so whatever a test puts over the page it must remove again. Links meant
 * for the user's browser end up in a text file, written by a shell script that takes the place of
 * `xdg-open`. That file grows from test to test.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { sharedApp } from '.';

// A script of this name plays the user's browser.
const tools = join(homedir(), 'tools');
const opened = join(homedir(), 'opened');
// Throws if the folder exists, so these tests need a home folder of their own.
mkdirSync(tools);
writeFileSync(join(tools, 'xdg-open'), `#!/bin/sh\nprintf '%s\\n' "$1" >> '${opened}'\n`);
chmodSync(join(tools, 'xdg-open'), 0o755);
/**
 * One address per line; no file yet means that nothing was opened.
 */
const openedInBrowser = () => (existsSync(opened) ? readFileSync(opened, 'utf8').trim().split('\n') : []);

/**
 * The folder stands first in PATH, so its `xdg-open` is found before the system's.
 */
const app = sharedApp({ env: { PATH: `${tools}:${process.env.PATH}` } });

test('only the few listed channels pass the generic door', async () => {
  const answers = await app().page.evaluate(() => {
    // Both doors are tried with each channel, and a refusal becomes its text, so every channel
    // gives a pair of answers.
    const tryOut = (channel: string) =>
      Promise.all(
        [window.desktopBridge, window.desktopApi].map((door) => door.invoke(channel, {}).catch(String)),
      );
    return Promise.all(['git:execute-project', 'sessions:delete', 'projects:refresh-git-status'].map(tryOut));
  });
  const blocked = (channel: string) =>
    `Error: [halvoran] Blocked IPC channel "${channel}": not permitted through the generic invoke bridge. ` +
    'Add a typed wrapper method, or add the channel to GENERIC_INVOKE_CHANNELS in main/src/preload.ts ' +
    'if the dynamic form is genuinely required.';
  expect(answers[0]).toEqual([blocked('git:execute-project'), blocked('git:execute-project')]);
  expect(answers[1]).toEqual([blocked('sessions:delete'), blocked('sessions:delete')]);
  // This channel is on the list. What it answers to an empty request does not matter, as long as
  // it is not the refusal.
  expect(answers[2]?.join()).not.toContain('Blocked');
});

test('only pushes per id can be subscribed by name, and the bridge cannot be replaced', async () => {
  const found = await app().page.evaluate(() => {
    const door = window.desktopBridge;
    const channels = ['session:updated', 'halvoran:pty:7', 'HALVORAN:PTY:7'];
    // A refused name gives undefined instead of a function to unsubscribe. Upper case is refused
    // too.
    const subscribed = channels.map((channel) => typeof door.on(channel, () => {}));
    try {
      (window as { desktopBridge: unknown }).desktopBridge = null;
    } catch {
      // strict mode refuses aloud
    }
    return {
      subscribed,
      isSame: window.desktopBridge === door,
      isFrozen: Object.isFrozen(window.desktopApi.sessions),
    };
  });
  expect(found).toEqual({ subscribed: ['undefined', 'function', 'undefined'], isSame: true, isFrozen: true });
});

test('a typed request reaches its handler, and the page can be logged', async () => {
  await app().page.evaluate(() =>
    window.desktopApi.console.log({ level: 'warn', args: ['the', 'page', 'speaks'], source: 'test' }),
  );
  await eventually(() => app().output).toContain('[Frontend warn] the page speaks');
});

test('what nobody catches in the page stands in the log', async () => {
  await app().page.locator('.app:not([inert])').waitFor();
  await app().page.evaluate(() => {
    // Thrown from timers, the errors escape `evaluate`, which would otherwise catch them and hand
    // them to the test.
    setTimeout(() => Promise.reject(new Error('a broken promise')));
    setTimeout(() => {
      throw new Error('a broken card');
    });
  });
  for (const broken of ['card', 'promise']) {
    await eventually(() => app().output).toContain(`[Frontend error] Error: a broken ${broken}`);
  }
});

test('a folder that is dropped on the page gives its path', async () => {
  const { page } = app();
  // Not awaited yet, since the drop that settles it is only sent further down.
  const path = page.evaluate(
    () =>
      new Promise<string>((resolve) => {
        // A browser allows a drop only where `dragover` has been cancelled.
        document.addEventListener('dragover', (event) => event.preventDefault());
        document.addEventListener(
          'drop',
          (event) => {
            // Otherwise the browser would handle the dropped folder itself.
            event.preventDefault();
            resolve(window.desktopApi.getPathOfFile(event.dataTransfer?.files[0] as File));
          },
          { once: true },
        );
      }),
  );
  // The drag comes from the browser's own protocol, because a script in the page cannot make a
  // file that has a path.
  const devTools = await page.context().newCDPSession(page);
  const data = { items: [], files: [tools], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await devTools.send('Input.dispatchDragEvent', { type, x: 300, y: 300, data });
  }
  expect(await path).toBe(tools);
  const madeUp = page.evaluate(() => window.desktopApi.getPathOfFile(new File([], 'made up')));
  await expect(madeUp).rejects.toThrow('no path');
});

/** Puts an element over the whole page and clicks it. */
async function clickOn(markup: string, inFrame = false): Promise<void> {
  const { page } = app();
  await page.evaluate((html) => {
    // The element covers everything and takes clicks itself, so nothing of the program lies in the
    // way.
    document.body.insertAdjacentHTML(
      'beforeend',
      `<div id="test" style="position:fixed;inset:0;z-index:99;pointer-events:auto">${html}</div>`,
    );
  }, markup);
  const scope = inFrame ? page.frameLocator('#test iframe') : page;
  await scope.getByText('away').click();
}

test("a link of a mockup opens in the user's browser, and the mockup stays", async () => {
  const { page } = app();
  await clickOn(`<iframe sandbox srcdoc="<a href='https://example.com/docs?a=1'>away</a>"></iframe>`, true);
  await eventually(openedInBrowser).toEqual(['https://example.com/docs?a=1']);
  // The link's text is still in the frame, so the frame has not followed the link.
  await page.frameLocator('#test iframe').getByText('away').waitFor();
  await page.evaluate(() => document.getElementById('test')?.remove());
});

test("the page's own links open in the user's browser, never in a second window", async () => {
  const { page } = app();
  // Earlier tests have left addresses in the file; just those after this count are compared.
  const before = openedInBrowser().length;
  await clickOn('<a target="_blank" href="https://example.com/help">away</a>');
  await eventually(() => openedInBrowser().slice(before)).toEqual(['https://example.com/help']);
  await eventually(() => page.context().pages()).toHaveLength(1);
  await page.evaluate(() => document.getElementById('test')?.remove());
});

test('the window stays with the program, wherever a script sends it', async () => {
  const { page, rpc } = app();
  await page.evaluate(() => location.assign('https://example.com/away'));
  await page.evaluate(() => location.assign('file:///etc/hostname'));
  // Neither address may have replaced the page, which would have changed the title.
  await eventually(() => page.title()).toBe('Halvoran');
  expect(await rpc.halvoran.health.mcpServer.query()).toMatchObject({ status: 'running' });
});
