/*
 * Checks how tool calls, questions and gates are put into words, and what each reply sets off. The
 * tables near the top give raw input to toolCallInWords and compare the question, the subject and
 * the remark. The later tests build whole asks, with callbacks that push into an array where the
 * deeds matter, so that their order is compared as well. Replies name an answer by its number,
 * counted from 1. Items and questions are cast from a few fields, so code that comes to read
 * another field finds it undefined here.
 */
import { expect, test } from 'vitest';
import { renderChoicesFooter } from '../../../../main/src/orchestrator/gates/adversarialReviewGateBody';
import type { Question } from '../../../../shared/types/questions';
import type { ReviewItem } from '../../../../shared/types/reviews';
import type { AskReply } from '../../asks/ask';
import { shortAnswers } from '../../asks/frontAsk';
import { textOf } from '../itemInWords';
import { gateAsk } from './gateAsk';
import { permissionAsk } from './permissionAsk';
import { questionAsks, recoveredQuestion } from './questionAsks';
import { toolCallInWords } from './toolCall';

// Each row holds a name for the test, the tool, its input, and the question, subject and remark
// expected. A description or a stated purpose belongs in the remark; settings such as the timeout
// stand in the subject under the command. Marks that turn the direction of text must come out as
// visible escapes, or the line could be read in another order than it runs.
test.each([
  [
    'a command, with all that changes how it runs',
    'Bash',
    { command: 'rm -r build', description: 'Clears up', dangerouslyDisableSandbox: true, timeout: 9 },
    ['Run a command?', 'rm -r build\ndangerouslyDisableSandbox: true\ntimeout: 9', 'Clears up'],
  ],
  [
    'a change, line by line',
    'Edit',
    { file_path: '/shop/src/tea.ts', old_string: 'a\nb\n', new_string: '', replace_all: false },
    ['Change tea.ts?', '/shop/src/tea.ts\n− a\n− b', undefined],
  ],
  [
    'a change that joins the next line to a comment',
    'Edit',
    { file_path: 'tea.ts', old_string: '// Checked\n', new_string: '// Checked' },
    ['Change tea.ts?', 'tea.ts\n  // Checked\n+ \\ No line break at the end', undefined],
  ],
  [
    "OMP's change, with what it is for",
    'Edit',
    { input: '[src/tea.ts#12AB]\nPUT 1.=1:\n+b', i: 'Rename it' },
    ['Change tea.ts?', '[src/tea.ts#12AB]\nPUT 1.=1:\n+b', 'Rename it'],
  ],
  [
    "Pi's change",
    'Edit',
    { path: 'tea.ts', edits: [{ oldText: 'a\nb', newText: 'a\nc' }] },
    ['Change tea.ts?', 'tea.ts\n  a\n− b\n+ c', undefined],
  ],
  [
    'a command in the order in which it runs',
    'Bash',
    { command: 'ls \u202e\u2066; rm -r src \u2069\u2066# old files: \u2069' },
    ['Run a command?', 'ls \\u202e\\u2066; rm -r src \\u2069\\u2066# old files: \\u2069', undefined],
  ],
  [
    "another server's tool",
    'mcp__maps__find_place',
    { name: 'Oslo' },
    ['Use “find_place” of maps?', 'name: Oslo', undefined],
  ],
])('a tool call shows %s', (_, toolName, input, [question, subject, about]) => {
  // Rows without a remark also pass if about is there but undefined, since toEqual treats both
  // alike.
  expect(toolCallInWords(toolName, input)).toEqual({ question, subject, ...(about && { about }) });
});

/**
 * These are mixed into each request below. The exact comparison fails if one of them turns up in
 * the words that a person reads.
 */
const codexIds = { threadId: 't', turnId: 'u', itemId: 'i', requestId: 0, startedAtMs: 1, correlation: {} };
/**
 * The two kinds differ in form: an update brings a diff that is shown as it is, while an added
 * file brings bare text, so “green” has to become “+ green”.
 */
const lines = [
  { path: '/shop/a.ts', kind: { type: 'update', move_path: null }, diff: '@@ -1 +1 @@\n-a\n+b\n' },
  { path: '/shop/tea.txt', kind: { type: 'add' }, diff: 'green\n' },
];
// The first two rows differ in their folder: /shop is where the session works and goes unsaid,
// /etc gets a line of its own. Permissions that are null add no line.
test.each([
  [
    'item/commandExecution/requestApproval',
    { command: 'git push', cwd: '/shop', reason: 'You asked for it.', availableDecisions: ['accept'] },
    ['Run a command?', 'git push', 'You asked for it.'],
  ],
  [
    'item/commandExecution/requestApproval',
    { command: 'ls', cwd: '/etc', additionalPermissions: { network: { enabled: true }, fileSystem: null } },
    ['Run a command?', 'ls\nin /etc\nUse the network'],
  ],
  [
    'item/fileChange/requestApproval',
    { proposedChanges: lines, grantRoot: null, reason: null },
    ['Change 2 files?', 'a.ts\n@@ -1 +1 @@\n-a\n+b\n\ntea.txt\n+ green'],
  ],
  [
    'item/permissions/requestApproval',
    { permissions: { network: null, fileSystem: { read: null, write: ['/tmp/x'] } }, cwd: '/shop' },
    ['Allow more for this turn?', 'Write in /tmp/x'],
  ],
  [
    'mcpServer/elicitation/request',
    {
      serverName: 'docs',
      message: 'Allow the docs MCP server to run tool "find"?',
      _meta: { codex_approval_kind: 'mcp_tool_call', tool_params: { words: 'tea' } },
    },
    ['Use “find” of docs?', 'words: tea'],
  ],
])('Codex asks by %s', (appServerMethod, request, [question, subject, about]) => {
  // The tool is called Bash in every row, even for changed files, so the words can only come from
  // appServerMethod.
  const input = { ...codexIds, ...request, appServerMethod };
  expect(toolCallInWords('Bash', input, '/shop')).toEqual({ question, subject, ...(about && { about }) });
});

// The second path also begins with the letters “/shop”, but a hyphen follows instead of a slash,
// so it lies outside the folder and stays whole.
test.each([
  ['/shop/src/tea.ts', 'src/tea.ts'],
  ['/shop-2/src/tea.ts', '/shop-2/src/tea.ts'],
])('a session in /shop asks about %s as %s', (file_path, shown) => {
  expect(toolCallInWords('Read', { file_path }, '/shop').subject).toBe(shown);
});

/**
 * The base for the gates and the recovered question below, which spread it and set their own kind
 * or payload.
 */
const waitingItem = { id: 'item', kind: 'permission', created_at: '2027-01-01 10:00:00' } as ReviewItem;

test('a session that asks before everything can be told to ask less, and no number changes its meaning', async () => {
  const deeds: string[] = [];
  const replies = {
    decide: async (_id: string, { behavior }: { behavior: string }) => deeds.push(behavior),
    askLess: async (sessionId: string) => deeds.push(`${sessionId} asks less`),
  };
  const call = { approvalId: 'a', toolName: 'Read', input: {} };
  const origin = { place: { view: 'session' }, title: 'Tea', asker: 'Claude' };
  const usual = permissionAsk(waitingItem, call, origin, replies);
  const first = permissionAsk(waitingItem, call, { ...origin, asksFirst: 'tea' }, replies);
  // Being able to ask less may only add an answer at the end. If it came earlier, a number learnt
  // for denying could allow.
  expect(first.answers.slice(0, usual.answers.length)).toEqual(usual.answers);
  // There are three usual answers, so 4 finds none of them: that leads to askLess first and then
  // to “allow”.
  await first.reply({ numbers: [4] });
  expect(deeds).toEqual(['tea asks less', 'allow']); // in this order, or the next call would still ask
  // Number 3 wants words and is left out of the short answers, yet 4 does not move up to take its
  // place.
  expect(shortAnswers(first.answers).map(({ number }) => number)).toEqual([1, 2, 4]);
});

/**
 * Red is 1 and Blue is 2, which makes 3 the answer in the person's own words. Where a row offers
 * no options, the words are number 1.
 */
const options = [{ label: 'Red' }, { label: 'Blue' }];

test.each<[string, Partial<Question['questions'][number]>, AskReply, string]>([
  ['the option that was picked', {}, { numbers: [2] }, 'Blue'],
  ['several, as one text', { multiSelect: true }, { numbers: [1, 2] }, 'Red, Blue'],
  ['words instead of an option', {}, { numbers: [3], words: 'Green' }, 'Green'],
  ['words beside what was picked', { multiSelect: true }, { numbers: [1, 3], words: 'Green' }, 'Red, Green'],
  ['words where nothing is offered', { options: [] }, { numbers: [1], words: 'hunter2' }, 'hunter2'],
])('an agent reads %s', async (_, given, reply, answer) => {
  // The row's own fields come last, so they replace the defaults.
  const asked = { question: 'Which colour?', header: '', multiSelect: false, options, ...given };
  const question = { id: 'q', createdAt: '2027-01-01 10:00:00', questions: [asked] } as Partial<Question>;
  const heard: string[] = [];
  const [ask] = questionAsks(
    question as Question,
    { place: { view: 'session' }, title: 'Tea', asker: 'Claude' },
    async (_question, _asked, text) => heard.push(text),
  );
  await ask?.reply(reply);
  expect(heard).toEqual([answer]);
});

test('the words of a begun answer outlive the agent that has asked', () => {
  const asked = { question: 'Which colour?', header: '', multiSelect: false, options };
  // The live question has an id of its own, while the recovered one is built from an inbox item.
  // They share the run and the text of the question, and the key must rest on those two alone.
  const question = { id: 'q', runId: 'run', createdAt: '2027-01-01 10:00:00', questions: [asked] };
  const payload = { recoveredQuestions: [asked] };
  const left = recoveredQuestion({ ...waitingItem, run_id: 'run', payload } as unknown as ReviewItem);
  const origin = { place: { view: 'session' }, title: 'Tea', asker: 'Claude' };
  const keys = [question as unknown as Question, left].map(
    (one) => questionAsks(one, origin, async () => {})[0]?.wordsKey,
  );
  expect(keys).toEqual(['run:Which colour?', 'run:Which colour?']);
});

test('notes on a plan go along with the wish for changes, and every other answer keeps its number', async () => {
  const gate = { ...waitingItem, kind: 'decision', title: 'Approve plan' } as ReviewItem;
  const origin = { place: { view: 'session' }, title: 'Tea', asker: 'Claude' };
  const deeds: unknown[] = [];
  const settle = async (_item: ReviewItem, settlement: object) => deeds.push(settlement);
  const notes = { unsentCount: 2, isRevising: false, send: async () => deeds.push('notes sent') };
  const ask = gateAsk(gate, origin, settle, notes);
  // The button for the notes takes the second place instead of joining at the end, so “Reject” is
  // still number 3.
  expect(ask.answers.map(({ label }) => label)).toEqual([
    'Approve',
    'Send 2 notes, ask for changes',
    'Reject',
  ]);
  for (const number of [2, 1]) await ask.reply({ numbers: [number] });
  // Answer 2 sends the notes without settling anything, which is why no “revise” is heard and the
  // gate can still be approved afterwards.
  expect(deeds).toEqual(['notes sent', { outcome: 'approve' }]);
});

test('notes on texts that nobody revises by themselves become the wish for changes', async () => {
  const gate = { ...waitingItem, kind: 'decision', title: 'Approve plan' } as ReviewItem;
  const deeds: unknown[] = [];
  // With no unsent notes of the other sort, these loose ones take over the second answer, and
  // their words become the resolution.
  const loose = { count: 1, words: 'On “Sell tea” in “Critique”: why?', clear: () => deeds.push('cleared') };
  const ask = gateAsk(
    gate,
    { place: { view: 'session' }, title: 'Tea', asker: 'Claude' },
    async (_item, settlement) => deeds.push(settlement),
    { unsentCount: 0, isRevising: false, send: async () => {}, loose },
  );
  expect(ask.answers[1]).toMatchObject({ label: 'Send a note, ask for changes' });
  await ask.reply({ numbers: [2] });
  // The notes are cleared only after the gate is settled, so they are still there if settling
  // fails.
  expect(deeds).toEqual([{ outcome: 'revise', resolution: loose.words }, 'cleared']);
});

test('a gate speaks of its answers by the names of their buttons', () => {
  const source = 'gate:human-step:approve-design';
  // The text comes from the main process's own code, so a button renamed on one side alone makes
  // this test fail.
  const body = renderChoicesFooter();
  const gate = { ...waitingItem, kind: 'decision', title: 'Design', source, body } as ReviewItem;
  const named = [...textOf(gate).matchAll(/^- \*\*(.+?)\*\*/gm)].map(([, name]) => name);
  const ask = gateAsk(gate, { place: { view: 'run' }, title: 'Tea', asker: 'Planner' }, async () => {});
  // Both lists are sorted, so the names must match but their order may differ.
  expect(named.toSorted()).toEqual(ask.answers.map(({ label }) => label).toSorted());
});

test.each([
  ['Try again', { outcome: 'revise' }, { isAboutFailure: true }],
  ['Go on without it', { outcome: 'approve' }, { isAboutFailure: true }],
  ['End the run', { outcome: 'reject' }, { isAboutFailure: true }],
  ['Try the failed tasks again', { backTo: 'execute-tasks' }, { failedTasksAt: 'execute-tasks' }],
])('after a step or a task has failed, “%s” does that', async (label, settlement, payload) => {
  const gate = { ...waitingItem, kind: 'decision', title: 'Human gate: Write tests', payload } as ReviewItem;
  const origin = { place: { view: 'run' }, title: 'Tea', asker: 'Sprint' };
  const heard: unknown[] = [];
  const ask = gateAsk(gate, origin, async (_item, given) => heard.push(given));
  // Only a failed step is named as failed. For failed tasks the title stands alone, in both cases
  // without “Human gate: ”.
  expect(ask.question).toBe('isAboutFailure' in payload ? 'Write tests has failed' : 'Write tests');
  // A label that is missing gives number 0, which matches no answer: nothing is heard, and the
  // next check fails.
  await ask.reply({ numbers: [ask.answers.findIndex((answer) => answer.label === label) + 1] });
  expect(heard).toEqual([settlement]);
});
