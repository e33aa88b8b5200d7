/*
 * Leads one agent through the inbox: it reports a finding, then asks to run a command. The test
 * allows the command, picks the finding, dismisses it, takes that back and moves it to the
 * backlog. A scripted model plays the agent, and `rpc` reads back what was stored. Each step needs
 * the state that the one before has left.
 */
import { expect, test } from 'vitest';
import { agentAtWork } from '../../../test/app/agentAtWork';
import { axeFaults } from '../../../test/app/axeFaults';
import { eventually } from '../../../test/builders';
import { answersToolCall } from '../../../test/model/scriptedModel';

const finding = {
  title: 'Tea dries out',
  body: 'Nobody waters it.',
  severity: 'warning',
  locations: [{ path: 'garden/tea.ts', line: 12 }],
  suggested_fix: 'Water it each morning.',
};

const READABLE_AFTER_MS = 400;

test('what an agent wants and what it found are settled from the keyboard', async () => {
  const { page, rpc, projectId, say } = await agentAtWork((request) => {
    // The conversation grows with each turn, so the tool results in it tell how far the agent is.
    // One means that the finding is reported and the command comes next; after the second it
    // closes in words.
    const results = JSON.stringify(request.body.messages).match(/"tool_result"/g)?.length ?? 0;
    if (!answersToolCall(request))
      return [{ type: 'tool', name: 'mcp__halvoran__halvoran_report_finding', input: finding }];
    return results === 1
      ? [{ type: 'tool', name: 'Bash', input: { command: 'touch water.txt', description: 'Makes water' } }]
      : 'It has water.';
  });
  await say('Look after the tea');
  await page.keyboard.press('Control+r');
  const open = page.getByRole('article').filter({ has: page.getByRole('heading', { level: 1 }) });
  const title = () => open.getByRole('heading', { level: 1 }).innerText();

  await page.getByText('Holds work up').waitFor();
  await page.keyboard.press('k'); // from the finding, if that came first
  await eventually(title).toBe('Run a command?');
  await open.getByText('touch water.txt').waitFor();
  expect(await axeFaults(page)).toEqual([]);
  await page.waitForTimeout(READABLE_AFTER_MS);
  await page.keyboard.press('1');

  // Once it is allowed, the finding is next.
  await eventually(title).toBe('Tea dries out');
  await open.getByText('garden/tea.ts:12').waitFor();
  await open.getByText('Water it each morning.').waitFor();
  expect(await axeFaults(page)).toEqual([]);
  // A function, so that each use reads the stored findings anew.
  const findings = () => rpc.reviewItems.list.query({ projectId, kind: 'finding' });
  await page.keyboard.press('x');
  // A finding that is not staged yet is approved before it is selected, so one key changes both
  // fields.
  await eventually(findings).toMatchObject([{ selected: true, staged_at: expect.any(String) }]);

  await page.keyboard.press('e');
  await page.getByText('Nobody needs you').waitFor();
  await page.keyboard.press('Control+z');
  await eventually(title).toBe('Tea dries out');
  // The undo came before the toast settled, so the dismissal was never sent and the stored status
  // has not changed.
  expect(await findings()).toMatchObject([{ status: 'pending' }]);

  await page.keyboard.press('b');
  await eventually(findings).toMatchObject([{ status: 'resolved' }]);
  expect(await rpc.tasks.list.query({ projectId })).toMatchObject([
    { title: 'Tea dries out', category: 'bug', body: expect.stringContaining('Water it each morning.') },
  ]);
});
