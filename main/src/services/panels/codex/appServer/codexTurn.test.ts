/*
 * Drives an installed Codex executable through whole turns while its model's answers come from a
 * scenario written in the test. The helper sets up a fresh home and worktree, starts the client,
 * then initializes the session and opens a thread, in that order, before it hands out `turn`.
 * Notifications flow from the client into the session, whose events gather in one array that
 * `turn` empties, waits on and projects. The tests read the projected events, and look at the
 * worktree and the client's state for what the events cannot prove.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { agentEnvironment, installedCodex, settleCodexHome } from '../../../../../../test/agents';
import { eventually, temporaryFolder } from '../../../../../../test/builders';
import { answersToolCall, type Scenario, scriptedModel } from '../../../../../../test/model/scriptedModel';
import { CodexAppServerClient } from './client';
import { projectLiveText, projectTurnSessionEvent } from './eventProjector';
import type { ServerRequest } from './serverRequests';
import { CodexAppServerTurnSession, type TurnSessionEvent } from './turnSession';

/** A thread of the real Codex whose model plays the scenario. */
async function codexThread(scenario: Scenario, onServerRequest?: (request: ServerRequest) => void) {
  const home = temporaryFolder();
  const worktree = temporaryFolder();
  const { url } = await scriptedModel(scenario);
  settleCodexHome(url, home);
  const events: TurnSessionEvent[] = [];
  const client = new CodexAppServerClient({
    command: installedCodex().executablePath,
    cwd: worktree,
    env: agentEnvironment(url, home),
    // `session` is declared further down. That works because this callback first runs after
    // `client.start()`, when the constant has its value; starting the client any earlier would
    // make it throw.
    onNotification: (notification) => session.handleNotification(notification),
    onServerRequest,
  });
  const session = new CodexAppServerTurnSession(client, { onEvent: (event) => events.push(event) });
  // Registered before the start, so the process is stopped even if the handshake below fails.
  onTestFinished(() => client.stop());
  client.start();
  await session.initialize({
    clientInfo: { name: 'test', title: 'Test', version: '1' },
    capabilities: { experimentalApi: true, requestAttestation: false },
  });
  await session.startThread({ cwd: worktree, approvalPolicy: 'untrusted', sandbox: 'workspace-write' });
  return {
    worktree,
    client,
    session,
    /** What the chat is told of the turn. */
    async turn(text: string) {
      // Emptied in place, because the session's callback keeps pushing into this same array. A
      // turn then reports its own events and none of the turn before.
      events.length = 0;
      await session.startTurn(text);
      // The end of a turn is read from the session: its active turn id goes back to null.
      await eventually(() => session.activeTurnId).toBeNull();
      const context = { model: 'gpt-5', durationMs: 1 };
      return {
        live: events.flatMap((event) => projectLiveText(event) ?? []),
        said: events
          .flatMap((event) => projectTurnSessionEvent(event, context))
          .filter(({ type }) => type !== 'agent_unknown'),
      };
    },
  };
}

test('Codex runs the commands that people allow, and takes turn after turn in one process', async () => {
  // Taken one by one: the first approval request hears accept, the second decline. Both turns ask
  // for the same command, so only the decision differs.
  const decisions = ['accept', 'decline'];
  const run = (cmd: string) => [{ type: 'tool' as const, name: 'exec_command', input: { cmd } }];
  const codex = await codexThread(
    (request) => (answersToolCall(request) ? 'Done.' : run('touch made.txt && echo made')),
    (request) => request.respond({ decision: decisions.shift() }),
  );
  const call = { type: 'tool_call', name: 'Bash', input: { command: 'touch made.txt && echo made' } };
  const outcome = (content: string, is_error: boolean) => ({
    content: [{ type: 'tool_result', content, is_error }],
  });
  const answer = { role: 'assistant', content: [{ type: 'text', text: 'Done.' }] };

  const first = await codex.turn('Make it');
  expect(first.said).toMatchObject([
    { role: 'user', content: [{ type: 'text', text: 'Make it' }] },
    { role: 'assistant', content: [call] },
    outcome('made\n', false),
    answer,
    { type: 'agent_result', subtype: 'success' },
  ]);
  // The command leaves no live frame, since only an agent message is told while it is being
  // written.
  expect(first.live.map(({ event }) => event)).toEqual([
    { type: 'content_block_start' },
    { type: 'content_block_delta', delta: { text: 'Done.' } },
  ]);
  // `touch` makes an empty file and "made" goes to the output alone, so the empty content shows
  // that the command really ran in the worktree.
  expect(readFileSync(join(codex.worktree, 'made.txt'), 'utf8')).toBe('');

  const second = await codex.turn('Again');
  expect(second.said).toMatchObject([
    { role: 'user' },
    { content: [call] },
    outcome('Permission to use Bash has been denied.', true),
    answer,
    { subtype: 'success' },
  ]);
});

test('a turn can be interrupted, and one that the provider refuses says why', async () => {
  // The promise's executor runs at once and replaces this placeholder before anything can call it.
  let hasBegun = () => {};
  const begins = new Promise<void>((resolve) => {
    hasBegun = resolve;
  });
  // One answer is used up per model request. The first reports that it was asked and then stalls
  // for a minute, which leaves time to interrupt.
  const answers = [
    () => {
      hasBegun();
      return { delayMs: 60_000 };
    },
    () => ({ error: { status: 400, type: 'invalid_request_error', message: 'No such model' } }),
  ];
  const codex = await codexThread(() => answers.shift()?.() ?? 'Late');
  // Not awaited here, because this turn ends only through the interrupt two steps below.
  const turn = codex.turn('Wait');
  await begins;
  await codex.session.interruptTurn();
  expect((await turn).said.at(-1)).toMatchObject({ is_error: true, result: 'Codex turn interrupted' });
  // `[^]*` also matches line breaks, and the provider's error stands on a line below the message.
  expect((await codex.turn('Go')).said.at(-1)).toMatchObject({
    is_error: true,
    result: expect.stringMatching(/No such model[^]*Codex provider error: /),
  });
  expect(codex.client.state).toBe('running');
});
