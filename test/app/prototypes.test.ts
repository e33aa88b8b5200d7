/*
 * Puts a stored prototype into a frame on the program's page and checks that the two stay apart.
 * The artifact's row and its HTML file are written before the start; the page then asks
 * `designProtoServer` for an address and `showFrame` loads it. The runaway click has to come last,
 * because the frame answers nothing after it.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { eventually, insertRow, insertRun, migratedDatabaseService } from '../builders';
import { startApp } from './index';

/** As agents may write it: it works until somebody presses the button. */
const PAGE = `<!doctype html><input value=""><button onclick="for (;;);">Export</button>
  <a href="/settings">Settings</a> <a href="https://example.com">Help</a>
  <script>document.body.append(document.createElement('iframe'));
  document.querySelector('input').value = 'runs';
  try { parent.document.title = 'mine' } catch { document.title = 'apart' }</script>`;

test('a prototype runs beside the page, can be frozen, and ends alone when it runs away', {
  timeout: 120_000,
}, async () => {
  const records = migratedDatabaseService();
  const dataDirectory = dirname(records.getDb().name);
  const runId = insertRun(records.getDb());
  // `fileName` is relative to the folder of the run: with `prototype/index.html` the page belongs
  // at `artifacts/runs/<runId>/prototype/index.html`, where it is written below.
  insertRow(records.getDb(), 'artifacts', {
    ...{ id: 'art_1', run_id: runId, atype: 'interactive-prototype', label: 'Export', mode: 'canvas' },
    payload_json: '{"fileName":"prototype/index.html"}',
  });
  records.close();
  const folder = join(dataDirectory, 'artifacts/runs', runId, 'prototype');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'index.html'), PAGE);
  const app = await startApp({ dataDirectory });
  const { page } = app;

  await page.evaluate(() => {
    const { console: log, designProtoServer } = window.desktopApi;
    // Passes each event on to the program's log, which makes it readable in `app.output` at the
    // end. It has to listen before the frame exists.
    designProtoServer.onEvent((event) => {
      void log.log({ level: 'info', args: [JSON.stringify(event)], source: 'test' });
    });
  });
  await showFrame(page, await page.evaluate((id) => window.desktopApi.designProtoServer.ensure(id), runId));
  const frame = page.frameLocator('#prototype');
  // The prototype's own script sets this value, so it proves that scripts run in the frame.
  await eventually(() => frame.locator('input').inputValue()).toBe('runs');

  // There is no other page, and no way back to this one.
  for (const link of await frame.locator('a').all()) await link.dispatchEvent('click');
  const frozen = await page.evaluate(async () => {
    const prototype = document.querySelector<HTMLIFrameElement>('#prototype')?.contentWindow;
    // The listener is in place before the request goes out, so the answer can't be missed.
    // Messages from other senders are passed over by comparing `source`.
    const answer = new Promise<{ html: string }>((resolve) => {
      addEventListener('message', ({ source, data }) => source === prototype && resolve(data));
    });
    prototype?.postMessage({ type: 'halvoran-design-capture' }, '*');
    return (await answer).html;
  });
  // The file says `value=""` and the script sets just the property, which plain serialising would
  // not show. The frozen copy must carry the state that a person sees.
  expect(frozen).toMatch(/^<!doctype html>.*<input value="runs">/s);

  // The script in the frame tries to rename its parent. A frame of another origin gets an
  // exception there and renames itself instead.
  expect(await page.evaluate(() => document.title)).not.toBe('mine');
  // The handler is an endless loop, so the click can't be answered. The short timeout ends the
  // wait, and the failure is expected.
  const pressed = frame.locator('button').dispatchEvent('click', undefined, { timeout: 1000 });
  await pressed.catch(() => {}); // nobody answers any more
  // The test's own browser tools take the end of a frame for that of the page. So the log has to tell.
  await eventually(() => app.output).toContain(
    JSON.stringify({ runId, kind: 'frame-terminated', reason: 'cpu' }),
  );
});

/**
 * Checks the error first, so a server that did not start fails with its own message and not later
 * with an empty frame.
 */
async function showFrame(page: Page, answer: { success: boolean; data?: string; error?: string }) {
  expect(answer.error).toBeUndefined();
  await page.evaluate((src) => {
    const frame = document.createElement('iframe');
    Object.assign(frame, { id: 'prototype', src });
    document.body.append(frame);
  }, answer.data ?? '');
}
