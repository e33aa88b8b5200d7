/*
 * Takes an idea through planning and a sprint to main, with a scripted model behind the agents and
 * the keyboard as the only input to the page. The script reads step, task and earlier tool results
 * from the messages of each request; its own state is just a count of TASK-001's reviews and
 * whether the question was asked. The test meanwhile allows what agents ask for, approves the
 * gates in turn, and finally looks at the files on main and the run's outcome.
 */
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { answersToolCall, type ScriptedBlock, wantsStructure } from '../model/scriptedModel';
import { agentAtWork } from './agentAtWork';
import { command } from './command';

/**
 * The first match counts: "(id: `epics`)" gives "epics", and a text without a step gives
 * undefined.
 */
const stepOf = (text: string) => /\(id: `([\w-]+)`\)/.exec(text)?.[1];
/** The task of a lane stands with its ref before its id. */
const taskOf = (text: string) => /(TASK-\d+) \(`tsk_/.exec(text)?.[1];

const use = (name: string, input: object): ScriptedBlock => ({ type: 'tool', name, input: { ...input } });
const create = (task_type: string, title: string, more: object = {}) =>
  use('mcp__halvoran__halvoran_create_task', { task_type, title, originating_idea_id: 'IDEA-001', ...more });

const question = {
  question: 'Which colour has the tea?',
  header: 'Colour',
  multiSelect: false,
  options: ['Green', 'Black'].map((label) => ({ label, description: label })),
};

test('from the keyboard alone an idea becomes a plan, the plan a sprint, and the sprint a part of main', {
  timeout: 600_000,
}, async () => {
  let reviews = 0;
  let hasAsked = false;
  const { page, rpc, projectId, git } = await agentAtWork((request) => {
    if (wantsStructure(request)) return 'No opinion.';
    const said = JSON.stringify(request.body.messages);
    const [step, task] = [stepOf(said), taskOf(said)];
    if (step === 'adversarial-review' || step === 'code-review') {
      // Only TASK-001 reaches the increment: its first review blocks, its second passes, and
      // reviews of TASK-002 leave the count alone. That is why it ends at 2.
      const isSentBack = task === 'TASK-001' && ++reviews === 1;
      return isSentBack
        ? '## Blocking\n\n- `TASK-001.txt:1`: too short\n\nREVIEW: BLOCKING'
        : 'REVIEW: CLEAN';
    }
    if (step === 'implement' && task === 'TASK-001' && !hasAsked) {
      hasAsked = true;
      return [use('AskUserQuestion', { questions: [question] })];
    }
    // A finished tool call normally ends the turn. The exception is the answer to the question: as
    // long as no "git add" has been sent, it falls through to the Bash call below. The pattern
    // allows any number of backslashes because the messages were stringified, which escapes their
    // quotes.
    if (answersToolCall(request) && !said.includes('too short')) {
      const isAnswered = /Which colour has the tea\?\\*"=\\*"Green/.test(said) && !said.includes('git add');
      if (!isAnswered) return 'VERDICT: PASS';
    } else if (answersToolCall(request)) return 'Longer now.';
    if (step === 'epics') return [create('epic', 'Tea')];
    if (step === 'tasks') {
      return ['Sow it', 'Water it'].map((title) => create('task', title, { parent_epic_id: 'EPIC-001' }));
    }
    if (step !== 'implement' || !task) return 'VERDICT: PASS';
    const file = `${task}.txt`;
    // Appending matters: TASK-001 is done again after its blocked review, and writing the same
    // content anew would leave git nothing to commit, so the loop would never end. The loop itself
    // is for a commit that git refuses for the moment, as when another process holds the index
    // lock.
    const command = `echo tea >> ${file}; until git add ${file} && git commit -qm ${task} -- ${file}; do sleep 0.1; done`;
    return [use('Bash', { command, description: 'Write it' })];
  });
  await git(['config', 'user.name', 'Ada']); // agents have none of the user's settings
  await git(['config', 'user.email', 'ada@example.com']);
  const { keyboard } = page;
  /** Allows what agents ask for, until something else is asked. */
  const allowUntil = async (asked: Locator) => {
    const allow = page.getByRole('button', { name: /Allow$/ });
    await expect
      .poll(
        async () => {
          // Without an Allow button the key stays unpressed, so a gate that stands alone is not
          // answered here.
          if (await allow.count()) await keyboard.press('Alt+1');
          return asked.count();
        },
        { interval: 300, timeout: 90_000 },
      )
      .toBeGreaterThan(0);
  };
  const approve = async (name: string) => {
    const gate = page.getByRole('region', { name });
    await allowUntil(gate);
    // Pressed again on each try until the gate is gone, so a press that has no effect does no
    // harm.
    await eventually(async () => {
      await keyboard.press('Alt+1');
      return gate.count();
    }).toBe(0);
  };

  await keyboard.press('Control+l');
  await page.getByRole('textbox', { name: 'An idea' }).waitFor();
  await keyboard.type('Grow tea');
  await keyboard.press('Enter');
  await page.getByRole('article', { name: 'Grow tea' }).waitFor();
  await command(page, 'Start a workflow');
  await page.getByRole('checkbox', { name: /Grow tea/, checked: true }).waitFor();
  await keyboard.press('Enter');
  for (const gate of ['Approve idea', 'Design', 'Approve plan']) await approve(gate);

  await keyboard.press('Control+l');
  await page.getByRole('button', { name: /^TASK-001/ }).waitFor();
  await keyboard.press('s');
  await page.getByRole('checkbox', { name: /Sow it/, checked: true }).waitFor();
  await keyboard.press('Enter');
  const asked = page.getByText(question.question);
  await allowUntil(asked);
  await eventually(async () => {
    await keyboard.press('Alt+1');
    return asked.count();
  }).toBe(0);
  await approve('Human review');

  await keyboard.press('Control+Shift+l');
  await page.getByText('3 commits on the branch').waitFor(); // one task was done twice
  await keyboard.press('Control+Shift+l');
  await eventually(async () => (await git(['ls-tree', '--name-only', 'main'])).split('\n')).toEqual(
    expect.arrayContaining(['TASK-001.txt', 'TASK-002.txt']),
  );
  expect(reviews).toBe(2);
  const outcomes = async () => (await rpc.runs.list.query({ projectId })).map(({ outcome }) => outcome);
  await eventually(outcomes).toContain('merged'); // right after the files are there
});
