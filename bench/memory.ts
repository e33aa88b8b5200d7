/** What resting chats and open terminals cost in memory, beside browser tabs that show next to nothing. */
import { setTimeout as wait } from 'node:timers/promises';
import { chromium, type Page } from 'playwright-core';
import type { DatabaseService } from '../main/src/database';
import { findBrowser } from '../scripts/browser.mjs';
import { installedClaude } from './tools/claude';
import { report } from './tools/measure';
import { grownBy, type Memory, memoryOf, type RunningProcess, startedProcesses } from './tools/memory';
import { measureProgram } from './tools/program';

/**
 * Reads the memory of running processes before and after an act and keeps the growth, first for
 * tabs of a bare browser, then for chats in the running program. The tabs come first, and their
 * browser is closed before the program starts. In the program, chats are created through the
 * page's own API and then visited one by one to open a terminal. Both snapshots there follow a
 * rest of the same length, so that they meet the program in the same quiet state.
 */
const CHATS = 12;
const CHATS_PER_TAB = 2;
const SETTLING_MS = 8000;
/** The browser and the program clean up once they have been quiet for a while. */
const RESTING_MS = 35_000;

const tabs = await measureTabs(CHATS / CHATS_PER_TAB);
await measureProgram({ prepare: makeProject }, async ({ page }, projectId) => {
  await wait(RESTING_MS);
  const before = ownMemory();
  await startChats(page, projectId);
  await openTerminals(page);
  await wait(RESTING_MS);
  const { own, files } = grownBy(before, ownMemory());
  const what = `memory of ${CHATS} resting chats with a terminal each, against ${CHATS / CHATS_PER_TAB} browser tabs`;
  report(`${what}, with the files that are mapped`, own + files, tabs.own + tabs.files, 1, 'MB');
  report('the same without them', own, tabs.own, 1, 'MB');
});
process.exit();

function makeProject(records: DatabaseService, repository: string): number {
  return records.createProject('Bench', repository).id;
}

/** All that the program has started, but for the agents and the person's shells. */
function ownMemory(): Memory {
  // A shell is told by its first word: /bin/zsh -l and bash match, while node run.sh does not,
  // since the pattern cannot cross the space.
  const isOwn = ({ command }: RunningProcess) =>
    !command.startsWith(installedClaude()) && !/^\S*sh( |$)/.test(command);
  return memoryOf(startedProcesses().filter(isOwn));
}

async function startChats(page: Page, projectId: number): Promise<void> {
  // The function below runs inside the page and sees nothing of this module, so both numbers
  // travel as its argument.
  const request = [projectId, CHATS] as const;
  await page.evaluate(async ([project, chats]) => {
    const { sessions, panels } = window.desktopApi;
    for (let chat = 0; chat < chats; chat++) {
      const branchName = `chat-${chat}`;
      const made = await sessions.createQuick({ projectId: project, branchName, substrate: 'sdk' });
      const sessionId = (made.success && made.data?.sessionId) || '';
      const panel = await panels.create({ sessionId, type: 'claude' });
      // Not awaited, so the chats can answer side by side; openTerminals waits for the answer of
      // each.
      void panels.continue((panel.success && panel.data?.id) || '', 'Tell a story.');
    }
  }, request);
}

async function openTerminals(page: Page): Promise<void> {
  const screen = page.locator('.xterm:visible');
  for (let chat = 0; chat < CHATS; chat++) {
    // Without exact, chat-1 would also find chat-10 and chat-11, and the click would fail on
    // several matches.
    const name = page.getByText(`chat-${chat}`, { exact: true });
    await page.locator('.rail .item').filter({ has: name }).click();
    await page.getByRole('log', { name: 'Conversation' }).getByText('Done.').waitFor();
    await page.getByRole('button', { name: 'Add a tab' }).click();
    await page.getByRole('menuitem', { name: 'New terminal' }).click();
    // Waits for the sign of a prompt, so that the command is typed to a shell that is ready.
    await screen.filter({ hasText: /[$#%]/ }).waitFor();
    await page.keyboard.type('seq 1000\n');
    await screen.filter({ hasText: '1000' }).waitFor();
  }
}

/** What so many more of them take in a browser that has one open. */
async function measureTabs(count: number): Promise<Memory> {
  const args = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  const browser = await chromium.launch({ executablePath: findBrowser(), args });
  const context = await browser.newContext();
  const open = async () => (await context.newPage()).goto('data:text/html,<h1>Hello</h1>');
  // One tab is open before the first snapshot, so what the browser needs for itself falls out of
  // the difference.
  await open();
  await wait(SETTLING_MS);
  const before = memoryOf(startedProcesses());
  for (let tab = 0; tab < count; tab++) await open();
  await wait(SETTLING_MS);
  const after = memoryOf(startedProcesses());
  await browser.close();
  return grownBy(before, after);
}
