import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import { insertRow } from '../builders';
import { workspace } from '../builders/workspace';
import { startApp } from '.';
import { axeFaults } from './axeFaults';
import { cutOff } from './cutOff';

const THEMES = ['paper', 'light', 'dark'];
const WIDTHS = [1024, 1440, 2200];

test('everybody can use every screen in every theme, and it fits windows of every width', async () => {
  const { repository, project, databaseService, addSession } = await workspace();
  const { worktreePath } = await addSession('fix-login-for-people-who-forgot-their-password');
  repository.write('README.md', '# Better\n', worktreePath);
  const db = databaseService.getDb();
  const item = {
    project_id: project.id,
    body: 'It **stops** here:\n\n```ts\nreturn true;\n```\n\n|a|b|\n|-|-|\n|1|2|',
  };
  insertRow(db, 'review_items', { ...item, id: 'gate', kind: 'decision', blocking: 1, title: 'Go on?' });
  insertRow(db, 'review_items', { ...item, id: 'finding', kind: 'finding', title: 'A slow query' });
  databaseService.close();
  const { page, rpc } = await startApp({ dataDirectory: dirname(db.name) });
  const idea = { projectId: project.id, entityType: 'idea', title: 'Offline tickets' } as const;
  await rpc.halvoran.tasks.create.mutate(idea);

  const { keyboard } = page;
  const open = page.locator('.screen:not([hidden])');
  const command = async (words: string) => {
    await keyboard.press('Control+k');
    await keyboard.type(`>${words}`);
    await page.getByRole('option', { name: words }).click();
  };
  // How one comes to each, and what is there once it is complete.
  const screens: [name: string, show: () => Promise<unknown>, sight: string][] = [
    [
      'chat',
      () => page.getByRole('navigation', { name: 'Sessions' }).getByText('fix-login').click(),
      'Your own files stay as they are.',
    ],
    ['diff', () => open.getByRole('tab', { name: 'Diff' }).click(), '# Better'],
    ['files', () => open.getByRole('tab', { name: 'Files' }).click(), 'README.md'],
    ['review', () => keyboard.press('Control+r'), 'Go on?'],
    ['finding', () => open.getByText('A slow query').click(), 'return true;'],
    ['backlog', () => keyboard.press('Control+l'), 'Offline tickets'],
    ['card', () => open.getByText('Offline tickets').click(), 'Edit the idea'],
    ['workflows', () => command('Workflows'), 'Idea to approved plan'],
    ['workflow', () => open.getByText('Sprint', { exact: true }).click(), 'Code review'],
    ['agents', () => command('Change how agents work'), 'Run commands'],
    ['settings', () => keyboard.press('Control+,'), 'New sessions start with'],
    ['keys', () => keyboard.press('Control+/'), 'While you write to an agent'],
  ];
  const faults: string[] = [];
  for (const [screen, show, sight] of screens) {
    await show();
    await page.getByText(sight).locator('visible=true').first().waitFor();
    for (const width of WIDTHS) {
      await page.setViewportSize({ width, height: 800 });
      faults.push(...(await cutOff(page)).map((fault) => `${screen} at ${width}: cut off ${fault}`));
    }
    for (const theme of THEMES) {
      await page.evaluate((name) => {
        document.documentElement.className = name;
        document.body.className = name;
      }, theme);
      faults.push(...(await axeFaults(page)).map((fault) => `${screen} in ${theme}: ${fault}`));
    }
  }
  expect(faults).toEqual([]);
}, 60_000); // twelve screens
