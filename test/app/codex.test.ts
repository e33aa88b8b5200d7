import { existsSync, mkdirSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { agentEnvironment, installedCodex, signInToCodex } from '../agents';
import { gitProject, migratedDatabaseService } from '../builders';
import { answersToolCall, type ScriptedBlock, scriptedModel } from '../model/scriptedModel';
import { startApp } from '.';

test('a person talks with Codex, allows what it asks for, and goes on after a restart', async () => {
  const { path } = await gitProject();
  const input = {
    cmd: 'touch tea.txt',
    sandbox_permissions: 'require_escalated',
    justification: 'Tea needs a file.',
  };
  const plant: ScriptedBlock[] = [{ type: 'tool', name: 'exec_command', input }];
  const model = await scriptedModel((request) => {
    if (JSON.stringify(request.body.input).includes('Water it')) return 'It is wet.';
    return answersToolCall(request) ? 'It grows.' : plant;
  });
  const records = migratedDatabaseService();
  const dataDirectory = dirname(records.getDb().name);
  records.createProject('Garden', path);
  records.close();
  // Where the settings tell people to install it.
  mkdirSync(join(dataDirectory, 'codex'));
  const packages = installedCodex().executablePath.replace(/node_modules.*/, 'node_modules');
  symlinkSync(packages, join(dataDirectory, 'codex/node_modules'));
  signInToCodex(model.url, homedir());
  const start = () => startApp({ dataDirectory, env: agentEnvironment(model.url, homedir()) });

  const app = await start();
  const { page } = app;
  const dialog = page.getByRole('dialog');
  await page
    .getByRole('button', { name: /^Start something new/ })
    .first()
    .click();
  await dialog.getByRole('button', { name: /^Agent/ }).click();
  await page.getByRole('menuitemradio', { name: 'Codex', exact: true }).click();
  await dialog.getByRole('textbox').fill('Plant tea');
  await page.keyboard.press('Enter');
  await page.getByText('Tea needs a file.').first().waitFor();
  await page.getByRole('button', { name: /Allow/ }).first().click();
  await page.getByText('It grows.').first().waitFor();
  expect(existsSync(join(path, 'worktrees/plant-tea/tea.txt'))).toBe(true);
  await app.quit();

  const next = await start();
  const field = next.page.getByRole('textbox', { name: /^Message Codex/ });
  await field.fill('Water it');
  await next.page.keyboard.press('Enter');
  await next.page.getByText('It is wet.').first().waitFor();
  expect(JSON.stringify(model.requests.at(-1)?.body.input)).toMatch(/Plant tea.*It grows.*Water it/);
}, 120_000);
