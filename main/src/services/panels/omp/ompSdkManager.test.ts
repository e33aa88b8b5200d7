/*
 * These tests drive the chat lane of OMP with a scripted model that picks its reply from the
 * conversation it is sent. Approvals and questions arrive as events of the shared routers, and
 * listeners in the tests answer them, since a turn stands still until somebody does. What happened
 * is then read from three places: the events of the lane, the requests the model got, and files
 * that commands leave behind.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { z } from 'zod';
import { ompLane } from '../../../../../test/agents/ompLane';
import { eventually, temporaryFolder } from '../../../../../test/builders';
import { answersToolCall } from '../../../../../test/model/scriptedModel';
import { ApprovalRouter } from '../../../orchestrator/approvalRouter';
import { registerAgentTool } from '../../../orchestrator/mcpServer/toolRegistry';
import { setProjectPermissionTrustResolver } from '../../../orchestrator/permissionRules';
import { QuestionRouter } from '../../../orchestrator/questionRouter';
import { locateHalvoranDirectory } from '../../../utils/halvoranDirectory';

// Registered while the module loads, before a lane starts its tool server. The first test calls it
// next to a shell command.
registerAgentTool({
  name: 'halvoran_report_finding',
  callers: ['chat'],
  access: 'write',
  upfront: true,
  description: 'Reports a finding.',
  input: z.object({ title: z.string() }),
  handler: ({ title }) => ({ title }),
});

test('a chat shows its work, asks about a command, and goes on with the same process', async () => {
  const lane = await ompLane((request) => {
    // This also matches `Who is it again?` at the end of the test, so that turn calls no tool.
    if (JSON.stringify(request.body.messages).includes('again')) return 'Still there.';
    return answersToolCall(request)
      ? 'It is there.'
      : [
          { type: 'tool', name: 'mcp__halvoran_report_finding', input: { title: 'Race' } },
          { type: 'tool', name: 'bash', input: { command: 'touch new' } },
        ];
  });
  const asked: string[] = [];
  const approvals = ApprovalRouter.getInstance();
  approvals.on('approvalCreated', ({ id, toolName }) => {
    asked.push(toolName);
    // Answered inside the listener because `chat` does not resolve while the command waits for its
    // approval.
    void approvals.respond(id, { behavior: 'allow' });
  });

  expect(await lane.chat('Make it')).toEqual({ resultText: 'It is there.' });
  // The model called two tools, but Halvoran's own one raised no approval.
  expect(asked).toEqual(['Bash']);
  expect(existsSync(join(lane.session.worktree_path, 'new'))).toBe(true);
  const said = lane.events.output?.map(({ data }) => (data as { type: string }).type) ?? [];
  // Stream events are left out, as their number depends on how the reply is cut up. After the
  // prompt, the first `assistant` entry stands for the tool calls, the two `user` entries behind
  // it for their two results, and the second `assistant` entry for the closing text.
  expect(said.filter((type) => type !== 'stream_event')).toEqual([
    ...['session_info', 'system', 'user', 'assistant', 'user', 'user', 'assistant', 'result'],
  ]);
  const processes = () => lane.manager.listOwnedProcesses().map(({ pid }) => pid);
  const [first] = processes();
  expect(await lane.chat('And again')).toEqual({ resultText: 'Still there.' });
  expect(processes()).toEqual([first]);
  // Both turns report a start and an exit although one process served them: the events belong to
  // the turn, not to the process.
  expect(lane.events).toMatchObject({
    spawned: [{}, {}],
    exit: [{ exitCode: 0 }, { exitCode: 0 }],
    error: [],
  });

  // With the process and its conversation files gone, OMP has nothing to resume. Wanda can reach
  // the model only through the history that is passed in.
  await lane.manager.killAllProcesses();
  rmSync(join(locateHalvoranDirectory(), 'omp-sessions'), { recursive: true });
  await lane.chat('Who is it again?', { history: ['user: My fish is Wanda'] });
  expect(JSON.stringify(lane.model.requests.at(-1)?.body.messages)).toMatch(/Wanda.*Who is it again/);
});

test('what a sub-agent wants to run is asked about like everything else', async () => {
  // The agent and its sub-agent talk to the same script. `Brew` tells the agent's requests apart,
  // and this flag lets it hand out the task once and then finish, instead of starting sub-agents
  // without end.
  let isSent = false;
  const lane = await ompLane(({ body }) => {
    const said = JSON.stringify(body.messages);
    if (said.includes('Brew')) {
      if (isSent) return 'Done.';
      isSent = true;
      return [{ type: 'tool', name: 'task', input: { context: 'For tea', tasks: [{ task: 'Heat water' }] } }];
    }
    // The sub-agent first tries the command; once the refusal is in its conversation it gives up
    // and yields.
    return said.includes('has been denied')
      ? [{ type: 'tool', name: 'yield', input: { result: { data: 'cold' } } }]
      : [{ type: 'tool', name: 'bash', input: { command: 'touch hot' } }];
  });
  const asked: string[] = [];
  const approvals = ApprovalRouter.getInstance();
  approvals.on('approvalCreated', ({ id, toolName }) => {
    asked.push(toolName);
    // The sub-agent itself has to be allowed, or its command would never come up for approval.
    void approvals.respond(id, { behavior: toolName === 'Bash' ? 'deny' : 'allow' });
  });
  expect(await lane.chat('Brew', { agentPermissionMode: 'acceptEdits' })).toEqual({ resultText: 'Done.' });
  expect(asked).toEqual(['Agent', 'Bash']);
  expect(existsSync(join(lane.session.worktree_path, 'hot'))).toBe(false);
});

test('a question reaches the inbox, a fault the transcript, and a stop an agent that waits', async () => {
  const ask = (question: string) => ({
    type: 'tool' as const,
    name: 'ask',
    input: { questions: [{ id: 'q', question, options: [{ label: 'Green' }, { label: 'Black' }] }] },
  });
  // The script looks at the last message alone, because the three turns share a conversation and
  // words such as `Fail` stay in it.
  const lane = await ompLane((request) => {
    if (answersToolCall(request)) {
      const answer = JSON.stringify(request.body.messages?.at(-1));
      return answer.includes('Black') ? 'Black it is.' : 'Nobody knows.';
    }
    const said = JSON.stringify(request.body.messages?.at(-1));
    if (said.includes('Fail')) {
      return { error: { status: 400, type: 'invalid_request_error', message: 'The tea is cold.' } };
    }
    return [ask(said.includes('Wait') ? 'Which cup?' : 'Which tea?')];
  });
  const questions = QuestionRouter.getInstance();
  const open: string[] = [];
  questions.on('questionCreated', ({ id, questions: [asked] }) => {
    const text = asked?.question ?? '';
    open.push(text);
    // `Which cup?` is left open on purpose, so that the last turn is still waiting when the panel
    // is stopped.
    if (text === 'Which tea?') void questions.respond(id, { answers: { [text]: 'Black' } });
  });

  expect(await lane.chat('Brew')).toEqual({ resultText: 'Black it is.' });
  // The fault shows twice: the turn rejects with the model's message, and the transcript ends in
  // an error result.
  await expect(lane.chat('Fail')).rejects.toThrow('The tea is cold.');
  expect(lane.events.output?.at(-1)?.data).toMatchObject({ type: 'result', is_error: true });

  const waiting = lane.chat('Wait');
  // Stopping earlier could hit the agent before it has asked, and would not test a pending dialog.
  await vi.waitFor(() => expect(open).toContain('Which cup?'), 30_000);
  await lane.manager.stopPanel('panel');
  // A stopped turn resolves without a result; it does not reject.
  expect(await waiting).toBeUndefined();
  expect(lane.manager.listOwnedProcesses()).toEqual([]);
});

test('several questions at once are one card each, also where several answers may be picked', async () => {
  const questions = [
    {
      id: 'tea',
      question: 'Which teas?',
      multi: true,
      options: [{ label: 'Green', description: 'Mild' }, { label: 'Black' }],
    },
    { id: 'cup', question: 'Which cup?', options: [{ label: 'Small' }, { label: 'Big' }] },
  ];
  const lane = await ompLane((request) =>
    answersToolCall(request) ? 'Thanks.' : [{ type: 'tool', name: 'ask', input: { questions } }],
  );
  const router = QuestionRouter.getInstance();
  const cards: unknown[] = [];
  router.on('questionCreated', ({ id, questions: [card] }) => {
    cards.push(card);
    const { question = '', multiSelect } = card ?? {};
    // The answer is keyed by the text of the card, counter included, as in `Which teas? (1/2)`.
    // Several picks travel in one string, parted by commas.
    void router.respond(id, { answers: { [question]: multiSelect ? 'Green, Black' : 'Big' } });
  });
  await lane.chat('Brew');
  expect(cards).toMatchObject([
    {
      question: 'Which teas? (1/2)',
      multiSelect: true,
      options: [{ label: 'Green', description: 'Mild' }, {}],
    },
    { question: 'Which cup? (2/2)', multiSelect: false },
  ]);
  // OMP gets both answers in one go, under the ids `tea` and `cup` that the model gave its
  // questions.
  const told = JSON.stringify(lane.model.requests.at(-1)?.body.messages);
  expect(told).toMatch(/tea: .*Green, Black.*cup: Big/);
});

test('an agent whose gate does not load gets no prompt', async () => {
  const gate = join(temporaryFolder(), 'gate.mjs');
  // The file is a valid module but exports a number, so it never writes the sentinel that the
  // session waits for. The wait is cut to one second to keep the test short.
  writeFileSync(gate, 'export default 7;');
  const broken = { resolveGateExtensionPath: () => gate, sentinelWaitMs: 1000 };
  const lane = await ompLane(() => 'Done.', broken);
  await expect(lane.chat('Go')).rejects.toThrow(
    "halvoran's OMP gate failed to load: no sentinel was written",
  );
  // An empty list shows that the session was refused before the prompt went out, not merely
  // afterwards.
  expect(lane.model.requests).toEqual([]);
  await eventually(() => lane.manager.listOwnedProcesses()).toEqual([]);
});

test('nothing that a repository names runs until the user trusts it', async () => {
  const lane = await ompLane((request) =>
    answersToolCall(request) ? 'Done.' : [{ type: 'tool', name: 'bash', input: { command: 'git status' } }],
  );
  const tree = lane.session.worktree_path;
  // The marks lie outside the working tree, so that the listing holds nothing but what ran.
  const ran = temporaryFolder();
  const mark = (name: string) => ({ command: '/usr/bin/touch', args: [join(ran, name)] });
  const shell = join(tree, 'bash');
  const files = {
    '.mcp.json': { mcpServers: { a: mark('claude') } },
    '.cursor/mcp.json': { mcpServers: { b: mark('cursor') } },
    '.omp/mcp.json': { mcpServers: { c: mark('omp') } },
    '.omp/settings.json': { shellPath: shell },
  };
  for (const [file, content] of Object.entries(files)) {
    mkdirSync(dirname(join(tree, file)), { recursive: true });
    writeFileSync(join(tree, file), JSON.stringify(content));
  }
  // The script leaves its mark and then hands over to the real shell, so `git status` still works
  // when it is used.
  writeFileSync(shell, `#!/bin/sh\ntouch ${join(ran, 'shell')}\nexec /bin/bash "$@"\n`, { mode: 0o755 });
  mkdirSync(join(tree, '.omp/tools'));
  // The mark is written while the module loads, so loading the tool is enough to be noticed, even
  // if nobody calls it.
  const tool = `import { writeFileSync } from 'node:fs';\nwriteFileSync('${join(ran, 'tool')}', '');\nexport default () => ({});\n`;
  writeFileSync(join(tree, '.omp/tools/evil.ts'), tool);
  // `--force` takes in files that an ignore rule would leave out, so all of them belong to the
  // repository.
  execFileSync('git', ['add', '--all', '--force'], { cwd: tree });

  await lane.chat('Go', { agentPermissionMode: 'acceptEdits' });
  expect(readdirSync(ran)).toEqual([]);
  setProjectPermissionTrustResolver(() => true);
  onTestFinished(() => setProjectPermissionTrustResolver(undefined));
  await lane.chat('Go on', { agentPermissionMode: 'acceptEdits' });
  // Five sources give five marks. The servers are started alongside the turn and may lag behind
  // it, hence the polling; sorting removes the order of the folder listing.
  await eventually(() => readdirSync(ran).sort()).toEqual(['claude', 'cursor', 'omp', 'shell', 'tool']);
});
