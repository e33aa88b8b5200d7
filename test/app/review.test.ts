/*
 * Takes an agent's work from the first edit to the main branch, through the page and its keys. In
 * the first two tests a scripted model answers the agent's requests, and each answer is chosen
 * from the messages in the request, so the script needs no counter. The last test needs no agent:
 * it commits to both branches itself and checks that a failed landing changes neither.
 */
import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { workspace } from '../builders/workspace';
import { answersToolCall } from '../model/scriptedModel';
import { startApp } from '.';
import { agentAtWork } from './agentAtWork';
import { axeFaults } from './axeFaults';

test("an agent's work is read, noted on, and landed as one commit", async () => {
  // Filled in further down, once the session is known. The script reads it when a request comes,
  // so it has to be set before `say`.
  let worktree = '';
  const { page, rpc, git, say } = await agentAtWork((request) => {
    // A request that brings back a tool's result ends the turn; without this the script would ask
    // for the same write for ever.
    if (answersToolCall(request)) return 'It is written.';
    // The messages hold the whole talk. The first request lacks the note and gets `green`; once
    // the note was sent, the file is written again with `oolong`.
    const content = JSON.stringify(request.body.messages).includes('Oolong, please') ? 'oolong\n' : 'green\n';
    return [{ type: 'tool', name: 'Write', input: { file_path: `${worktree}/tea.txt`, content } }];
  });
  const sessions = await rpc.sessions.getAll.query();
  const [session] = (sessions.success && sessions.data) || [];
  worktree = session!.worktreePath;
  // Lets the write go through without an approval, which nobody here would give.
  await rpc.sessions.updateAgentPermissionMode.mutate({ sessionId: session!.id, mode: 'acceptEdits' });
  await page.getByRole('navigation', { name: 'Sessions' }).getByText('grow-tea').click();
  await page.getByRole('tab', { name: /^Diff/ }).click();
  await page.getByText('Nothing has changed yet').waitFor();

  await say('Choose a tea');
  const lines = page.getByRole('region', { name: 'Changed lines of tea.txt' });
  await lines.getByText('green').waitFor();
  // `v` marks the file as seen and `c` opens a note on it. The page is checked for accessibility
  // while the note is open, before Control+Enter sends it to the agent.
  await page.keyboard.press('v');
  await page.getByText('1 of 1 seen').waitFor();
  await page.keyboard.press('c');
  await page.keyboard.type('Oolong, please');
  expect(await axeFaults(page)).toEqual([]);
  await page.keyboard.press('Control+Enter');
  await lines.getByText('oolong').waitFor();
  await page.getByText('0 of 1 seen').waitFor(); // what was read is no longer what is there

  await page.getByRole('button', { name: 'Commit and land' }).waitFor();
  await page.getByLabel('Commit message').fill('Drink oolong');
  // The button carries a title as long as something stands in the way of landing. Pressing the
  // shortcut earlier could go unheard.
  await eventually(() =>
    page.getByRole('button', { name: 'Commit and land' }).getAttribute('title'),
  ).toBeNull();
  await page.keyboard.press('Control+Shift+L');
  await page.getByText('Everything is on main').waitFor();
  // The agent wrote twice, yet the history gains one commit with the message typed above.
  expect(await git(['log', '--format=%s'])).toBe('Drink oolong\nFirst commit');
  expect(await git(['show', 'HEAD:tea.txt'])).toBe('oolong');
});

test('nothing lands while a sub-agent goes on, and a server that it leaves running is named', async () => {
  const { page, rpc, say } = await agentAtWork((request) => {
    const said = JSON.stringify(request.body.messages);
    // Tells the sub-agent from the agent that leads. The leader's later requests contain the
    // prompt too, within its own tool call, but also the words `Open the shop`, which the
    // sub-agent is not given. The delay keeps the sub-agent at work for five seconds.
    if (said.includes('LOOK FOR CUPS') && !said.includes('Open the shop')) {
      return { blocks: [{ type: 'text', text: 'Three.' }], delayMs: 5000 };
    }
    // Looks at the last message alone, since a notification stays in the history of later
    // requests.
    if (JSON.stringify(request.body.messages?.at(-1)).includes('task-notification')) return 'All is ready.';
    if (answersToolCall(request)) return 'I have sent somebody.';
    const look = { description: 'Look for cups', prompt: 'LOOK FOR CUPS', subagent_type: 'general-purpose' };
    // This command doesn't end by itself, so it is still running when the agent has finished.
    const serve = { command: 'tail -f /dev/null', description: 'Serve the shop', run_in_background: true };
    return [
      { type: 'tool', name: 'Agent', input: { ...look, run_in_background: true } },
      { type: 'tool', name: 'Bash', input: serve },
    ];
  });
  await page.getByRole('navigation', { name: 'Sessions' }).getByText('grow-tea').click();
  await page.getByRole('tab', { name: /^Diff/ }).click();
  const sessions = await rpc.sessions.getAll.query();
  const sessionId = (sessions.success && sessions.data?.[0]?.id) || '';
  await rpc.sessions.updateAgentPermissionMode.mutate({ sessionId, mode: 'acceptEdits' });
  await say('Open the shop');
  const { listPending, respond } = rpc.approvals;
  // Accepting edits doesn't cover everything asked for here: one approval is pending, and it has
  // to be given before the work goes on.
  await eventually(() => listPending.query()).toHaveLength(1);
  const [{ id: approvalId } = { id: '' }] = await listPending.query();
  await respond.mutate({ approvalId, decision: { behavior: 'allow' } });

  // The server is looked for twice, during the agent's work and after it. The notice must outlast
  // the one about the agent.
  await page.getByText('Still running: Serve the shop').waitFor();
  await page.getByText('Claude is still at work').waitFor();
  await page.getByText('Claude is still at work').waitFor({ state: 'detached' });
  await page.getByText('Still running: Serve the shop').waitFor();
});

test('a landing that contradicts the main branch says so, and leaves everything as it was', async () => {
  const { repository, databaseService, addSession } = await workspace();
  const { worktreePath } = await addSession('fix-login');
  // Both branches change the same line of `README.md` after their common commit, which makes a
  // conflict certain. The hashes are kept for the comparison at the end.
  repository.write('README.md', 'Mine\n', worktreePath);
  const mine = await repository.commit('Mine', worktreePath);
  repository.write('README.md', 'Theirs\n');
  const theirs = await repository.commit('Theirs');
  const dataDirectory = dirname(databaseService.getDb().name);
  databaseService.close();

  const { page } = await startApp({ dataDirectory });
  await page.getByRole('navigation', { name: 'Sessions' }).getByText('fix-login').click();
  await page.keyboard.press('Control+Shift+Backquote');
  // The terminal must have its input field before the shortcut is pressed, or the key would not be
  // tested from within it.
  await page.locator('.xterm-helper-textarea').waitFor();
  await page.keyboard.press('Control+Shift+L'); // also from within a terminal
  await page.getByRole('region', { name: 'Changed lines of README.md' }).getByText('Mine').waitFor();
  // Two steps down lead to the added line, and `c` opens a note whose label names that line.
  // Escape closes it again before the landing.
  for (const key of ['ArrowDown', 'ArrowDown', 'c']) await page.keyboard.press(key);
  await page.getByLabel('Note on Mine').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: /^Land/ }).click();
  const stop = page.getByRole('article', { name: 'Main changed the same lines' });
  await stop.getByText('One file differs: README.md. Your branch and main are as they were.').waitFor();
  await stop.getByText('Details').click();
  await stop.getByText(/CONFLICT .* README\.md/).waitFor();
  expect(await axeFaults(page)).toEqual([]);
  // Both branches still point at the commits made above, and the empty status shows that no
  // half-done rebase or conflict marks were left in the worktree.
  expect(await repository.git(['rev-parse', 'main', 'fix-login'])).toBe(`${theirs}\n${mine}`);
  expect(await repository.git(['status', '--porcelain'], worktreePath)).toBe('');

  await page.keyboard.press('Alt+3');
  await page.getByRole('dialog').getByText('git rebase main').waitFor();
});
