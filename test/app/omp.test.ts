import { writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { ompEnvironment } from '../agents';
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
    if (said.includes('And water')) return said.includes('It grows') ? 'It is wet.' : 'What was it?';
    return answersToolCall(request)
      ? 'It grows.'
      : [{ type: 'tool', name: 'bash', input: { command: 'touch tea.txt' } }];
  });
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
  await eventually(async () => {
    await first.page.keyboard.press('Alt+1'); // counts once the answers could be read
    return ask.count();
  }).toBe(0);
  await first.page.getByText('It grows.').waitFor({ timeout: 30_000 });
  const before = [
    expect.stringMatching(/Grow tea$/),
    expect.stringMatching(/^Ran touch tea\.txt/),
    'It grows.',
  ];
  await eventually(() => rows(first.page)).toEqual(before);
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
