/*
 * Checks who decides about an agent's tool call: a rule, a person, the agent itself or nobody. A
 * table first tests the bare judgement for each permission mode. The other tests run whole turns
 * with a scripted model, where a call waits in a router until the test answers it. The mode is
 * read from the database during the turn, so the tests change it there before they answer, and the
 * calls that follow are judged by the new one.
 */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { PermissionMode } from '../../../../../shared/types/permissionMode';
import { type ClaudeLane, claudeLane } from '../../../../../test/agents/claudeLane';
import { eventually } from '../../../../../test/builders';
import { answersToolCall, type ScriptedBlock } from '../../../../../test/model/scriptedModel';
import { type ApprovalRequest, ApprovalRouter } from '../../../orchestrator/approvalRouter';
import { QuestionRouter } from '../../../orchestrator/questionRouter';
import { settingsPath } from '../../settings/settingsFile';
import { judgeToolCall } from './toolPermissions';

const RULES = {
  allow: ['Bash(git status:*)', 'WebSearch'],
  deny: [],
  ask: ['mcp__halvoran__halvoran_run_eval'],
};

/**
 * The edit to /work/tree/a lies inside this folder, the one to /work/a outside, and only the first
 * passes when edits are accepted.
 */
const worktreePath = '/work/tree';
const edit = { toolName: 'Edit', input: { file_path: '/work/tree/a' } };
const editElsewhere = { toolName: 'Edit', input: { file_path: '/work/a' } };
/**
 * The program's own settings file, which no mode and not even an ungated run may write.
 */
const ownEdit = { toolName: 'Write', input: { file_path: settingsPath() } };
const bash = (command: string) => ({ toolName: 'Bash', input: { command } });
const question = { toolName: 'AskUserQuestion', input: {} };
const ownTool = { toolName: 'mcp__halvoran__halvoran_report_step', input: {} };
const askedOwnTool = { toolName: 'mcp__halvoran__halvoran_run_eval', input: {} };

// The four verdicts stand for default, acceptEdits, auto and dontAsk, in the order of the modes
// below. For example, "ls" needs a person by default, passes once edits are accepted and is left
// to the agent in the last two.
test.each([
  [edit, 'person', 'allow', 'agent', 'agent'],
  [editElsewhere, 'person', 'person', 'agent', 'agent'],
  [ownEdit, 'never', 'never', 'never', 'never'],
  [bash('ls'), 'person', 'allow', 'agent', 'agent'],
  [bash('rm -rf /'), 'person', 'person', 'agent', 'agent'],
  [bash('git status -s'), 'allow', 'allow', 'agent', 'agent'],
  [question, 'question', 'question', 'question', 'question'],
  [ownTool, 'allow', 'allow', 'allow', 'allow'],
  [askedOwnTool, 'person', 'person', 'agent', 'agent'],
])('%j is decided by the session', (call, ...verdicts) => {
  const modes: PermissionMode[] = ['default', 'acceptEdits', 'auto', 'dontAsk'];
  const policy = { isUngated: false, rules: RULES, worktreePath };
  expect(modes.map((mode) => judgeToolCall(call, { ...policy, mode }))).toEqual(verdicts);
  const ungated = judgeToolCall(call, { ...policy, mode: 'default', isUngated: true });
  // An ungated run lets even "rm -rf /" through; only the question and the settings file keep
  // their verdicts. The comparison by identity works because the table hands over the same
  // objects.
  expect(ungated).toBe(call === question ? 'question' : call === ownEdit ? 'never' : 'allow');
});

const command = (line: string): ScriptedBlock[] => [
  { type: 'tool', name: 'Bash', input: { command: line, description: 'work' } },
];

const write = (file: string): ScriptedBlock[] => [
  { type: 'tool', name: 'Write', input: { file_path: file, content: 'hello' } },
];

/**
 * Waits for exactly one open request, so it also fails when two are open at once.
 */
async function nextApproval(): Promise<ApprovalRequest> {
  await eventually(() => ApprovalRouter.getInstance().getPending()).toHaveLength(1);
  return ApprovalRouter.getInstance().getPending()[0]!;
}

/**
 * Changes every session in the lane's database, directly and without telling the running agent.
 */
function setMode({ db }: ClaudeLane, mode: PermissionMode): void {
  db.prepare('UPDATE sessions SET agent_permission_mode = ?').run(mode);
}

test('a person decides about each call until the session accepts edits, in the middle of the turn', async () => {
  const lane: ClaudeLane = await claudeLane((request) => {
    // Counts the results so far to choose the next file: none gives 0.txt, two give 2.txt, and
    // three end the turn. A refusal is a result too, so the count moves on after it.
    const results = JSON.stringify(request.body.messages).split('"tool_result"').length - 1;
    const file = (name: string) => join(lane.session.worktree_path, name);
    return results < 3 ? write(file(`${results}.txt`)) : 'done';
  });
  const turn = lane.chat('go');
  const first = await nextApproval();
  expect(first).toMatchObject({ runId: lane.chatRunId, toolName: 'Write' });
  await ApprovalRouter.getInstance().respond(first.id, { behavior: 'deny', message: 'not that file' });
  const second = await nextApproval();
  // The reason for the refusal has reached the model as the result of its call.
  expect(JSON.stringify(lane.model.requests.at(-1)?.body.messages?.at(-1))).toContain('not that file');
  // Set before the answer, or the third call could be judged by the old mode. The second was
  // already asked about and still needs its answer.
  setMode(lane, 'acceptEdits');
  await ApprovalRouter.getInstance().respond(second.id, { behavior: 'allow' });
  expect(await turn).toEqual({ resultText: 'done' }); // nobody had to allow the third
  const written = ['0.txt', '1.txt', '2.txt'].map((name) =>
    existsSync(join(lane.session.worktree_path, name)),
  );
  expect(written).toEqual([false, true, true]);
});

test('calls that already wait for their turn are not asked about once the session accepts them', async () => {
  const read = (name: string): ScriptedBlock => ({ type: 'tool', name: 'Read', input: { file_path: name } });
  // Three calls in one reply, but nextApproval sees a single request, so the others wait behind
  // it. They are judged only when their turn comes, and by then the new mode lets them pass.
  const lane = await claudeLane((request) =>
    answersToolCall(request) ? 'done' : ['/etc/hosts', '/etc/passwd', '/etc/group'].map(read),
  );
  const turn = lane.chat('go');
  const { id } = await nextApproval();
  setMode(lane, 'acceptEdits');
  await ApprovalRouter.getInstance().respond(id, { behavior: 'allow' });
  expect(await turn).toEqual({ resultText: 'done' });
});

test('the agent itself judges by a mode chosen in the middle of its turn, and the inbox shows its refusals', async () => {
  const lane: ClaudeLane = await claudeLane((request) => {
    const calls = JSON.stringify(request.body.messages).split('"tool_result"').length - 1;
    return calls < 2 ? command(`touch ${calls}.txt`) : 'done';
  });
  const turn = lane.chat('go');
  const { id } = await nextApproval();
  setMode(lane, 'dontAsk');
  await ApprovalRouter.getInstance().respond(id, { behavior: 'allow' });
  expect(await turn).toEqual({ resultText: 'done' });
  const written = ['0.txt', '1.txt'].map((name) => existsSync(join(lane.session.worktree_path, name)));
  // The first file was allowed by a person, the second refused by the agent without asking
  // anybody.
  expect(written).toEqual([true, false]);
  // Not blocking: the entry only reports the refusal, and no turn waits for it.
  const refusals = lane.db.prepare("SELECT * FROM review_items WHERE blocking = 0 AND kind = 'permission'");
  await eventually(() => refusals.all()).toHaveLength(1);
  expect(refusals.get()).toMatchObject({
    status: 'pending',
    payload_json: expect.stringContaining('touch 1.txt'),
  });
});

test("the user's answer goes back into the agent's question", async () => {
  const questions = [
    {
      question: 'Which approach?',
      header: 'Approach',
      multiSelect: false,
      options: [{ label: 'TDD' }, { label: 'None' }].map((option) => ({ ...option, description: '' })),
    },
  ];
  const lane = await claudeLane((request) =>
    answersToolCall(request) ? 'done' : [{ type: 'tool', name: 'AskUserQuestion', input: { questions } }],
  );
  // Even where the agent decides about its tools, a question still goes to the user.
  setMode(lane, 'auto');
  const turn = lane.chat('go');
  await eventually(() => QuestionRouter.getInstance().getPending()).toHaveLength(1);
  const [asked] = QuestionRouter.getInstance().getPending();
  expect(asked).toMatchObject({ runId: lane.chatRunId, questions });
  // Answers are keyed by the full text of the question.
  await QuestionRouter.getInstance().respond(asked!.id, { answers: { 'Which approach?': 'TDD' } });
  expect(await turn).toEqual({ resultText: 'done' });
  expect(JSON.stringify(lane.model.requests.at(-1)?.body.messages?.at(-1))).toContain('TDD');
});

const touch = command('touch x');

test('stopping a chat closes its card, and the next one comes and works', async () => {
  const lane = await claudeLane((request) => (answersToolCall(request) ? 'done' : touch));
  const turn = lane.chat('go');
  const { id } = await nextApproval();
  await lane.manager.abortInFlightTurn('panel');
  // A stopped turn resolves with nothing instead of failing.
  expect(await turn).toBeUndefined();
  // The card's row stays in the database as rejected, so it can no longer be answered as an open
  // one.
  expect(lane.db.prepare('SELECT status FROM approvals WHERE id = ?').get(id)).toEqual({
    status: 'rejected',
  });
  const next = lane.chat('again', { isResume: true });
  await ApprovalRouter.getInstance().respond((await nextApproval()).id, { behavior: 'allow' });
  expect(await next).toEqual({ resultText: 'done' });
});

test("one lane's end leaves what another has asked", async () => {
  const lane = await claudeLane((request) => (answersToolCall(request) ? 'done' : touch));
  const runId = lane.addRun();
  // Two lanes of one run differ only in their spawn key, so an end that cleaned up by run would
  // close both.
  const [one, other] = [`${runId}:t1`, `${runId}:t2`];
  const first = lane.run(runId, 'go', { spawnKey: one });
  // Taken before the second lane starts, so the card surely belongs to the first.
  const card = await nextApproval();
  const second = lane.run(runId, 'go', { spawnKey: other });
  // The second lane has to have reached the model before it is killed, or its end would test
  // nothing.
  await eventually(() => lane.model.requests).toHaveLength(2);
  await lane.manager.killProcess(other);
  await second;
  expect(ApprovalRouter.getInstance().getPending()).toEqual([card]);
  await ApprovalRouter.getInstance().respond(card.id, { behavior: 'allow' });
  expect(await first).toEqual({ resultText: 'done' });
});

test('a question outlives an agent that dies', async () => {
  const questions = [
    {
      question: 'Sure?',
      header: 'Sure',
      multiSelect: false,
      options: [
        { label: 'Yes', description: '' },
        { label: 'No', description: '' },
      ],
    },
  ];
  const lane = await claudeLane(() => [{ type: 'tool', name: 'AskUserQuestion', input: { questions } }]);
  const runId = lane.addRun();
  const turn = lane.run(runId, 'go');
  await eventually(() => QuestionRouter.getInstance().getPending()).toHaveLength(1);
  // Looks for a child of the test process by name. Number ignores the line break at the end but
  // gives NaN for two ids, so a single agent has to be running.
  const { stdout } = spawnSync('pgrep', ['-P', String(process.pid), 'claude'], { encoding: 'utf8' });
  process.kill(Number(stdout), 'SIGKILL');
  await expect(turn).rejects.toThrow('Claude ended in the middle of its work');
  const gates = lane.db
    .prepare("SELECT source FROM review_items WHERE status = 'pending' AND blocking = 1")
    .all();
  // One blocking item is still open after the death, and its source marks it as coming from the
  // recovery.
  expect(gates).toEqual([{ source: expect.stringContaining('recovery') }]);
});

test('an isolated agent has the own tools and nothing else, whatever is allowed around it', async () => {
  const lane = await claudeLane((request) => (answersToolCall(request) ? 'done' : touch));
  // A looser default around the agent, which must not reach it: its options below still say
  // "default".
  lane.config.defaultAgentPermissionMode = 'dontAsk';
  const panelId = 'agent:thread';
  const eventsSink = { attachToRouter: vi.fn(), dispose: vi.fn() };
  const isolated = { isolation: 'agent', tools: [], mcpScope: 'global-agent', eventsSink } as const;
  expect(await lane.run(panelId, 'go', isolated)).toEqual({ resultText: 'done' });
  expect(lane.model.requests[0]?.body.tools ?? []).toEqual([]);
  // The script calls for the command even though no tool was offered, and still no file appears.
  expect(existsSync(join(lane.session.worktree_path, 'x'))).toBe(false);
  expect(lane.manager.sdkRuns.get(panelId)?.options).toMatchObject({
    settingSources: [],
    strictMcpConfig: true,
    permissionMode: 'default',
    allowedTools: ['mcp__halvoran'],
  });
  // The events went to the sink that was passed in, attached once, and nothing was stored under
  // the panel's id.
  expect([eventsSink.attachToRouter.mock.calls.length, lane.stored(panelId)]).toEqual([1, []]);
});
