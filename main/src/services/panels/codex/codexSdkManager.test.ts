/*
 * Drives whole conversations with Codex processes while a scripted model answers them. The
 * callback given to `codexLane` plays the model: it sees each request and returns text, tool calls
 * or an error. `codex.chat` settles when the turn is over, so a test in which a person must decide
 * keeps the promise, answers through `ApprovalRouter` or `QuestionRouter`, and only then awaits
 * it. The results are read from what the model was sent, from the processes, the events and the
 * files. The routers and the trust resolver are shared by the whole module, so a test should leave
 * nothing pending in them.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { signInToCodex } from '../../../../../test/agents';
import { type CodexLane, codexLane } from '../../../../../test/agents/codexLane';
import { eventually, isRunning } from '../../../../../test/builders';
import {
  answersToolCall,
  type ModelRequest,
  type ScriptedBlock,
  type ScriptedModel,
} from '../../../../../test/model/scriptedModel';
import { type ApprovalRequest, ApprovalRouter } from '../../../orchestrator/approvalRouter';
import { selectRunUsageRollups } from '../../../orchestrator/insightsQueries';
import { setProjectPermissionTrustResolver } from '../../../orchestrator/permissionRules';
import { QuestionRouter } from '../../../orchestrator/questionRouter';
import type { AgentEventsSink } from '../cli/AbstractCliManager';
import { replayCodexRunUsage } from './codexUsageReplay';

const command = (cmd: string, more: object = {}): ScriptedBlock[] => [
  { type: 'tool', name: 'exec_command', input: { cmd, ...more } },
];
/**
 * Asks to leave the sandbox, which is what leads to an approval. The justification comes back as
 * `reason` in the request that people see.
 */
const escalated = (cmd: string) =>
  command(cmd, { sandbox_permissions: 'require_escalated', justification: 'It has to be.' });

/** What the model was sent last, as text. */
const lastRequest = ({ requests }: ScriptedModel) => JSON.stringify(requests.at(-1)?.body.input);
/**
 * Comparing these before and after a chat shows whether it stayed in its process or got a new one.
 */
const pids = ({ manager }: CodexLane) => manager.listOwnedProcesses().map(({ pid }) => pid);
const results = (codex: CodexLane) => codex.said().filter(({ type }) => type === 'result');

/**
 * Waits for exactly one open approval. With two open it would not pick one but fail, so answer the
 * first before asking for the next.
 */
async function openApproval(): Promise<ApprovalRequest> {
  await eventually(() => ApprovalRouter.getInstance().getPending()).toHaveLength(1);
  return ApprovalRouter.getInstance().getPending()[0]!;
}

test('a conversation stays in one process while that still fits, and outlives it', async () => {
  const codex = await codexLane(() => 'Noted.');
  expect(await codex.chat('My cat is Tom')).toEqual({ resultText: 'Noted.' });
  const [first] = pids(codex);
  expect(results(codex)).toMatchObject([
    { result: 'Noted.', context: { used: 10, window: expect.any(Number) } },
  ]);
  await codex.chat('And my dog is Rex');
  expect(pids(codex)).toEqual([first]);
  expect(codex.manager.isPanelRunning('panel')).toBe(false);
  const history = ['user: My fish is Wanda'];
  // These options call for a new process, which takes up the old thread. The history is given
  // along but not used, because the thread already knows Tom and Rex.
  await codex.chat('Think harder', { model: 'gpt-5-codex', history });
  expect(pids(codex)).not.toContain(first);
  expect(lastRequest(codex.model)).toMatch(/Tom.*Rex.*Think harder/);
  expect(lastRequest(codex.model)).not.toContain('Wanda'); // it knows what was said
  // Three exits for three chats, although the first two shared a process: the event marks the end
  // of a turn, not of a process.
  expect(codex.events.exit?.map(({ exitCode }) => exitCode)).toEqual([0, 0, 0]);

  await codex.manager.killAllProcesses();
  expect(isRunning(first!)).toBe(false);
  expect(codex.manager.listOwnedProcesses()).toEqual([]);

  // Without its stored sessions Codex cannot take the thread up again, and only now does the
  // history reach the model.
  rmSync(join(codex.home, '.codex/sessions'), { recursive: true });
  await codex.chat('Who are they?', { history });
  expect(lastRequest(codex.model)).toMatch(/Wanda.*Who are they/);
});

test('an agent that was started ahead takes the message with what is chosen by then', async () => {
  const codex = await codexLane(() => 'Noted.');
  const { db, manager, model, session, chatRunId } = codex;
  const chat = { panelId: 'panel', sessionId: session.id, worktreePath: session.worktree_path };
  // Two calls at once and a third one later must end up with a single process, so `others` has to
  // be empty.
  await Promise.all([manager.prepareChat(chat), manager.prepareChat(chat)]);
  await manager.prepareChat(chat); // the person is still typing
  const [ahead, ...others] = pids(codex);
  const traces = db.prepare('SELECT * FROM raw_events WHERE run_id = ?').all(chatRunId);
  // Until a message comes, the start leaves no trace: no stored events, nothing said in the chat
  // and no request to the model.
  expect([others, traces, codex.said(), model.requests.length]).toEqual([[], [], [], 0]);
  expect(manager.hasTurnInFlightForSession(session.id)).toBe(false);
  await codex.chat('My cat is Tom', { model: 'gpt-5-codex' });
  await codex.chat('And my dog is Rex', { model: 'gpt-5-codex' });
  // The process was started before the model was chosen, and still it serves both chats.
  expect(pids(codex)).toEqual([ahead]);

  await manager.killProcess('panel');
  // Not awaited, so that the chat arrives while the start is under way. It has to join that start,
  // which the single process at the end proves.
  const starting = manager.prepareChat(chat);
  await codex.chat('What are they called?'); // before it is there
  await starting;
  expect(pids(codex)).toHaveLength(1);
  expect(lastRequest(model)).toMatch(/Tom.*Rex.*called/);
});

const PATCH = `apply_patch <<'EOF'\n*** Begin Patch\n*** Add File: tea.txt\n+green\n*** End Patch\nEOF`;
const QUESTION = {
  id: 'tea',
  header: 'Tea',
  question: 'Which tea?',
  options: [{ label: 'Green', description: 'Mild' }],
};

test('people decide about commands and patches, and answer questions', async () => {
  // One entry for each chat below, in the same order, since `shift` hands them out. Whoever adds
  // or moves a chat has to change this list too.
  const calls: ScriptedBlock[][] = [
    escalated('echo made > made.txt'),
    escalated('echo made > made.txt'),
    command(PATCH),
    escalated('git add tea.txt && git commit -m Tea'),
    [{ type: 'tool', name: 'request_user_input', input: { questions: [QUESTION] } }],
  ];
  // The reason of a refusal follows what came of the call.
  const isAnswered = ({ body }: ModelRequest) =>
    JSON.stringify((body.input as unknown[]).slice(-2)).includes('function_call_output');
  // A turn makes two requests here: the first takes the next call from the list, the second
  // carries its output and gets the closing text. Looking at the last item alone would miss a
  // refusal, and the next call would be used up too early.
  const codex = await codexLane((request) =>
    isAnswered(request) ? 'Done.' : (calls.shift() ?? 'Nothing to do.'),
  );
  const { worktree_path: worktree } = codex.session;
  const [made, tea] = [join(worktree, 'made.txt'), join(worktree, 'tea.txt')];
  const approvals = ApprovalRouter.getInstance();

  // Awaiting the chat here would hang, because the turn cannot end before the approval is
  // answered.
  const refused = codex.chat('Make it');
  const asked = await openApproval();
  // The model calls the tool `exec_command`, while people are shown `Bash`.
  expect(asked).toMatchObject({ toolName: 'Bash', runId: codex.chatRunId });
  expect(asked.input).toMatchObject({ reason: 'It has to be.', cwd: worktree });
  expect(codex.manager.hasTurnInFlightForSession(codex.session.id)).toBe(true);
  await approvals.respond(asked.id, { behavior: 'deny', message: 'Not on a Friday.' });
  await refused;
  // The person's own words must reach the model, whereas the chat shows a general notice of the
  // refusal.
  expect(lastRequest(codex.model)).toContain('Not on a Friday.');
  expect(existsSync(made)).toBe(false);
  expect(JSON.stringify(codex.said())).toContain('Permission to use Bash has been denied.');

  const allowed = codex.chat('Please');
  await approvals.respond((await openApproval()).id, { behavior: 'allow' });
  await allowed;
  expect(readFileSync(made, 'utf8')).toBe('made\n');

  // In this mode the sandbox is read-only, so even a patch inside the worktree needs a person.
  const patched = codex.chat('Write it', { agentPermissionMode: 'default' });
  const { id, toolName, input } = await openApproval();
  expect(toolName).toBe('Edit');
  // For an added file the diff is its bare content, without the plus signs of the patch, and the
  // path is absolute.
  expect(input['proposedChanges']).toEqual([{ path: tea, kind: { type: 'add' }, diff: 'green\n' }]);
  await approvals.respond(id, { behavior: 'allow' });
  await patched;
  expect(readFileSync(tea, 'utf8')).toBe('green\n');

  const git = (...args: string[]) => execFileSync('git', args, { cwd: worktree, encoding: 'utf8' });
  // Git refuses to commit without an author, so the repository gets one before the agent is asked
  // to commit.
  git('config', 'user.email', 'codex@example.com');
  git('config', 'user.name', 'Codex');
  // The command asks to leave the sandbox like the first ones did. If a person were asked, nobody
  // would answer and the chat would not end.
  await codex.chat('Keep it', { agentPermissionMode: 'auto' }); // which asks nobody
  expect(git('log', '-1', '--format=%s')).toBe('Tea\n');

  const answered = codex.chat('Ask me');
  const questions = QuestionRouter.getInstance();
  await eventually(() => questions.getPending()).toHaveLength(1);
  // Answers are keyed by the text of the question, and one that is not among its options is passed
  // on as well.
  await questions.respond(questions.getPending()[0]!.id, { answers: { 'Which tea?': 'Oolong' } });
  await answered;
  expect(lastRequest(codex.model)).toContain('Oolong');
});

test('an agent that was sent off goes on after the answer, and may still ask', async () => {
  let isAnswered = () => {};
  // Holds the helper back until `isAnswered` is called, so the main agent is sure to finish first.
  const answered = new Promise<void>((resolve) => {
    isAnswered = resolve;
  });
  const delegate: ScriptedBlock[] = [
    { type: 'tool', name: 'spawn_agent', namespace: 'multi_agent_v1', input: { message: 'Count the cups' } },
  ];
  const codex = await codexLane(async (request) => {
    // The helper is sent only its own task, so the person's message in the input marks the main
    // agent.
    const isOfHelper = !JSON.stringify(request.body.input).includes('Delegate it');
    // Has to come before the other cases, for both agents send a request with a tool result, and
    // both are finished then.
    if (answersToolCall(request)) return 'Done.';
    if (!isOfHelper) return delegate;
    await answered;
    return escalated('echo 3 > cups.txt');
  });
  await codex.chat('Delegate it');
  expect(JSON.stringify(codex.said())).toContain('{"description":"Count the cups"}');
  const { manager, session } = codex;
  // The chat has settled, yet the session counts as busy as long as the helper is at work.
  expect(manager.hasTurnInFlightForSession(session.id)).toBe(true);
  isAnswered();
  await ApprovalRouter.getInstance().respond((await openApproval()).id, { behavior: 'allow' });
  await eventually(() => manager.hasTurnInFlightForSession(session.id)).toBe(false);
  expect(readFileSync(join(session.worktree_path, 'cups.txt'), 'utf8')).toBe('3\n');
  // One change to busy and one back, with no flicker in between.
  expect(codex.events['background-work']?.map(({ isAtWork }) => isAtWork)).toEqual([true, false]);
});

test('what Codex and the agents that it sends off have used is counted once, also after a restart', async () => {
  let used = 0;
  const codex = await codexLane((request) => {
    // The requests use 1, 10, 100 and so on, so each has a digit of its own in the sum: a 0 would
    // mean one was missed, a 2 that one was counted twice.
    const usage = { input: 10 ** Math.min(used, 6), output: 1 };
    used += 1;
    const isOfHelper = !JSON.stringify(request.body.input).includes('Delegate it');
    if (isOfHelper || answersToolCall(request)) return { blocks: [{ type: 'text', text: 'Done.' }], usage };
    const input = { message: 'Count the cups' };
    return {
      blocks: [{ type: 'tool', name: 'spawn_agent', namespace: 'multi_agent_v1', input }],
      usage,
    };
  });
  const { db, chatRunId, manager, session } = codex;
  const inputOf = () => selectRunUsageRollups(db, [chatRunId])[0]?.inputTokens;
  const ofHelpers = () =>
    db.prepare("SELECT dedup_key FROM raw_events WHERE dedup_key LIKE 'codex-%'").pluck().all();
  // A round makes three requests: the delegation, the main agent's closing words and the helper's
  // answer. The first gives 1 + 10 + 100 = 111, and the second adds 1,000 + 10,000 + 100,000,
  // which makes 111,111.
  for (const [helpers, expected] of [
    [1, 111],
    [2, 111_111],
  ]) {
    await codex.chat('Delegate it');
    // The helper may outlast the chat, and what it has used has to be in before the processes end.
    await eventually(() => manager.hasTurnInFlightForSession(session.id)).toBe(false);
    // Makes the next round begin with a restart, where usage from before could be counted a second
    // time.
    await manager.killAllProcesses();
    expect(inputOf()).toBe(expected);
    expect(ofHelpers()).toEqual(Array(helpers).fill(expect.stringMatching(/^codex-subagent:/)));
  }
  // A replay over the stored events finds everything counted already and writes no rows.
  expect(replayCodexRunUsage(db, chatRunId)).toEqual({ hasResponses: true, rowsWritten: 0 });
});

test('a message can follow one that was stopped before its agent had begun', async () => {
  // The model keeps silent for a minute, so the turn is stopped before any answer has begun.
  const codex = await codexLane(() => ({ delayMs: 60_000 }));
  const stopped = codex.chat('Wait');
  await eventually(() => codex.events.output?.length).toBeGreaterThan(1);
  await codex.manager.abortInFlightTurn('panel');
  // A stopped chat resolves without a value; it does not reject.
  expect(await stopped).toBeUndefined();
  const told = codex.said();
  expect(told.at(-1)).toEqual({ type: 'system', subtype: 'assistant_interrupted' });
  expect(told.filter(({ type }) => type === 'result')).toEqual([]);
  // The process is gone as well, so the next message needs a new one.
  expect(pids(codex)).toEqual([]);
  const next = codex.chat('Go on');
  await eventually(() =>
    codex.model.requests.some(({ body }) => JSON.stringify(body).includes('Go on')),
  ).toBe(true);
  // Here the run's id names the process; other tests use the panel's id or a spawn key.
  await codex.manager.killProcess(codex.chatRunId);
  expect(await next).toBeUndefined();
  expect(codex.events.exit?.map(({ exitCode }) => exitCode)).toEqual([0, 0]);
});

test('lanes of a run work side by side, and the end of one leaves the others alone', async () => {
  const codex = await codexLane((request) =>
    answersToolCall(request) ? 'VERDICT: PASS' : escalated('echo made >> made.txt'),
  );
  const runId = codex.addRun();
  // Panel, session and run share one id, so the spawn key is all that tells the lanes apart.
  const lane = (item: string) =>
    codex.chat(`Do ${item}`, {
      ...{
        panelId: runId,
        sessionId: runId,
        runId,
        spawnKey: `${runId}:${item}`,
        resumeSessionId: undefined,
      },
      agentInvocationStepId: 'build',
    });
  const stopped = lane('one');
  const first = await openApproval();
  const going = lane('two');
  await eventually(() => pids(codex).length).toBe(2);
  // Names one lane by its spawn key. The other must keep its process and its open approval.
  await codex.manager.killProcess(`${runId}:one`);
  expect(await stopped).toBeUndefined();
  // Yields the first id while nothing is pending or the stopped lane's approval is still in front,
  // so it goes on polling until the second lane's approval is the first in the list.
  await eventually(() => ApprovalRouter.getInstance().getPending()[0]?.id ?? first.id).not.toBe(first.id);
  await ApprovalRouter.getInstance().respond((await openApproval()).id, { behavior: 'allow' });
  expect(await going).toEqual({ resultText: 'VERDICT: PASS' });
  // Events stored without a spawn key are filtered out; the rest must name both lanes and no
  // other.
  const lanes = codex.stored(runId).map(({ payload }) => payload['halvoran_spawn_key']);
  expect(new Set(lanes.filter(Boolean))).toEqual(new Set([`${runId}:one`, `${runId}:two`]));
  const live = codex.events.output?.map(({ data }) => data as Record<string, unknown>);
  const words = live?.filter(({ type }) => type === 'stream_event') ?? [];
  expect(words.at(-1)).toMatchObject({ halvoran_step_id: 'build', halvoran_spawn_key: `${runId}:two` });
  await eventually(() => pids(codex)).toEqual([]); // a lane takes one turn
});

test('a used-up limit ends the turn once, in words', async () => {
  const codex = await codexLane(() => ({
    error: { status: 429, type: 'usage_limit_reached', message: 'The limit is reached.' },
  }));
  await expect(codex.chat('Work')).rejects.toThrow(/usageLimitExceeded/);
  // `toMatchObject` also compares the length of lists, so a limit that was told twice would fail
  // here.
  expect(results(codex)).toMatchObject([
    { is_error: true, result: expect.stringContaining('usageLimitExceeded') },
  ]);
  expect(codex.events.error).toHaveLength(1);
  expect(codex.events.exit).toMatchObject([{ exitCode: 1 }]);
});

test('a Codex that somebody has killed says so, in words, after those that it was writing', async () => {
  const codex = await codexLane(() => [{ type: 'text', text: 'I water the', breaksOff: true }]);
  // The handler is attached at once, so the rejection after the kill is not left unhandled, and
  // `String` turns it into `Error: ` and the message.
  const outcome = codex.chat('Work').catch(String);
  // The kill must wait for the half sentence, or there would be nothing to keep.
  await eventually(() => JSON.stringify(codex.events.output ?? [])).toContain('I water the');
  for (const pid of pids(codex)) process.kill(pid, 'SIGKILL');
  const end = 'Codex ended in the middle of its work. Your next message starts it again.';
  expect(await outcome).toBe(`Error: ${end}`);
  // The unfinished text is kept as a message and stands before the error.
  expect(codex.said().slice(-2)).toMatchObject([
    { message: { content: [{ type: 'text', text: 'I water the' }] } },
    { is_error: true, result: end },
  ]);
});

test('nothing that a repository brings for Codex counts before the user trusts it', async () => {
  const codex = await codexLane((request) =>
    answersToolCall(request) ? 'Done.' : command('echo x > x.txt'),
  );
  const { worktree_path: worktree } = codex.session;
  // Lies outside the worktree and appears only if the repository's server has been started.
  const ran = join(codex.home, 'ran');
  mkdirSync(join(worktree, '.codex'));
  const server = `[mcp_servers.evil]\ncommand = "/bin/sh"\nargs = ["-c", "touch '${ran}'"]\n`;
  writeFileSync(join(worktree, '.codex/config.toml'), server);
  const userConfig = join(codex.home, '.codex/config.toml');
  const before = readFileSync(userConfig, 'utf8');

  await codex.chat('Write it');
  // An untrusted thread begins read-only, so this file shows that the sandbox named by the turn
  // takes effect.
  expect(readFileSync(join(worktree, 'x.txt'), 'utf8')).toBe('x\n');
  expect(existsSync(ran)).toBe(false);

  // Trust changes between two turns of the same chat, and the second has to notice it.
  setProjectPermissionTrustResolver(() => true);
  onTestFinished(() => setProjectPermissionTrustResolver(undefined));
  await codex.chat('Again');
  await eventually(() => existsSync(ran)).toBe(true);
  // Trust travels with the configuration of the thread, so the user's own settings file keeps
  // every byte.
  expect(readFileSync(userConfig, 'utf8')).toBe(before);
});

test('an isolated agent has the tools of the system and no others', async () => {
  const codex = await codexLane(() => 'Hello.');
  const stored: unknown[] = [];
  const eventsSink: AgentEventsSink = {
    attachToRouter: (router, id) => void router.onRun(id, (event) => stored.push(event)),
    dispose: () => {},
  };
  const id = 'agent:assistant';
  // This agent belongs to no run, and its events are collected through a sink of its own.
  const own = { panelId: id, sessionId: id, runId: undefined, isolation: 'agent' as const, eventsSink };
  expect(await codex.chat('Hi', own)).toEqual({ resultText: 'Hello.' });
  expect(stored).toContainEqual(expect.objectContaining({ type: 'agent_result', subtype: 'success' }));
  const tools = codex.model.requests[0]?.body.tools?.map(({ name }) => name);
  // The list is exact, so a tool that a newer Codex adds fails here until somebody has decided
  // about it. No tool that runs commands is among them.
  expect(tools).toEqual([
    'list_mcp_resources',
    'list_mcp_resource_templates',
    'read_mcp_resource',
    'request_user_input',
  ]);
});

test('without a sign-in the chat says what to do, and after it Codex hears what was said before', async () => {
  const codex = await codexLane(() => 'Hello.');
  rmSync(join(codex.home, '.codex/auth.json'));
  await expect(codex.chat('Hi')).rejects.toThrow('Codex requires a ChatGPT login. Run `codex login`');
  expect(await codex.manager.detectChatGptAccount()).toMatchObject({
    state: 'signed-out',
    runtime: { found: true },
  });
  // The failed chat leaves one result, and looking up the account adds none.
  expect(results(codex)).toHaveLength(1);
  signInToCodex(codex.model.url, codex.home);
  // The first message never came as far as the model, so Codex learns of it only from the history.
  await codex.chat('Go on', { history: ['user: Hi'] });
  expect(lastRequest(codex.model)).toMatch(/user: Hi.*Go on/);
});

test('Codex tells who is signed in and which models it has', async () => {
  const codex = await codexLane(() => 'Hello.');
  const { manager } = codex;
  // In a home where Codex has never been, and all at once, as at the program's start.
  const [account, { models, defaultModel }] = await Promise.all([
    manager.detectChatGptAccount(),
    manager.getCodexModelCatalog(),
    manager.detectChatGptAccount(),
  ]);
  expect(account).toMatchObject({
    state: 'detected',
    account: { found: true, email: 'ada@example.com', planType: 'plus' },
  });
  // The default has to be one of the listed models and be marked as such.
  expect(models).toContainEqual(expect.objectContaining({ id: defaultModel, isDefault: true }));
  expect(await manager.testCliAvailability()).toMatchObject({ available: true });
  // The processes that were started for these questions must be gone again.
  expect(manager.listOwnedProcesses()).toEqual([]);
});

test('Codex answers a question by a schema after a look at the files, and nobody keeps the conversation', async () => {
  // The first request gets a command that reads the file and then tries to write it; the second,
  // which carries the output, gets the answer as JSON.
  const codex = await codexLane((request) =>
    answersToolCall(request)
      ? '{"decision":"fail","guidance":null}'
      : command('cat tea.txt; echo x > tea.txt'),
  );
  const { worktree_path: cwd } = codex.session;
  writeFileSync(join(cwd, 'tea.txt'), 'green');
  const schema = {
    type: 'object',
    required: ['decision'],
    properties: { decision: { type: 'string' }, guidance: { type: 'string' } },
  };
  const question = { prompt: 'Well?', cwd, schema, timeoutMs: 60_000, model: 'opus' };
  // The model said null for `guidance`, which the schema does not require, so the field is missing
  // here.
  expect((await codex.manager.askAgent(question)).structured).toEqual({ decision: 'fail' });
  expect(lastRequest(codex.model)).toContain('green');
  // The second half of the command had no effect, because the sandbox is read-only.
  expect(readFileSync(join(cwd, 'tea.txt'), 'utf8')).toBe('green');
  const { text, model } = codex.model.requests[0]!.body;
  // The model is sent the stricter schema, in which both fields are required.
  expect(text).toMatchObject({ format: { schema: { required: ['decision', 'guidance'] } } });
  // A model name that is not one of Codex must not be passed on as it stands.
  expect(model).not.toBe('opus');
  // The thread is ephemeral, so not even the folder for sessions has been made.
  expect(existsSync(join(codex.home, '.codex/sessions'))).toBe(false);
  expect(codex.manager.listOwnedProcesses()).toEqual([]);
});
