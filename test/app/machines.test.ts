import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import { eventually, gitProject, migratedDatabaseService } from '../builders';
import { sshServer } from '../stand-ins/sshServer';
import { axeFaults } from './axeFaults';
import { startApp } from './index';

test('another machine is checked, opened in a terminal, and remembered when it is off', async () => {
  const { env, countTerminals, switchOff } = await sshServer();
  const records = migratedDatabaseService();
  records.createProject('Shop', (await gitProject()).path);
  records.close();
  const dataDirectory = dirname(records.getDb().name);
  const app = await startApp({ dataDirectory, env, isDevelopmentBuild: true });
  const { page } = app;
  const { hosts, config } = app.rpc.halvoran;
  // Refused until the update below turns agents on.
  const notYet = await hosts.add.mutate({ label: 'Box', sshTarget: 'box' });
  expect(notYet).toMatchObject({ ok: false, error: 'feature_disabled' });
  await config.update.mutate({ agents: { enabled: true } });

  const openScreen = async () => {
    await page.getByRole('button', { name: 'Settings' }).click();
    await page.getByRole('button', { name: 'See what runs' }).click();
  };
  await openScreen();
  await page.getByRole('button', { name: 'Add a machine' }).click();
  // ssh would take a target that starts with a dash as an option, and ProxyCommand names a command
  // to run, so the form must turn it down.
  await page.getByRole('textbox', { name: 'Where ssh finds it' }).fill('-oProxyCommand=x');
  await page.keyboard.press('Enter');
  await page.getByText('no name or address that ssh could connect to').waitFor();
  await page.getByRole('textbox', { name: 'Where ssh finds it' }).fill('box');
  await page.keyboard.press('Enter');
  const row = page.getByRole('row', { name: /^box/ });
  await row.getByRole('img', { name: 'git: fine' }).waitFor();
  await row.getByText('Checked:').waitFor();
  expect(await axeFaults(page)).toEqual([]);

  await row.getByRole('button', { name: 'Open a terminal' }).click();
  const terminal = page.getByRole('dialog', { name: 'Terminal on box' });
  await terminal.locator('.xterm-helper-textarea').waitFor({ state: 'attached' });
  await eventually(countTerminals).toBe(1);
  // The size comes out as, say, 24x80 at the start of a line, which the echo of the typed command
  // can't match. After that cat -v holds the terminal and prints Escape as ^[.
  await page.keyboard.type('stty size | tr " " x; cat -v\n');
  await terminal.getByText(/^\d+x\d+/).waitFor();
  await page.keyboard.press('Escape'); // belongs to the program there
  await terminal.getByText('^[').waitFor();
  await page.reload();
  // A reload must not leave a terminal open on the other machine.
  await eventually(countTerminals).toBe(0);

  await switchOff();
  await openScreen();
  await page.getByRole('button', { name: 'Check again' }).click();
  await row.getByText('Not reachable. ').waitFor();
  // The result of the earlier check stays on show though the machine is off.
  await row.getByRole('img', { name: 'git: fine' }).waitFor();
});
