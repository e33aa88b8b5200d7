/*
 * Runs the scripts of driveScripts.ts in a real page, which a local server hands out under a
 * strict policy. Clicking, typing and reading go through drive into an isolated world, while
 * evaluate runs among the page's own variables. The steps share one page and build on each other,
 * so their order matters: the log is read before the field is emptied.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { WebPage } from '../../shell';
import { WebBrowsers } from '../../shell/webBrowsers';
import { clickScript, domScript, evalScript, textScript, typeScript } from './driveScripts';

/** Its own scripts may make no code of texts, which must not stop an agent. */
const POLICY = "script-src 'unsafe-inline'";
/**
 * The log notes the button's events in order and what the input reports, so one look checks both
 * clicking and typing. The i element can be found but not edited.
 */
const PAGE = `<!doctype html><title>Form</title><input value="old"><p contenteditable>old</p><button>Go</button><i>x</i>
  <script>
    var log = [];
    for (const name of ['pointerdown', 'mousedown', 'focus', 'pointerup', 'mouseup', 'click'])
      document.querySelector('button').addEventListener(name, () => log.push(name));
    document.querySelector('input').addEventListener('input', (event) => log.push(event.target.value));
  </script>`;

const browsers = new WebBrowsers(join(process.env.HALVORAN_DIR as string, 'web'), () => Promise.resolve(1));
const server = createServer((_, response) =>
  response.setHeader('content-type', 'text/html').setHeader('content-security-policy', POLICY).end(PAGE),
);
let page: WebPage;
beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  page = browsers.open('test');
  page.setShown(true); // only then does it have the focus
  await page.load(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
});
afterAll(async () => {
  await browsers.close();
  server.close();
});

const drive = (script: string) => page.mainFrame?.executeJavaScript(script, { isIsolated: true });
const evaluate = (expression: string, longest = 1000) =>
  page.mainFrame?.executeJavaScript(evalScript(expression, longest));

test('an agent clicks, types and evaluates as the page expects it', async () => {
  expect(await drive(clickScript('button'))).toEqual({ ok: true });
  // Text that would end a string and start a call, were it not quoted as JSON on its way into the
  // script.
  expect(await drive(typeScript('input', '"); alert(1)'))).toEqual({ ok: true });
  expect(await evaluate('log')).toEqual({
    value: ['pointerdown', 'mousedown', 'focus', 'pointerup', 'mouseup', 'click', '"); alert(1)'],
  });
  expect(await drive(typeScript('input', ''))).toEqual({ ok: true });
  expect(await drive(typeScript('p', 'new'))).toEqual({ ok: true });
  expect(await drive(textScript(100))).toMatch(/^new\s+Gox$/);
  // domScript asks for one character more than its limit, so 5 brings the six of "<html>".
  expect(await drive(domScript(5))).toBe('<html>');
  expect(await drive(typeScript('i', 'x'))).toEqual({ ok: false, error: 'element_not_editable' });
  expect(await drive(clickScript('b'))).toEqual({ ok: false, error: 'element_not_found' });

  // The trailing comment would swallow the closing brackets if evalScript did not put a line break
  // after the expression.
  expect(await evaluate('Promise.resolve({ a: 1 }) // as it is')).toEqual({ value: { a: 1 } });
  // The window cannot be written as JSON, so clipValue falls back to its String form.
  expect(await evaluate('window')).toEqual({ value: '[object Window]' });
  // The JSON text is 52 characters long with its quotes. Ten of them are the opening quote and
  // nine x.
  expect(await evaluate('"x".repeat(50)', 10)).toEqual({ cut: '"xxxxxxxxx' });
  await expect(evaluate('nothing.there')).rejects.toThrow('nothing is not defined');
});
