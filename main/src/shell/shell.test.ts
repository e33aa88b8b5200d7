/*
 * These tests drive a real headless browser through the functions of the shell. One shell and one
 * window serve them all, so every test has to show its own page and take back its handlers and
 * listeners when it finishes. `show` loads a file, whose top document gets `port` from the bridge
 * script, while `serve` plays a foreign site on this machine. Page and program run in separate
 * processes, which is why most results are polled with `eventually` and not read once.
 */
import { createSocket } from 'node:dgram';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { eventually } from '../../../test/builders';
import { createShell, type MessageEvent, type Shell, type ShellFrame, type ShellWindow } from '.';

const dataDirectory = process.env.HALVORAN_DIR as string;
let shell: Shell;
let window: ShellWindow;

/** Gives the page the bare port, where the document is a file. */
const BRIDGE = `
  import { openBridgePort } from './bridgePort';
  const port = openBridgePort((url) => url.startsWith('file:'));
  port?.expose('port', { invoke: port.invoke, send: port.send, on: port.on });`;

beforeAll(async () => {
  mkdirSync(dataDirectory, { recursive: true });
  shell = createShell({ dataDirectory, headless: true });
  // `BRIDGE` imports a module, so it is bundled into one self-contained script that can run ahead
  // of a page's own; the result stays in memory.
  const bundle = await build({
    stdin: { contents: BRIDGE, resolveDir: import.meta.dirname },
    bundle: true,
    write: false,
  });
  const bridgeScript = bundle.outputFiles[0]?.text ?? '';
  window = await shell.openWindow({ bounds: { x: 0, y: 0, width: 900, height: 700 }, bridgeScript });
  shell.messaging.setGuard({
    // For a message without a frame the left side is undefined, not null, so that is refused as
    // well.
    isAllowed: ({ frame }) => frame?.parent === null,
    refusal: (channel) => new Error(`refused ${channel}`),
  });
});
afterAll(async () => {
  // Listens before the window closes, or the event could pass unnoticed.
  const ended = new Promise<void>((resolve) => shell.app.on('allWindowsClosed', () => resolve()));
  window.close();
  await ended; // until then the browser writes files
});

function handle(channel: string, handler: (event: MessageEvent, ...args: never[]) => unknown): void {
  shell.messaging.handle(channel, handler);
  // The shell outlives the test, and its channels would stay taken.
  onTestFinished(() => shell.messaging.removeHandler(channel));
}

async function show(body: string): Promise<ShellFrame> {
  // Each call overwrites the same file, so a new call shows a new document at an unchanged
  // address.
  const file = join(dataDirectory, 'page.html');
  writeFileSync(file, `<!doctype html><title>Test</title><body style="margin:0">${body}`);
  await window.loadUrl(pathToFileURL(file).href);
  return window.page.mainFrame;
}

/** A server on this machine whose pages hold `body`. Answers its origin and what was asked of it. */
async function serve(body: string) {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    // Browsers ask for the icon unbidden, which would spoil exact comparisons of `asked`.
    if (request.url !== '/favicon.ico') asked.push(request.url ?? '');
    response.setHeader('content-type', 'text/html').end(body);
  });
  // Port 0 lets the system pick a free one.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    // `close` alone would wait for connections that the browser keeps alive.
    server.closeAllConnections();
    server.close();
  });
  return { port: (server.address() as AddressInfo).port, asked };
}

test('a request gets the answer or the error of its handler', async () => {
  // The last nine characters of the address are 'page.html', the file that `show` writes, so the
  // answer also tells which document the event named.
  handle('add', (event, a: number, b?: number, c?: number) => [a, b, c, event.frame?.url.slice(-9)]);
  handle('fail', () => {
    throw new TypeError('no such thing');
  });
  const page = await show('');
  // Counted inside the page: the undefined argument must keep its place, so that 3 remains the
  // third entry. Read from here, the same gap arrives as null.
  expect(
    await page.executeJavaScript(`port.invoke('add', 1, undefined, 3).then((list) => list.length)`),
  ).toBe(4);
  expect(await page.executeJavaScript(`port.invoke('add', 1, undefined, 3)`)).toEqual([
    1,
    null,
    3,
    'page.html',
  ]);
  // `String` joins name and message, so this shows that the error's name crosses over too.
  expect(await page.executeJavaScript(`port.invoke('fail').catch(String)`)).toBe('TypeError: no such thing');
  expect(await page.executeJavaScript(`port.invoke('nobody').catch(String)`)).toContain("'nobody'");
});

test('twenty thousand pushes arrive complete and in order', async () => {
  // Comparing each number with a running counter finds pushes that are lost, doubled or swapped.
  const page = await show(`<script>
    const wrong = [];
    let next = 0;
    port.on('count', (number, text) => { if (number !== next++ || text.length !== 200) wrong.push(number) });
  </script>`);
  // Holds what escaping could damage. The backslash and 'ud83d' are six plain characters;
  // unescaped once too often they would shrink to one, and the length would be 195 instead of 200.
  const text = 'ü\u0000"\\ud83d'.padEnd(200, 'x');
  // The loop never yields, so everything piles up before the first flush. At over 200 characters
  // each, the pushes exceed 4 million, more than eight batches of about 262,144 can carry, so the
  // rest depends on answers to earlier batches.
  for (let number = 0; number < 20_000; number++) window.page.send('count', number, text);
  await eventually(() => page.executeJavaScript('next')).toBe(20_000);
  expect(await page.executeJavaScript('wrong')).toEqual([]);
});

test('a listener can be removed without the others', async () => {
  const page = await show(`<script>
    const heard = [];
    const stop = port.on('news', () => heard.push('first'));
    port.on('news', () => heard.push('second'));
  </script>`);
  // The channel still has its second listener. If the page reported it as unheard now, the push
  // would be dropped before it left.
  await page.executeJavaScript('stop()');
  window.page.send('news');
  await eventually(() => page.executeJavaScript('heard')).toEqual(['second']);
});

test('what nobody hears stays here, and whoever listens again hears again', async () => {
  // The page records each text it parses, so a push is noticed even when no listener gets it.
  // `listen()()` starts listening and stops at once.
  const page = await show(`<script>
    const { parse } = JSON;
    const arrived = [];
    JSON.parse = (text) => {
      arrived.push(text);
      return parse(text);
    };
    const listen = () => port.on('news', () => {});
    listen()();
  </script>`);
  window.page.send('news', 'unheard');
  // `&& undefined` keeps the stop function from becoming the script's value.
  await page.executeJavaScript('listen() && undefined');
  window.page.send('news', 'heard');
  await eventually(() => page.executeJavaScript('arrived.join()')).toContain('"heard"');
  // Pushes keep their order, so the first one would have arrived before the second.
  expect(await page.executeJavaScript('arrived.join()')).not.toContain('"unheard"');
});

test('the processes behind the window are known, each frame with its own', async () => {
  const { port } = await serve('<p>elsewhere</p>');
  const page = await show(`<iframe src="http://127.0.0.1:${port}/"></iframe>`);
  const processes = await window.page.readFrameProcesses();
  // Frames without a known process both become 0, and then the comparison below fails.
  const [own = 0, other = 0] = [page, ...page.children].map((frame) => processes.get(frame));
  expect(own).not.toBe(other);
  const metrics = await shell.app.getProcessMetrics();
  for (const pid of [process.pid, own, other]) {
    const metric = metrics.find((each) => each.pid === pid);
    expect(metric?.workingSetKb).toBeGreaterThan(1000);
    // For a process not read before, `ProcessMeter` divides all its processor time by the time
    // since this program started and by the number of processors: 2 seconds used in 10 on 8
    // processors give 2.5.
    expect(metric?.cpuPercent).toBeLessThan(100);
  }
});

test('a sub-frame and a foreign page find no way to the program', async () => {
  const heard = vi.fn();
  // Registered so that a message which did get through would be noticed.
  handle('secret', heard);
  const { port } = await serve(
    '<script>document.title = [typeof port, typeof __halvoranPost].join()</script>',
  );
  // The `srcdoc` frame shares the page's origin, the other has its own, so both kinds of sub-frame
  // are covered.
  const frames = `<iframe srcdoc="<p>"></iframe><iframe src="http://127.0.0.1:${port}/"></iframe>`;
  const page = await show(frames);
  await eventually(() => page.children.map(({ url }) => url)).toContain(`http://127.0.0.1:${port}/`);
  for (const child of page.children) {
    expect(await child.executeJavaScript('[typeof port, typeof __halvoranPost].join()')).toBe(
      'undefined,undefined',
    );
  }

  // A blank frame made by a script is there before anything could be taken away from it.
  await page.executeJavaScript(`
    const blank = document.createElement('iframe');
    document.body.append(blank);
    blank.contentWindow.__halvoranPost?.('{"kind":"request","id":1,"channel":"secret","args":{"length":0}}')`);

  // Now the foreign page is the top frame itself, so being at the top must not be enough to get a
  // bridge.
  await window.loadUrl(`http://127.0.0.1:${port}/`);
  expect(await window.page.mainFrame.executeJavaScript('document.title')).toBe('undefined,undefined');
  window.page.send('secret', 'for the own page only');
  expect(heard).not.toHaveBeenCalled();
});

test('a message names the document it came from, and that document ends with a reload', async () => {
  const events: MessageEvent[] = [];
  const stop = shell.messaging.on('hello', (event) => events.push(event));
  onTestFinished(stop);
  await show(`<script>port.send('hello')</script>`);
  await show(`<script>port.on('greeting', (name) => { document.title = name }); port.send('hello')</script>`);
  await eventually(() => events).toHaveLength(2);
  // One frame showed both documents in turn; the second `show` ended the first document, and only
  // its signal has fired.
  expect(events.map(({ documentGone }) => documentGone.aborted)).toEqual([true, false]);
  events[0]?.reply('greeting', 'the old one');
  events[1]?.reply('greeting', 'the new one');
  const title = () => window.page.mainFrame.executeJavaScript('document.title');
  await eventually(title).toBe('the new one');
});

test('a navigation that is cancelled never leaves the machine, and the frame keeps its document', async () => {
  // The page first sends its child elsewhere, then itself. 'localhost' reaches the same machine
  // and port under another origin, so a navigation that slipped through could show up in `asked`.
  const { port, asked } = await serve(`<body><script>
    const child = document.createElement('iframe');
    document.body.append(child);
    child.contentWindow.location = location.origin.replace('127.0.0.1', 'localhost') + '/from-a-child';
    setTimeout(() => { location = location.origin.replace('127.0.0.1', 'localhost') + '/from-itself' }, 50);
  </script>`);
  const targets: string[] = [];
  const stop = window.page.on('willFrameNavigate', ({ targetUrl, preventDefault }) => {
    // Loading the prototype raises this event too, and has to go ahead.
    if (!targetUrl.includes('/from-')) return;
    targets.push(new URL(targetUrl).pathname);
    preventDefault();
  });
  onTestFinished(stop);
  const page = await show(`<iframe src="http://127.0.0.1:${port}/prototype"></iframe>`);
  await eventually(() => targets).toEqual(['/from-a-child', '/from-itself']);
  expect(asked).toEqual(['/prototype']);
  expect(page.children[0]?.url).toBe(`http://127.0.0.1:${port}/prototype`);
});

test('a page in a frame calls nobody outside', async () => {
  const heard = vi.fn();
  // Plays the STUN server: a page that gathers addresses for a call would send it a datagram.
  const datagrams = createSocket('udp4').on('message', heard);
  await new Promise<void>((resolve) => datagrams.bind(0, '127.0.0.1', resolve));
  onTestFinished(() => void datagrams.close());
  const { port } = await serve(`<script>
    const call = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${datagrams.address().port}' }] });
    call.createDataChannel('words');
    call.onicegatheringstatechange = () => { document.title = call.iceGatheringState };
    call.setLocalDescription();
  </script>`);
  const page = await show(`<iframe src="http://127.0.0.1:${port}/"></iframe>`);
  // Waits for the end of gathering, because silence before that would prove nothing.
  await eventually(() => page.children[0]?.executeJavaScript('document.title')).toBe('complete');
  expect(heard).not.toHaveBeenCalled();
});

test('a window that is held open lets its page reload', async () => {
  const heard: string[] = [];
  // Both listeners write into one list, so an unwanted 'closeWanted' breaks the exact comparisons
  // below.
  onTestFinished(window.on('closeWanted', () => heard.push('closeWanted')));
  onTestFinished(window.page.on('consoleMessage', ({ message }) => heard.push(message)));
  window.holdOpen(true);
  // The window is shared, and `afterAll` waits until it has closed.
  onTestFinished(() => window.holdOpen(false));
  const page = await show('<script>onload = () => console.log("loaded")</script>');
  await eventually(() => heard).toEqual(['loaded']);
  // The timer lets this script answer before the reload ends its document, and `void` drops the
  // timer's number.
  await page.executeJavaScript('void setTimeout(() => location.reload())');
  await eventually(() => heard).toEqual(['loaded', 'loaded']);
});

/** Presses a button of a dialog that the program has drawn, once it is there. */
async function press(label: string): Promise<void> {
  // The label goes between single quotes as it is, so it must not contain a quote or a backslash.
  const script = `(() => {
    const button = [...document.querySelectorAll('dialog button')].find(({ textContent }) => textContent === '${label}');
    button?.click();
    return Boolean(button);
  })()`;
  // Tries that find no button change nothing, and the first that finds one clicks it and ends the
  // wait, so there is a single click.
  await eventually(() => window.page.mainFrame.executeJavaScript(script)).toBe(true);
}

test('without a dialog program the window itself asks', async () => {
  await show('');
  const { desktop } = shell;
  mkdirSync(join(dataDirectory, 'projects/app'), { recursive: true });
  writeFileSync(join(dataDirectory, 'projects/notes.txt'), '');

  // Not awaited here, since it settles only after the clicks below. They go from the data folder
  // into 'projects', on into 'app' and back up, so 'projects' is chosen in the end.
  const folder = desktop.showOpenDialog(window, {
    defaultPath: dataDirectory,
    properties: ['openDirectory'],
  });
  await press('projects/');
  await press('app/');
  await press('↑ The folder above');
  // Sends the key to whatever has the focus and answers the text of the element focused
  // afterwards.
  const pressKey = (key: string) =>
    window.page.mainFrame.executeJavaScript(`(() => {
      const options = { key: '${key}', bubbles: true, cancelable: true };
      document.activeElement.dispatchEvent(new KeyboardEvent('keydown', options));
      return document.activeElement.textContent;
    })()`);
  // The letter jumps to the entry that begins with it; retried until the list of the folder above
  // is drawn.
  await eventually(() => pressKey('a')).toBe('app/');
  expect([await pressKey('ArrowUp'), await pressKey('ArrowDown')]).toEqual(['↑ The folder above', 'app/']);
  await press('Choose this folder');
  // The answer is the folder on show, although 'app/' had the focus.
  expect(await folder).toEqual({ canceled: false, filePaths: [join(dataDirectory, 'projects')] });

  const typed = desktop.showOpenDialog(window, { defaultPath: '/', properties: ['openDirectory'] });
  const app = join(dataDirectory, 'projects/app');
  const type = `document.querySelector('dialog input').value = ${JSON.stringify(app)}`;
  // Until the dialog is there the script throws, which counts as an empty answer and is tried
  // again. Once it succeeds, the assignment itself yields the path.
  await eventually(() => window.page.mainFrame.executeJavaScript(type).catch(() => '')).toBe(app);
  await press('Choose this folder');
  expect(await typed).toEqual({ canceled: false, filePaths: [app] });

  const file = desktop.showOpenDialog(window, { defaultPath: join(dataDirectory, 'projects') });
  // A click on a file is the choice, with no button to confirm it.
  await press('notes.txt');
  expect(await file).toEqual({ canceled: false, filePaths: [join(dataDirectory, 'projects/notes.txt')] });

  const nothing = desktop.showOpenDialog(window, {});
  await press('Cancel');
  expect(await nothing).toEqual({ canceled: true, filePaths: [] });

  const answer = desktop.showMessageBox(window, { message: 'Trust it?', buttons: ['Trust', 'No'] });
  await press('No');
  // The answer is the button's position in the list, counted from 0.
  expect(await answer).toBe(1);

  const item = desktop.showContextMenu(window, [{ id: 'copy', label: 'Copy' }]);
  await press('Copy');
  expect(await item).toBe('copy');
});

test('only web addresses are opened outside', async () => {
  await expect(shell.desktop.openExternal('file:///etc/passwd')).rejects.toThrow('Only web addresses');
  // Not an address at all, but something a command could take for an option.
  await expect(shell.desktop.openExternal('--help')).rejects.toThrow('Only web addresses');
});

test('a page that cannot be loaded is an error, and the next one loads', async () => {
  // Compares only the beginning of the message, so any network error of the browser will do.
  await expect(window.loadUrl('http://127.0.0.1:1/')).rejects.toThrow('net::ERR_');
  expect(await (await show('here')).executeJavaScript('document.body.innerText')).toBe('here');
});
