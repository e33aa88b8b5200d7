import { copyFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApp } from '../../../test/app';
import { axeFaults } from '../../../test/app/axeFaults';
import { claudeLoginStandIn } from '../../../test/stand-ins/claudeLogin';

async function dropFolder(page: Page, path: string): Promise<void> {
  const devTools = await page.context().newCDPSession(page);
  const data = { items: [], files: [path], dragOperationsMask: 1 };
  // The page gets the events of a drag from outside the window in their natural order, each with
  // the path as the dragged file.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await devTools.send('Input.dispatchDragEvent', { type, x: 300, y: 300, data });
  }
}

test('a person who has nothing yet comes to a signed-in agent, a first project and the first words to it', async () => {
  const { page } = await startApp();
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  const start = page.getByRole('button', { name: /^Start/ });

  await page.getByText('Who signs the commits?').waitFor();
  expect(await axeFaults(page)).toEqual([]);
  await page.getByLabel('Name').fill('Mara Lindqvist');
  // No email address is filled in yet, so this press has to bring the refusal waited for next.
  await press('Save');
  await page.getByText('Enter a valid email address.').waitFor();
  await page.getByLabel('Email address').fill('mara@tidewater.example');
  await press('Save');
  await page.getByText('Commits are signed by').waitFor();
  expect(readFileSync(join(homedir(), '.gitconfig'), 'utf8')).toContain('Mara Lindqvist');

  await page.getByText('npm install -g @anthropic-ai/claude-code').waitFor();
  expect(await start.getAttribute('title')).toBe('Install an agent first.');
  const tools = join(homedir(), '.local/bin');
  mkdirSync(tools, { recursive: true });
  copyFileSync(claudeLoginStandIn(), join(tools, 'claude'));
  await press('Look again');
  await press('Sign in');
  const address = page.getByRole('link', { name: "Sign in on Claude's page" });
  expect(await address.getAttribute('href')).toMatch(/^https:\/\/claude\.ai\/oauth\/authorize/);
  await page.getByLabel("Code from Claude's page").fill('right');
  await press('Sign in');
  await page.getByText('signed in', { exact: true }).waitFor();

  const garden = join(homedir(), 'garden');
  mkdirSync(garden);
  await dropFolder(page, garden);
  await page.getByText('garden has no history yet').waitFor();
  // Dropping a folder must not turn it into a repository by itself; only the press that follows
  // may.
  expect(existsSync(join(garden, '.git'))).toBe(false);
  await press('Begin a history');
  // existsSync looks once and does not wait, so the path has to show on the page first.
  await page.getByText(garden, { exact: true }).waitFor();
  expect(existsSync(join(garden, '.git'))).toBe(true);

  await page.keyboard.press('Enter');
  await page.getByLabel('What should be done?').waitFor();
});
