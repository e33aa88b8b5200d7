/*
 * Runs two agents, OMP and Pi, inside the program against a scripted model and checks that a
 * conversation outlives the process that held it. One test talks through the chat and restarts the
 * whole program; the other works in the agent's own terminal, closes the agent there and opens it
 * again. Both write a project and a config.json first, then start the program on that directory.
 * What the model is sent tells whether the history came along.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { ompEnvironment, piEnvironment, piExecutable } from '../agents';
import { eventually, gitProject, migratedDatabaseService } from '../builders';
import { answersToolCall, scriptedModel } from '../model/scriptedModel';
import { startApp } from '.';

/** The rows of the open conversation, as a person reads them. */
const rows = async (page: Page) =>
  (await page.locator('.screen:not([hidden]) .chat .row').allInnerTexts()).map((text) =>
    text.replace(/\s+/g, ' ').trim(),
  );

test('a person talks to OMP, allows what it asks for, and goes on after a restart', async () => {
  const { path } = await gitProject();
  const model = await scriptedModel((request) => {
    const said = JSON.stringify(request.body.messages);
    // The second message gets its proper answer only if the first answer is in the same request. A
    // conversation that began from nothing after the restart would show "What was it?" and the
    // test would time out.
    if (said.includes('And water')) return said.includes('It grows') ? 'It is wet.' : 'What was it?';
    return answersToolCall(request)
      ? 'It grows.'
      : [{ type: 'tool', name: 'bash', input: { command: 'touch tea.txt' } }];
  });
  // Project and settings must be on disk before the start, since the test hands over nothing but
  // the directory and the environment.
  const records = migratedDatabaseService();
  const dataDirectory = dirname(records.getDb().name);
  records.createProject('Garden', path);
  records.close();
  const settings = { agentProviderAccess: { claude: false, codex: false, omp: true } };
  writeFileSync(join(dataDirectory, 'config.json'), JSON.stringify(settings));
  const env = ompEnvironment(model.url, homedir());
  const first = await startApp({ dataDirectory, env });

  await first.page
    .getByRole('button', { name: /^Start something new/ })
    .first()
    .click();
  await first.page.getByRole('dialog').getByRole('textbox').fill('Grow tea');
  await first.page.keyboard.press('Enter');
  const ask = first.page.locator('.ask-card.live');
  await ask.getByText('touch tea.txt').waitFor({ timeout: 60_000 });
  // A key pressed too early is ignored, so it is pressed again on each try until the card is gone.
  await eventually(async () => {
    await first.page.keyboard.press('Alt+1'); // counts once the answers could be read
    return ask.count();
  }).toBe(0);
  await first.page.getByText('It grows.').waitFor({ timeout: 30_000 });
  // One row each for the message, the command and the answer. The same three must come back after
  // the restart, followed by the two new ones.
  const before = [
    expect.stringMatching(/Grow tea$/),
    expect.stringMatching(/^Ran touch tea\.txt/),
    'It grows.',
  ];
  await eventually(() => rows(first.page)).toEqual(before);
  // The first program has to be gone before another one opens the same data directory.
  await first.quit();

  const { page } = await startApp({ dataDirectory, env });
  await page
    .getByRole('button', { name: /Grow tea/ })
    .first()
    .click();
  await page.locator('.screen:not([hidden]) .composer-in textarea').fill('And water it');
  await page.keyboard.press('Enter');
  await page.getByText('It is wet.').waitFor({ timeout: 60_000 });
  const after = [...before, expect.stringMatching(/And water it$/), 'It is wet.'];
  await eventually(() => rows(page)).toEqual(after);
}, 180_000); // the program twice, and the machine may be busy

test.each([
  ['OMP', 'omp', ompEnvironment],
  ['Pi', 'pi', piEnvironment],
])(
  '%s is closed in its terminal, and goes on with the conversation when that opens again',
  async (name, provider, environment) => {
    const { path } = await gitProject();
    const model = await scriptedModel(({ body }) =>
      JSON.stringify(body.messages).includes('Water it') ? 'It is wet.' : 'It grows.',
    );
    const records = migratedDatabaseService();
    const dataDirectory = dirname(records.getDb().name);
    records.createProject('Garden', path);
    records.close();
    // The provider of the row becomes the key, so for Pi this is claude and codex off, pi on.
    const agentProviderAccess = { claude: false, codex: false, [provider]: true };
    writeFileSync(
      join(dataDirectory, 'config.json'),
      JSON.stringify({ agentProviderAccess, veskMode: true }),
    );
    mkdirSync(join(homedir(), '.omp/agent'), { recursive: true });
    writeFileSync(join(homedir(), '.omp/agent/config.yml'), 'setupVersion: 1\n');
    const env = environment(model.url, homedir());
    // Puts the folder of the Pi executable in front of the others, so that a search of PATH comes
    // to it first.
    env['PATH'] = `${dirname(piExecutable())}${delimiter}${env['PATH']}`;
    const { page } = await startApp({ dataDirectory, env });
    await page
      .getByRole('button', { name: /^Start something new/ })
      .first()
      .click();
    const dialog = page.getByRole('dialog');
    await dialog.getByRole('button', { name: /^Agent/ }).click();
    await page.getByRole('menuitemradio', { name: `${name} in its terminal`, exact: true }).click();
    await dialog.getByRole('textbox').fill('Plant tea');
    await page.keyboard.press('Enter');
    const screen = page.locator('.screen:not([hidden]) .xterm');
    await screen.getByText('Plant tea').waitFor();
    // Waits for a second place on the terminal that shows the answer; one alone is not enough.
    await screen.getByText('It grows.').nth(1).waitFor();
    // The click gives the terminal the focus. Without it Control+D, and further down the typed
    // message, could go elsewhere on the page.
    await screen.click();
    await page.keyboard.press('Control+D');
    await page.getByRole('button', { name: 'Open it' }).waitFor();
    await page.getByRole('button', { name: 'Open it' }).click();
    await screen.getByText('Plant tea').waitFor();
    await screen.click();
    await page.keyboard.type('Water it');
    await page.keyboard.press('Enter');
    await screen.getByText('It is wet.').waitFor();
    // The model says "It is wet." to any request with "Water it", so the screen alone doesn't
    // prove that the conversation went on. The last request does: it must hold the old message,
    // its answer and the new message, in this order. JSON.stringify escapes line breaks, so the
    // dots can match across all of it.
    expect(JSON.stringify(model.requests.at(-1)?.body.messages)).toMatch(/Plant tea.*It grows.*Water it/);
  },
  120_000,
);
