/*
 * Drives the browser tabs of the running program from its own window, against small sites that the
 * tests serve on this machine. Two tests make a project and a session first and then open a tab by
 * hand; in the third a scripted model makes an agent open and read one. A web page appears as a
 * textbox called “The page”, in which the tests click by position, so the layout of the served
 * HTML and the click positions belong together. What happened is read from tab titles, the address
 * field, the saved file, the program's rpc and the tool results that the model is sent.
 */
import { readFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { eventually, gitProject, migratedDatabaseService } from '../builders';
import { startApp } from '.';
import { agentAtWork } from './agentAtWork';
import { axeFaults } from './axeFaults';

/** A site on this machine. Answers its address as a person would type it. */
async function site(answer: RequestListener): Promise<string> {
  const server = createServer(answer);
  // Port 0 lets the system choose a free port. The number is known only once the server listens,
  // so the address below may not be read before this has resolved.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    // A server that closes still waits for the connections that are open, and a browser likes to
    // keep one. Cutting them first lets the server really end with the test.
    server.closeAllConnections();
    server.close();
  });
  return `localhost:${(server.address() as AddressInfo).port}`;
}

/** Greets those who have signed in. The place of everything in it is known. */
const greeter: RequestListener = (request, response) => {
  // The request carries just a path and a query, which URL cannot parse without a base. The host
  // given here is not used for anything.
  const { pathname, searchParams } = new URL(request.url ?? '', 'http://here');
  if (pathname === '/sign-in') {
    // Ann who picks “friend” gets name=Ann-friend. Max-Age makes the cookie outlast the browser;
    // without it the cookie would end with the browser's session, and nobody would be signed in
    // after the restart.
    const cookie = `name=${searchParams.get('name')}-${searchParams.get('kind')}; Max-Age=10000`;
    return void response.writeHead(302, { 'set-cookie': cookie, location: '/home' }).end();
  }
  // The hyphen in the pattern keeps both halves, so Ann-friend is taken whole. Without a cookie
  // the name is undefined and the title asks who is there.
  const name = /name=([\w-]+)/.exec(request.headers.cookie ?? '')?.[1];
  // The style stacks field, choice, button and link from the upper left corner, each 200 wide and
  // about 40 high. Clicks at y 20, 60, 100 and 130 therefore meet them in that order. Whoever
  // changes the sizes or the order here must change those positions too.
  response.setHeader('content-type', 'text/html').end(`<!doctype html>
    <title>${name ? `Hello ${name}` : 'Who are you?'}</title>
    <style>body { margin: 0; font: 16px/20px sans-serif } form > * { display: block; height: 40px; width: 200px }</style>
    <form action="/sign-in">
      <input name="name"><select name="kind"><option>guest<option>friend</select><button>Sign in</button>
      <a href="/terms" target="_blank">Terms</a>
    </form>`);
};

/** The program with one session open in the window. Starting it again finds all as it was. */
async function withSession() {
  const { path } = await gitProject();
  const records = migratedDatabaseService();
  // The database names its own file, and the folder around it becomes the program's data
  // directory. That is how the project made here is found by the program.
  const dataDirectory = dirname(records.getDb().name);
  const { id: projectId } = records.createProject('Garden', path);
  // Closed before the program starts, so that the two do not hold the same database open at once.
  records.close();
  const app = await startApp({ dataDirectory });
  // The function runs inside the page and sees nothing of this scope, so the project's id has to
  // be handed over as an argument.
  const sessionId = await app.page.evaluate(async (project) => {
    const { createQuick } = window.desktopApi.sessions;
    const session = await createQuick({ projectId: project, branchName: 'grow-tea', substrate: 'sdk' });
    // A session that could not be made gives an empty id instead of an error here. The click on
    // its name below then finds nothing and fails the test.
    return (session.success && session.data?.sessionId) || '';
  }, projectId);
  await app.page.getByRole('navigation', { name: 'Sessions' }).getByText('grow-tea').click();
  return { app, dataDirectory, sessionId };
}

test('a page takes clicks and keys, and is there again after a restart, still signed in', {
  timeout: 120_000,
}, async () => {
  const address = await site(greeter);
  const { app, dataDirectory, sessionId } = await withSession();
  const { page } = app;
  await page.getByRole('button', { name: 'Add a tab' }).click();
  await page.getByRole('menuitem', { name: 'New browser tab' }).click();
  // An address of the wrong kind is refused with a reason, and what was typed stays in the field,
  // where it can be mended.
  await page.getByRole('textbox', { name: 'Address' }).fill('file:///etc/hosts');
  await page.keyboard.press('Enter');
  await page.getByText('Only addresses with http').first().waitFor();
  expect(await page.getByRole('textbox', { name: 'Address' }).inputValue()).toBe('file:///etc/hosts');
  await page.getByRole('textbox', { name: 'Address' }).fill(address);
  await page.keyboard.press('Enter');
  await page.getByRole('tab', { name: 'Who are you?' }).waitFor();

  const picture = page.getByRole('textbox', { name: 'The page' });
  await picture.click({ position: { x: 50, y: 20 } });
  await page.keyboard.type('Ann');
  await picture.click({ position: { x: 50, y: 60 } });
  // The click has opened the choice, which begins at “guest”. One step down and Enter take
  // “friend”, so the title awaited below proves that letters, arrow keys and clicks have all
  // reached the page.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await picture.click({ position: { x: 50, y: 100 } });
  await page.getByRole('tab', { name: 'Hello Ann-friend' }).waitFor();
  const shown = () => page.getByRole('textbox', { name: 'Address' }).inputValue();
  // The attribute goes away once there is a page to go back to. Pressing the keys sooner could be
  // too early for the step back to do anything.
  await eventually(() =>
    page.getByRole('button', { name: 'Back', exact: true }).getAttribute('aria-disabled'),
  ).toBe(null);
  await page.keyboard.press('Alt+ArrowLeft');
  // Signing in only redirects and leaves no stop of its own in the history, so one step back from
  // /home leads to the first page.
  await eventually(shown).toBe(`http://${address}/`);
  await page.keyboard.press('Alt+ArrowRight');
  await eventually(shown).toBe(`http://${address}/home`);

  const link = { x: 10, y: 130 };
  await picture.click({ position: link, button: 'right' });
  await page.getByRole('button', { name: 'Copy link address' }).click();
  await picture.click({ position: { x: 50, y: 20 } });
  // The focus lies in the field of the web page at this moment. The key must still reach the
  // program and open its dialog.
  await page.keyboard.press('Control+n');
  await page.getByRole('dialog').waitFor(); // ours, not the page's
  await page.keyboard.press('Escape');
  await picture.click({ position: link });
  // The link asks for a new tab, and that tab is in front now. The site answers /terms with the
  // same title as /home, so the address is what tells the two apart, here and after the closing.
  await eventually(shown).toBe(`http://${address}/terms`);
  await page.getByRole('button', { name: 'Close “Hello Ann-friend”' }).click();
  await eventually(shown).toBe(`http://${address}/home`);

  expect(await app.quit()).toBe(0); // ends with the last browser
  const again = await startApp({ dataDirectory });
  const tabs = () => again.rpc.halvoran.webViewer.list.query({ sessionId });
  await again.page.getByRole('tab', { name: 'Hello Ann-friend' }).waitFor();
  // The list must match in length too: one tab, the one that was left open. The tab closed before
  // the restart may not come back.
  await eventually(tabs).toMatchObject([
    { currentUrl: `http://${address}/home`, state: 'live', loading: false },
  ]);
  await again.kill(); // as well
});

test('a page hears from the window it has opened, and gives the person a file', {
  timeout: 120_000,
}, async () => {
  // The first page opens the second as a window. The second sends “Hello” to its opener, which
  // makes that its title, and then closes itself. It works only if the new tab keeps its tie to
  // the one that opened it.
  const pages: Record<string, string> = {
    '/': `<title>Who are you?</title><button onclick="window.open('/sign-in')">Sign in</button>
      <script>onmessage = ({ data }) => (document.title = data)</script>`,
    '/sign-in': `<title>Sign in</title><button onclick="opener.postMessage('Hello', '*'); window.close()">I am Ann</button>`,
  };
  const address = await site((request, response) => {
    const isFile = request.url === '/tickets.csv';
    // This header makes the browser treat the answer as a download instead of showing it as a
    // page.
    if (isFile) response.setHeader('content-disposition', 'attachment');
    // The button fills the whole page, so a click in the middle of the picture, with no position
    // given, is sure to hit it.
    const style = '<!doctype html><style>button { position: fixed; inset: 0; width: 100% }</style>';
    response.setHeader('content-type', isFile ? 'text/csv' : 'text/html');
    response.end(isFile ? 'ticket,price' : style + pages[request.url ?? '']);
  });
  const { page } = (await withSession()).app;
  await page.getByRole('button', { name: 'Add a tab' }).click();
  await page.getByRole('menuitem', { name: 'New browser tab' }).click();
  const bar = page.getByRole('textbox', { name: 'Address' });
  await bar.fill(address);
  await bar.press('Enter');
  await page.getByRole('tab', { name: 'Who are you?' }).waitFor();
  const picture = page.getByRole('textbox', { name: 'The page' });
  await picture.click();
  // The opened window has become a tab and is in front. The same picture therefore shows the
  // second page now, and the next click lands on its button.
  await page.getByRole('tab', { name: 'Sign in', selected: true }).waitFor();
  await picture.click();
  // The new title proves that the message arrived, and the selection that the opener came to the
  // front again when the other tab closed.
  await page.getByRole('tab', { name: 'Hello', selected: true }).waitFor();
  expect(await page.getByRole('tab', { name: 'Sign in' }).count()).toBe(0);

  await bar.fill(`${address}/tickets.csv`);
  await bar.press('Enter');
  await page.getByRole('button', { name: 'Save it' }).click();
  // The program must share the home folder of the test, since the file is looked for under it, and
  // the message has to name this very path.
  const saved = join(homedir(), 'Downloads/tickets.csv');
  await page.getByText(`Saved as ${saved}.`, { exact: true }).waitFor();
  expect(readFileSync(saved, 'utf8')).toBe('ticket,price');
});

/** The agent's next step follows from what the person asked last, and from what it has heard since. */
test('an agent reads its own tab freely, and asks once a person has used it', {
  timeout: 180_000,
}, async () => {
  const address = await site((_, response) =>
    response
      .setHeader('content-type', 'text/html')
      .end('<!doctype html><title>Deliveries</title><button>Send again</button> Nine are late.'),
  );
  const heard: string[] = [];
  const tool = (name: string, input: Record<string, unknown>) => [
    { type: 'tool' as const, name: `mcp__halvoran__halvoran_web_${name}`, input },
  ];
  const { page, rpc, say } = await agentAtWork(({ body }) => {
    const said = JSON.stringify(body.messages);
    // The model is sent the whole conversation each time, so what matters is which of the three
    // marks stands last. A mark that is missing has the place -1. After a second “Read the page”
    // the older tool result stands before it, and the tool is called again; once the new result is
    // in, that one stands last and the turn ends.
    const [latest] = ['Open the page', 'Read the page', 'tool_result']
      .map((words) => ({ words, at: said.lastIndexOf(words) }))
      .toSorted((a, b) => b.at - a.at);
    if (!latest || latest.at < 0) return 'done';
    if (latest.words === 'Open the page') {
      return tool('open', { url: `http://${address}`, wait_for_load: true });
    }
    if (latest.words === 'Read the page') {
      // The id of the tab, 36 characters long, is taken from what the opening has answered. The
      // pattern skips whatever quotes and backslashes the nested JSON has put between the name and
      // the value.
      const tabId = /tabId\W+([\w-]{36})/.exec(said)?.[1];
      return tool('read', { tab_id: tabId, include: ['text'], reason: 'I want to count them.' });
    }
    // Kept from the last result onwards, so that an expectation on one answer cannot be met by
    // text from an earlier one.
    heard.push(said.slice(latest.at));
    return 'done';
  });
  // Agents may look but not act. What is tried below is the reading alone.
  await rpc.config.update.mutate({ webViewer: { agentObserve: true, agentDrive: false } });
  await page.getByRole('navigation', { name: 'Sessions' }).getByText('grow-tea').click();

  await say('Open the page');
  // The count is awaited before more is said, so that each request is answered before the next one
  // begins.
  await eventually(() => heard.length).toBe(1);
  await say('Read the page');
  await eventually(() => heard.length).toBe(2);
  expect(heard[1]).toContain('Nine are late.');

  await page.getByRole('tab', { name: 'Deliveries' }).click();
  // A click on an empty part of the page, away from its button. It counts as use by a person and
  // changes nothing on the page; from here on the agent has to ask.
  await page.getByRole('textbox', { name: 'The page' }).click({ position: { x: 300, y: 200 } });
  await say('Read the page');
  const sheet = page.getByRole('tabpanel', { name: 'Deliveries' });
  await sheet.getByRole('button', { name: 'Keep it out' }).click();
  await eventually(() => heard.length).toBe(3);
  // A refusal reaches the agent as the result of its tool, so its turn ends in the usual way.
  expect(heard[2]).toContain('consent_denied');

  // The refusal held for that one request: the same words bring the question up again, and this
  // time it is granted.
  await say('Read the page');
  await sheet.getByRole('button', { name: 'Let it' }).click();
  await eventually(() => heard.length).toBe(4);
  expect(heard[3]).toContain('Nine are late.');
  // The sign appears once the reading is allowed. The check for accessibility comes before it is
  // stopped, so that it covers the sign as well.
  await page.getByRole('img', { name: 'Agents may watch' }).waitFor();
  expect(await axeFaults(page)).toEqual([]);
  await page.getByRole('button', { name: 'Stop it' }).click();
  await page.getByRole('img', { name: 'Agents may watch' }).waitFor({ state: 'detached' });
});
