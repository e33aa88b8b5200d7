import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { eventually, gitProject, migratedDatabaseService } from '../builders';
import { startApp } from '.';

/** A site on this machine. Answers its address as a person would type it. */
async function site(answer: RequestListener): Promise<string> {
  const server = createServer(answer);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return `localhost:${(server.address() as AddressInfo).port}`;
}

/** Greets those who have signed in. The place of everything in it is known. */
const greeter: RequestListener = (request, response) => {
  const { pathname, searchParams } = new URL(request.url ?? '', 'http://here');
  if (pathname === '/sign-in') {
    const cookie = `name=${searchParams.get('name')}-${searchParams.get('kind')}; Max-Age=10000`;
    return void response.writeHead(302, { 'set-cookie': cookie, location: '/home' }).end();
  }
  const name = /name=([\w-]+)/.exec(request.headers.cookie ?? '')?.[1];
  response.setHeader('content-type', 'text/html').end(`<!doctype html>
    <title>${name ? `Hello ${name}` : 'Who are you?'}</title>
    <style>body { margin: 0; font: 16px/20px sans-serif } form > * { display: block; height: 40px; width: 200px }</style>
    <form action="/sign-in">
      <input name="name"><select name="kind"><option>guest<option>friend</select><button>Sign in</button>
    </form>`);
};

/** The program with one session open in the window. Starting it again finds all as it was. */
async function withSession() {
  const { path } = await gitProject();
  const records = migratedDatabaseService();
  const dataDirectory = dirname(records.getDb().name);
  const { id: projectId } = records.createProject('Garden', path);
  records.close();
  const app = await startApp({ dataDirectory });
  const sessionId = await app.page.evaluate(async (project) => {
    const { createQuick } = window.desktopApi.sessions;
    const session = await createQuick({ projectId: project, branchName: 'grow-tea', substrate: 'sdk' });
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
  await page.getByRole('textbox', { name: 'Address' }).fill(address);
  await page.keyboard.press('Enter');
  await page.getByRole('tab', { name: 'Who are you?' }).waitFor();

  const picture = page.getByRole('textbox', { name: 'The page' });
  await picture.click({ position: { x: 50, y: 20 } });
  await page.keyboard.type('Ann');
  await picture.click({ position: { x: 50, y: 60 } });
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await picture.click({ position: { x: 50, y: 100 } });
  await page.getByRole('tab', { name: 'Hello Ann-friend' }).waitFor();
  const shown = () => page.getByRole('textbox', { name: 'Address' }).inputValue();
  await eventually(() =>
    page.getByRole('button', { name: 'Back', exact: true }).getAttribute('aria-disabled'),
  ).toBe(null);
  await page.keyboard.press('Alt+ArrowLeft');
  await eventually(shown).toBe(`http://${address}/`);
  await page.keyboard.press('Alt+ArrowRight');
  await eventually(shown).toBe(`http://${address}/home`);

  expect(await app.quit()).toBe(0); // ends with the last browser
  const again = await startApp({ dataDirectory });
  const tabs = () => again.rpc.halvoran.webViewer.list.query({ sessionId });
  await again.page.getByRole('tab', { name: 'Hello Ann-friend' }).waitFor();
  await eventually(tabs).toMatchObject([
    { currentUrl: `http://${address}/home`, state: 'live', loading: false },
  ]);
  await again.kill(); // as well
});
