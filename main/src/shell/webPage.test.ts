/*
 * Runs real browsers against small servers on this computer and checks what foreign pages do, both
 * by scripts run inside them and by the events they emit. `openPage` serves a page, opens it and
 * records its events in `told`; `click` and `press` then act on it as a person would. Input is
 * sent without waiting for its effect, so the tests poll with `eventually` before they rely on it.
 * All pages belong to one partition and so share a browser and its stored data, until the last
 * test kills that browser.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { createServer, type RequestListener, type Server } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import type { WebTabInput } from '../../../shared/types/webViewer';
import { eventually, temporaryFolder } from '../../../test/builders';
import { ScriptTimeoutError } from '../utils/scriptTimeoutError';
import { WebBrowsers } from './webBrowsers';
import type { WebPage, WebPageEvents } from './webPage';

const folder = join(process.env.HALVORAN_DIR as string, 'web');
/**
 * A density of 2 makes pictures twice as wide and high as the page's own size, which the test of
 * hidden pages measures.
 */
const browsers = new WebBrowsers(folder, () => Promise.resolve(2));
afterAll(() => browsers.close());

async function listen(server: Server): Promise<number> {
  // Port 0 lets the system choose a free one, so servers of different tests never compete for it.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    // The browser may still hold connections open, and `close` alone would wait for those in use.
    server.closeAllConnections();
    server.close();
  });
  return (server.address() as AddressInfo).port;
}

/** A page that is shown, with everything it has told so far. */
async function openPage(answer: string | RequestListener) {
  // A string is served as HTML under every path, so a test may load `/next` without preparing it.
  const site: RequestListener =
    typeof answer === 'string'
      ? (_, response) => void response.setHeader('content-type', 'text/html').end(answer)
      : answer;
  const origin = `http://127.0.0.1:${await listen(createServer(site))}`;
  // The name lacks "persist:", so the page lives in the browser shared by the partitions in
  // memory.
  const page = browsers.open('test');
  onTestFinished(() => page.close());
  const told: { [Name in keyof WebPageEvents]?: WebPageEvents[Name][] } = {};
  const names = [
    'loadFailed',
    'committed',
    'windowWanted',
    'downloadWanted',
    'contextMenu',
    'copied',
    'picture',
    'gone',
  ] as const;
  // Listens before the first load, so that nothing is missed. Each event is kept as its list of
  // arguments, which is why one copied text reads `[['a你']]`. An event that never came leaves its
  // entry undefined.
  for (const name of names) page.on(name, (...args) => ((told[name] ??= []) as unknown[]).push(args));
  page.setSize({ width: 600, height: 400 });
  page.setShown(true);
  expect(await page.load(`${origin}/`)).toBe(true);
  // The main frame is looked up on each call, so after a navigation the script runs in the page
  // then shown.
  return { page, origin, told, run: (code: string) => page.mainFrame?.executeJavaScript(code) };
}

const NO_MODIFIERS = { altKey: false, ctrlKey: false, metaKey: false, shiftKey: false };

/** Presses the middle of the element. */
async function click(
  page: WebPage,
  selector: string,
  button: 'left' | 'right' | 'middle' = 'left',
): Promise<void> {
  // The selector is pasted between single quotes and must not contain any. The place is measured
  // in the page's own pixels from the corner of the view: an element at x 10 with a width of 100
  // is pressed at 60.
  const place = (await page.mainFrame?.executeJavaScript(`(() => {
    const { x, y, width, height } = document.querySelector('${selector}').getBoundingClientRect();
    return { x: x + width / 2, y: y + height / 2 };
  })()`)) as { x: number; y: number };
  const pointer = { ...place, ...NO_MODIFIERS, button, clicks: 1 };
  // The move comes first, so that the pointer is already over the element when the button goes
  // down.
  page.send({ kind: 'move', buttons: 0, ...pointer });
  page.send({ kind: 'press', buttons: 1, ...pointer });
  page.send({ kind: 'release', buttons: 0, ...pointer });
}

function press(page: WebPage, key: string, more: Partial<WebTabInput & { kind: 'keyDown' }> = {}): void {
  // A letter gives its code and number, so "a" becomes KeyA and 65. A longer name serves as its
  // own code and needs an entry in the table below.
  const code = key.length === 1 ? `Key${key.toUpperCase()}` : key;
  const keyCode = key.length === 1 ? key.toUpperCase().charCodeAt(0) : { ArrowDown: 40, Enter: 13 }[key]!;
  // With Ctrl held a key carries no text, and so acts as a shortcut instead of typing a letter.
  const text = more.ctrlKey || key.length > 1 ? '' : key;
  const stroke = { ...NO_MODIFIERS, key, code, keyCode, location: 0, text, ...more };
  page.send({ isRepeat: false, ...stroke, kind: 'keyDown' });
  page.send({ ...stroke, text: '', kind: 'keyUp' });
}

/** Of a JPEG in base64. */
function sizeOf(picture = ''): [width: number, height: number] {
  // A JPEG is a two-byte start followed by segments, each with a two-byte marker and a length that
  // counts itself but not the marker. The loop hops from segment to segment, for example from 2 to
  // 20 over a length of 16, until the frame header, which holds the height at 5 and the width at
  // 7. Data that ends early stops the loop, and the read after it throws.
  const bytes = Buffer.from(picture, 'base64');
  let at = 2;
  while (![0xc0, 0xc2].includes(bytes[at + 1] ?? 0xc0)) at += 2 + bytes.readUInt16BE(at + 2);
  return [bytes.readUInt16BE(at + 7), bytes.readUInt16BE(at + 5)];
}

test('typing, composing, choosing from a list, copying and pasting work as with the keyboard', async () => {
  const { page, told, run } = await openPage(`<input id="name"><select><option>one<option>two</select>
    <input id="other" onpaste="this.dataset.pasted = event.clipboardData.getData('text/html')
      + (event.clipboardData.files[0]?.name ?? '')"><input type="file">`);
  await click(page, '#name');
  press(page, 'a');
  // The typed character takes the place of the composition, so the field holds "a你" and no trace
  // of "ni".
  page.send({ kind: 'compose', text: 'ni' });
  page.send({ kind: 'type', text: '你' });
  await eventually(() => run('document.querySelector("input").value')).toBe('a你');
  press(page, 'a', { ctrlKey: true });
  press(page, 'c', { ctrlKey: true });
  await eventually(() => told.copied).toEqual([['a你']]);

  await click(page, '#other');
  page.send({ kind: 'paste', text: 'from elsewhere', html: '<b>from elsewhere</b>' });
  // The field takes the plain text while the page's handler is given the HTML, so both must have
  // arrived in one paste.
  await eventually(() => run('other.value + "|" + other.dataset.pasted')).toBe(
    'from elsewhere|<b>from elsewhere</b>',
  );
  page.send({ kind: 'pasteFiles', files: [{ name: 'plan.png', type: 'image/png', data: btoa('plan') }] });
  // Pasted files come without HTML, which leaves the name of the file alone.
  await eventually(() => run('other.dataset.pasted')).toBe('plan.png');

  // Must listen before the click that opens the chooser. The file handed over is this one, hence
  // the name expected below.
  page.on('filesWanted', ({ give }) => give([import.meta.filename]));
  await click(page, '[type=file]');
  await eventually(() => run('document.querySelector("[type=file]").files[0]?.name')).toBe('webPage.test.ts');

  await click(page, 'select');
  // The option is clicked only once the list is open.
  await eventually(() => run('document.querySelector("select").matches(":open")')).toBe(true);
  await click(page, 'option:last-of-type');
  await eventually(() => run('document.querySelector("select").value')).toBe('two');
});

test('a menu tells what was clicked, and only a person can open a window', async () => {
  // `pretend` sends the link a Ctrl+click made by script. It runs within a real click on the
  // button, and still must not count as the person's doing.
  const { page, origin, told, run } = await openPage(`<a href="/there">There</a>
    <button onclick="window.open('/new'); pretend()">New</button><p oncontextmenu="event.preventDefault()">Own</p>
    <style>p { cursor: url("http://127.0.0.1:1/spy.png"), help }</style>
    <script>const pretend = () =>
      document.querySelector('a').dispatchEvent(new MouseEvent('click', { ctrlKey: true }))</script>`);
  const shapes: string[] = [];
  page.on('pointerShape', (shape) => shapes.push(shape));
  await run('void open("/advert")');
  await click(page, 'p', 'right');
  // The picture of the cursor cannot be fetched, so the page's fallback shape is told. This
  // paragraph also suppresses its menu, so the only menu told later is that of the link.
  await eventually(() => shapes).toEqual(['help']);
  await click(page, 'a', 'right');
  await eventually(() => told.contextMenu).toMatchObject([[{ link: `${origin}/there`, selection: '' }]]);
  await click(page, 'button');
  // The order is that of the calls: the script's own `open`, then the two windows from the one
  // click, of which only `window.open` is by the person.
  await eventually(() => told.windowWanted).toMatchObject([
    [{ url: `${origin}/advert`, byPerson: false }],
    [{ url: `${origin}/new`, byPerson: true }],
    [{ url: `${origin}/there`, byPerson: false }],
  ]);
  await click(page, 'a', 'middle');
  // A middle click asks for a window behind the current one.
  await eventually(() => told.windowWanted?.[3]).toEqual([
    { url: `${origin}/there`, byPerson: true, isBehind: true },
  ]);
  expect(await run('location.pathname')).toBe('/'); // it goes on
});

test('a window that a page opens speaks to it, and may close itself', async () => {
  const pages: Record<string, string> = {
    '/': `<button onclick="const w = window.open(); w.location = '/sign-in'">Sign in</button>
      <script>onmessage = ({ data }) => (document.body.dataset.heard = data)</script>`,
    '/sign-in': `<button onclick="opener.postMessage('Ann', '*'); window.close()">I am Ann</button>`,
  };
  // Answers by path: the opener at `/`, and the window's page at `/sign-in`.
  const { page, told, run } = await openPage((request, response) =>
    response.setHeader('content-type', 'text/html').end(pages[request.url ?? '']),
  );
  await click(page, 'button');
  // The window opens empty and is sent to its address afterwards, so the address has to be waited
  // for.
  await eventually(() => told.windowWanted?.[0]?.[0].window?.mainFrame?.url).toMatch('/sign-in');
  const window = told.windowWanted![0]![0].window!;
  const gone: string[] = [];
  const pictures: string[] = [];
  window.on('gone', (reason) => gone.push(reason));
  window.on('picture', (picture) => pictures.push(picture));
  page.setShown(false);
  window.setShown(true);
  await eventually(() => pictures.length).toBeGreaterThan(0);
  // Pictures may come before the document is finished, and the button must exist before it is
  // clicked.
  await eventually(() => window.mainFrame?.executeJavaScript('document.readyState')).toBe('complete');
  await click(window, 'button');
  // Shows that the window kept its `opener`, although it is handled as a page of its own.
  await eventually(() => run('document.body.dataset.heard')).toBe('Ann');
  await eventually(() => gone).toEqual(['closed']);
  page.setShown(true);
  // The first page must go on sending pictures after the other has ended. Adding text gives it
  // something new to draw.
  const before = told.picture?.length ?? 0;
  await run('document.body.append("more")');
  await eventually(() => told.picture?.length).toBeGreaterThan(before);
});

test('what cannot be loaded says why, and neither a question nor a download stops a page', async () => {
  const certificates = temporaryFolder();
  const [key, cert] = [join(certificates, 'key.pem'), join(certificates, 'cert.pem')];
  const subject = ['-subj', '/CN=localhost', '-keyout', key, '-out', cert];
  // The certificate signs itself, so no authority vouches for it. `-nodes` leaves the key
  // unencrypted, and the server can read it without a passphrase.
  execFileSync('openssl', ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', ...subject], { stdio: 'ignore' });
  const secure = createSecureServer({ key: readFileSync(key), cert: readFileSync(cert) }, (_, response) =>
    response.end('secret'),
  );
  const untrusted = `https://127.0.0.1:${await listen(secure)}/`;
  const { page, origin, told, run } = await openPage(({ url }, response) => {
    if (url === '/door') response.writeHead(401, { 'www-authenticate': 'Basic realm="x"' });
    else if (url === '/file') response.setHeader('content-disposition', 'attachment; filename=a.bin');
    else response.setHeader('content-type', 'text/html');
    // Every answer carries an alert and an objection to leaving. Either could hold a page up, so
    // each later `load` that returns shows that neither did.
    response.end('<script>alert(1); onbeforeunload = (event) => event.preventDefault()</script>Here');
  });
  expect(await page.load(`${origin}/file`)).toBe(false);
  // A download makes `load` return false, but the document stays and no failure is told.
  expect(await run('document.body.innerText')).toBe('Here');
  expect(told.loadFailed).toBeUndefined();
  expect(await page.load(`${origin}/file`)).toBe(false);
  await eventually(() => told.downloadWanted?.length).toBe(2);
  const saved = temporaryFolder();
  // Saved one after another under the same name, so the second has to find a free one, "a
  // (1).bin".
  for (const [download] of told.downloadWanted ?? []) await download.saveIn(saved);
  expect(readdirSync(saved).toSorted()).toEqual(['a (1).bin', 'a.bin']);
  expect(readFileSync(join(saved, 'a.bin'), 'utf8')).toContain('Here');
  expect(await page.load(untrusted)).toBe(false);
  expect(await page.load(`${origin}/door`)).toBe(false);
  // The browser refuses this port by itself, without trying to connect.
  expect(await page.load('http://127.0.0.1:1/')).toBe(false);
  // The list has to match in length, so the two downloads are not among the failures.
  expect(told.loadFailed).toMatchObject([
    [{ code: -202, error: 'ERR_CERT_AUTHORITY_INVALID', url: untrusted }],
    [{ error: 'ERR_INVALID_AUTH_CREDENTIALS', url: `${origin}/door` }],
    [{ error: 'ERR_UNSAFE_PORT' }],
  ]);
  // Only the first load replaced the document; the failures and downloads left it standing.
  expect(told.committed).toHaveLength(1);
});

test('a script is meant for one document, sees nothing of the page if it wants, and ends in time', async () => {
  const { page, origin, run } = await openPage('<title>Here</title><script>var secret = 1</script>');
  // Kept from before the navigation, to be asked again once its page has gone.
  const document = page.mainFrame?.document;
  expect(await run('secret')).toBe(1);
  // An isolated script shares the document, hence the title, but not the page's variables, so
  // `typeof secret` is "undefined".
  expect(await document?.executeJavaScript('typeof secret + document.title', { isIsolated: true })).toBe(
    'undefinedHere',
  );
  // The first keeps the page's thread busy, the second leaves it idle but never settles. The time
  // limit must end both.
  for (const endless of ['for (;;);', 'new Promise(() => {})']) {
    await expect(document?.executeJavaScript(endless, { timeoutMs: 200 })).rejects.toThrow(
      ScriptTimeoutError,
    );
  }
  // Also shows that the page is still usable after the endless loop.
  await page.load(`${origin}/next`);
  // A script for the old document must fail rather than run in the new one, in either world.
  await expect(document?.executeJavaScript('1')).rejects.toThrow();
  await expect(document?.executeJavaScript('1', { isIsolated: true })).rejects.toThrow();
});

test('a hidden page stands still and sends no pictures, and a crash is told', async () => {
  // The number changes with every animation frame, so a shown page always has something new to
  // draw.
  const { page, told, run } = await openPage(`<p>0</p><script>
    const count = () => { document.querySelector('p').textContent++; requestAnimationFrame(count) }; count()</script>`);
  await eventually(() => told.picture?.length).toBeGreaterThan(2);
  // 600 by 400 at a density of 2.
  expect(sizeOf(told.picture?.at(-1)?.[0])).toEqual([1200, 800]); // as sharp as the screen
  page.setShown(false);
  await eventually(() => run('document.visibilityState')).toBe('hidden');
  // Taken only once the page knows that it is hidden, since frames and pictures may still come
  // until then.
  const before = told.picture?.length;
  const counted = await run('document.querySelector("p").textContent');
  // Time enough for many frames, were the page still running.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(await run('document.querySelector("p").textContent')).toBe(counted);
  expect(told.picture).toHaveLength(before ?? 0);
  page.setShown(true);
  await eventually(() => told.picture?.length).toBeGreaterThan(before ?? 0);
  // This address makes the browser crash the page's process. The load is not awaited, as only the
  // event matters here.
  void page.load('chrome://crash');
  await eventually(() => told.gone).toEqual([['crashed']]);
});

test('a browser that dies takes its pages along, and the next page starts another', async () => {
  const { told } = await openPage('');
  // The browser's helper processes can carry the same folder in their command lines; the oldest
  // match is the browser that started them. The folder is only the beginning of the profile's
  // path, which is enough for `pgrep`.
  const pid = execFileSync('pgrep', ['--oldest', '--full', `user-data-dir=${folder}`], {
    encoding: 'utf8',
  });
  process.kill(Number(pid), 'SIGKILL');
  await eventually(() => told.gone).toHaveLength(1);
  // Succeeds only if the dead browser and its jars have been forgotten; a new browser knows
  // nothing of the old one's contexts.
  await openPage('');
});
