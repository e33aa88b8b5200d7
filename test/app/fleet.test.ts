/*
 * Shows the application a made-up fleet and checks that it lists the workers, starts new ones and
 * lets one talk with them. Two channels feed it: a registry file, which the test rewrites while
 * the program runs, and a small HTTP server that takes the commands. The server records each call
 * in an array shared with the test, and what a worker is told comes back when its output is read.
 * Quitting comes last, since it must lead to a final command.
 */
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { eventually, gitProject, migratedDatabaseService, temporaryFolder } from '../builders';
import { startApp } from '.';
import { axeFaults } from './axeFaults';

const TOKEN = 'made-up-token';

/** Takes the commands to a fleet whose workers say back what they are told. */
async function fleetBridge() {
  const calls: { name: string; arguments: Record<string, string> }[] = [];
  const heard: string[] = [];
  // These are functions because fleet_read has to give what was heard up to the moment of the
  // call. Commands without an entry are answered with "done".
  const answer: Record<string, () => string> = {
    fleet_spawn: () => 'worker=w1 pane=p1 model=m [pane]',
    fleet_state: () => 'w1 backend=pane state=working',
    fleet_read: () => heard.join('\n') || '(empty)',
  };
  const server = createServer(async (request, response) => {
    let text = '';
    for await (const chunk of request) text += chunk;
    const { id, params } = JSON.parse(text);
    const isKnown = request.headers.authorization === `Bearer ${TOKEN}`;
    // A wrong token or path is answered with 401, but the call is recorded all the same.
    response.statusCode = isKnown && request.url === '/mcp/v1/sessions/s1' ? 200 : 401;
    calls.push(params);
    // A new worker is told something as its task and a running one as text. Both are kept, so the
    // first task also comes back as an echo.
    const said = params.arguments.task ?? params.arguments.text;
    if (said) heard.push(`I heard: ${said}`);
    const result = { content: [{ type: 'text', text: answer[params.name]?.() ?? 'done' }] };
    response
      .setHeader('content-type', 'application/json')
      .end(JSON.stringify({ jsonrpc: '2.0', id, result }));
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose a free port, and the address below is known only once the server
  // listens.
  await new Promise((resolve) => server.once('listening', resolve));
  onTestFinished(() => void server.close());
  const token = join(temporaryFolder(), 'token');
  // The program gets the path of the token in its environment and not the token. The file can be
  // read by its owner alone.
  writeFileSync(token, TOKEN, { mode: 0o600 });
  const env = {
    OMP_BRIDGE_URL: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    OMP_BRIDGE_TOKEN_FILE: token,
    OMP_BRIDGE_SESSION_ID: 's1',
  };
  return { calls, env };
}

test("OMP's fleet is shown, gets a worker, and one can talk with a worker", async () => {
  const { calls, env } = await fleetBridge();
  const registry = join(temporaryFolder(), 'fleet.json');
  const seenAt = new Date().toISOString();
  const worker = {
    ...{ id: 'w0', paneId: 'p', workspaceId: 'w', backend: 'pane', model: 'zai/glm', task: 'secret' },
    ...{ label: 'harbour', status: 'working', spawnedAt: seenAt, lastSeenAt: seenAt, leaseExpiresAt: seenAt },
    lastOutput: 'secret',
  };
  // Replaces the whole registry, so a second call while the application runs looks like a change
  // made by the fleet.
  const write = (...workers: unknown[]) =>
    writeFileSync(registry, JSON.stringify({ version: 1, savedAt: seenAt, workers }));
  write(worker);
  const records = migratedDatabaseService();
  const dataDirectory = dirname(records.getDb().name);
  records.createProject('Garden', (await gitProject()).path);
  records.close();
  const settings = { veskMode: true, agentProviderAccess: { claude: true, codex: false, omp: true } };
  writeFileSync(join(dataDirectory, 'config.json'), JSON.stringify(settings));
  const app = await startApp({ dataDirectory, env: { ...env, OMP_FLEET_REGISTRY_PATH: registry } });
  const { page } = app;

  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('button', { name: 'See what runs' }).click();
  const fleet = page.getByRole('region', { name: "OMP's fleet" });
  await fleet.getByRole('cell', { name: 'harbour' }).waitFor();
  expect(await axeFaults(page)).toEqual([]);
  // A number where a string belongs makes the whole file invalid. The window must name the exact
  // place and show no rows, not even those from before.
  write({ ...worker, label: 7 });
  await fleet.getByText('workers[0].label: expected string').waitFor();
  expect(await fleet.getByRole('cell').count()).toBe(0);

  await fleet.getByRole('textbox', { name: 'Its task' }).fill('Count the boats');
  await fleet.getByRole('button', { name: 'Start a worker' }).click();
  await page.getByText('The fleet has a new worker.').first().waitFor();
  const [command] = calls;
  expect(command).toMatchObject({ name: 'fleet_spawn', arguments: { task: 'Count the boats' } });
  // One command leaves two lines in the audit log, and neither may contain the text of the task.
  const written = app.output.split('\n').filter((line) => line.includes('[OmpAudit]'));
  expect(written).toHaveLength(2);
  expect(written.join()).not.toContain('boats');

  await fleet.getByRole('textbox', { name: 'Its task' }).fill('Grow tea');
  await fleet.getByRole('button', { name: 'Start and talk with it' }).click();
  // Narrows the search to the screen that is shown, since a hidden one can remain in the document.
  const open = page.locator('.screen:not([hidden])');
  await open.getByText('I heard: Grow tea').waitFor();
  await open.locator('.composer-in textarea').fill('And water it');
  await page.keyboard.press('Enter');
  await open.getByText('I heard: And water it').waitFor();
  await app.quit();
  // The worker that was started for the talk must not outlive the program, so the last command the
  // server gets is the one that ends it.
  await eventually(() => calls.at(-1)?.name).toBe('fleet_kill');
});
