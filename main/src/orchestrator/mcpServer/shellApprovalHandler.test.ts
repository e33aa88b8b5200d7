/*
 * Plays the gate of an agent against a socket and the approval router: it sends tool calls,
 * answers the questions that reach the router and checks the verdicts that come back. Before each
 * test the database, run, router and socket are made anew, and a listener collects the created
 * requests in `asked`. The tests use that list to count questions and to find the id to answer.
 * Questions arrive asynchronously, so a test waits with `eventually` before it relies on one.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { eventually, insertRun, migratedDatabase, projectWithSession } from '../../../../test/builders';
import { type AgentSocket, agentSocket } from '../../../../test/builders/agentSocket';
import { type ApprovalRequest, ApprovalRouter } from '../approvalRouter';

/**
 * The client decides two things: only the first can be handed an edited input, and only its
 * question is withdrawn when it hangs up. The question of the other stays until the same call is
 * made again.
 */
const CLAUDE = 'claude-hook';
const OTHER = 'omp';

let db: ReturnType<typeof migratedDatabase>;
let runId: string;
let socket: AgentSocket;
let approvals: ApprovalRouter;
let asked: ApprovalRequest[];

beforeEach(async () => {
  db = migratedDatabase();
  const { project, session } = projectWithSession(db);
  runId = insertRun(db, { project_id: project.id, session_id: session.id, worktree_path: '/tree' });
  // The handler reaches the router through its shared instance, so that has to be initialized
  // before a gate asks.
  approvals = ApprovalRouter.initialize(db);
  asked = [];
  approvals.on('approvalCreated', (request: ApprovalRequest) => asked.push(request));
  socket = await agentSocket(db);
});

const edit = (file_path: string) => ({ toolName: 'Edit', toolInput: { file_path } });
const bash = (command: string) => ({ toolName: 'Bash', toolInput: { command } });
/**
 * `pluck` makes `get` return the bare status instead of a row.
 */
const status = () => db.prepare('SELECT status FROM workflow_runs WHERE id = ?').pluck().get(runId);

/** The question of a gate, and how to hang up on it. */
function ask(call: Record<string, unknown>, client = CLAUDE) {
  const gate = socket.connect(runId);
  const request = { type: 'shell-approval-request', client, ...call };
  // A request that the socket refuses resolves to false, so comparing it with a verdict fails.
  return { gate, verdict: gate.ask(request).then((answer) => answer.ok && answer.data) };
}

test.each<[string, Record<string, unknown>, string, 'asked' | 'unasked']>([
  ['a command', bash('rm -r build'), 'default', 'asked'],
  ['an edit', { toolName: 'Edit', toolInput: {} }, 'default', 'asked'],
  ['an edit', edit('/tree/a'), 'acceptEdits', 'unasked'],
  ['an edit elsewhere', edit('/a'), 'acceptEdits', 'asked'],
  ['what a rule allows', bash('npm test'), 'default', 'unasked'],
  ['what the gate has judged', { ...bash('npm test'), asked: true }, 'default', 'asked'],
  ['a question', { toolName: 'AskUserQuestion', toolInput: {} }, 'default', 'unasked'],
  ['a tool of ours', { toolName: 'mcp__halvoran__halvoran_get_run', toolInput: {} }, 'default', 'unasked'],
  ['a tool of ours that a rule forbids', { toolName: 'mcp__halvoran__x', toolInput: {} }, 'default', 'asked'],
])('%s: %j in the mode "%s" is %s', async (_, call, mode, expected) => {
  mkdirSync(join(homedir(), '.claude'), { recursive: true });
  const permissions = { allow: ['Bash(npm test)'], deny: ['mcp__halvoran__x'] };
  writeFileSync(join(homedir(), '.claude/settings.json'), JSON.stringify({ permissions }));
  db.prepare('UPDATE sessions SET agent_permission_mode = ?').run(mode);

  // Whoever is asked says yes, so both kinds of case end in "allow". Only the number of questions
  // tells them apart.
  approvals.on('approvalCreated', ({ id }) => void approvals.respond(id, { behavior: 'allow' }));
  expect(await ask(call).verdict).toEqual({ permissionDecision: 'allow' });
  expect(asked.length).toBe(expected === 'asked' ? 1 : 0);
});

test('the gate gets what the person decided, also an edited command', async () => {
  const updatedInput = { command: 'rm -r build/cache' };
  const decide = async (client: string, decision: Parameters<ApprovalRouter['respond']>[1]) => {
    const { verdict } = ask(bash('rm -r build'), client);
    // Questions of earlier rounds stay in `asked`, so each round waits for one more than it found
    // and then answers the last.
    const count = asked.length;
    await eventually(() => asked.length).toBe(count + 1);
    await approvals.respond(asked.at(-1)!.id, decision);
    return verdict;
  };
  expect(await decide(CLAUDE, { behavior: 'deny', message: 'Not now' })).toEqual({
    permissionDecision: 'deny',
    permissionDecisionReason: 'Not now',
  });
  expect(await decide(CLAUDE, { behavior: 'allow', updatedInput })).toEqual({
    permissionDecision: 'allow',
    updatedInput,
  });
  // This client cannot run a call with another input, so a permission with an edited command
  // reaches it as a denial that quotes the input to repeat.
  expect(await decide(OTHER, { behavior: 'allow', updatedInput })).toEqual({
    permissionDecision: 'deny',
    permissionDecisionReason: expect.stringContaining(JSON.stringify(updatedInput)),
  });
  // Without `toolInput` the handler throws before it asks anybody, and its catch turns that into a
  // denial.
  expect(await ask({ toolName: 'Bash' }).verdict).toMatchObject({ permissionDecision: 'deny' });
});

test('when a terminal goes away, its question does too, and nobody else’s', async () => {
  const leaving = ask(bash('one'));
  await eventually(() => asked.length).toBe(1);
  // Both questions belong to one run. The source made for each call keeps them apart, and without
  // it the hang-up of the first would take back the second too.
  const waiting = ask(bash('two'));
  leaving.gate.close();
  await eventually(() => asked.length).toBe(2);
  await approvals.respond(asked[1]!.id, { behavior: 'allow' });
  expect(await waiting.verdict).toEqual({ permissionDecision: 'allow' });
  expect(approvals.getPending()).toEqual([]);
});

test('a gate that hangs up too early gets the decision when it asks again', async () => {
  const impatient = ask(bash('deploy'), OTHER);
  await eventually(() => asked.length).toBe(1);
  impatient.gate.close();
  // The hang-up sets the run back to "running". Waiting for that makes sure the first gate is gone
  // before the second asks.
  await eventually(status).toBe('running');
  const again = ask(bash('deploy'), OTHER);
  await eventually(status).toBe('awaiting_review');
  await approvals.respond(asked[0]!.id, { behavior: 'allow' });
  expect(await again.verdict).toEqual({ permissionDecision: 'allow' });
  // The repeated call took up the question that was already there: answering `asked[0]` settled
  // it, and no second request was created.
  expect(asked.length).toBe(1);
});

test('a terminal tells of its questions and of the end of its turns', async () => {
  const heard: string[] = [];
  const terminals = {
    onQuestion: (id: string) => heard.push(`question ${id}`),
    onTurnEnd: (id: string) => heard.push(`end ${id}`),
  };
  const terminal = (await agentSocket(db, { terminals })).connect(runId);
  for (const type of ['interactive-question', 'interactive-turn-end']) {
    expect(await terminal.ask({ type })).toMatchObject({ ok: true });
  }
  expect(heard).toEqual([`question ${runId}`, `end ${runId}`]);
  void terminal.ask({ type: 'interactive-turn-end' });
  terminal.close(); // its hooks wait for no answer
  await eventually(() => heard).toHaveLength(3);
});
