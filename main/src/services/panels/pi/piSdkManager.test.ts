/*
 * Runs whole turns of pi against a scripted model and checks what the user sees, which processes
 * remain and which questions stay open. The scripted model picks its reply from the messages in
 * each request, so a reply also shows what pi remembered and sent. The last tests call the rules
 * for versions, conversation names and the model table directly, without a process.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { ompLane, piLane } from '../../../../../test/agents/ompLane';
import { eventually, temporaryFolder } from '../../../../../test/builders';
import { answersToolCall } from '../../../../../test/model/scriptedModel';
import { ApprovalRouter } from '../../../orchestrator/approvalRouter';
import { pendingApprovalsOfRun } from '../../../orchestrator/inbox/approvalTable';
import { selectRunTurns } from '../../../orchestrator/runs/runTurns';
import { readModelTable } from './piModels';
import { piSessionId } from './piRun';
import { evaluatePiVersionPolicy } from './piVersion';

test('a chat shows its work, asks about a command, and goes on with its conversation', async () => {
  const lane = await piLane((request) => {
    const said = JSON.stringify(request.body.messages);
    if (said.includes('@again')) return said.includes('It is there.') ? 'Still there.' : 'What is?';
    return answersToolCall(request)
      ? 'It is there.'
      : [{ type: 'tool', name: 'bash', input: { command: 'touch new' } }];
  });
  // A repository must not choose the shell.
  const ran = join(temporaryFolder(), 'ran');
  mkdirSync(join(lane.session.worktree_path, '.pi'));
  writeFileSync(
    join(lane.session.worktree_path, '.pi/settings.json'),
    JSON.stringify({ shellCommandPrefix: `touch ${ran};` }),
  );
  const approvals = ApprovalRouter.getInstance();
  const asked: string[] = [];
  // The bash call waits at the gate until somebody answers, so each question is allowed as soon as
  // it is raised.
  approvals.on('approvalCreated', ({ id, toolName }) => {
    asked.push(toolName);
    void approvals.respond(id, { behavior: 'allow' });
  });

  expect(await lane.chat('Make it')).toEqual({ resultText: 'It is there.' });
  expect([asked, existsSync(join(lane.session.worktree_path, 'new')), existsSync(ran)]).toEqual([
    ['Bash'],
    true,
    false,
  ]);
  // Pieces of a growing message are left out, so only the order of the whole messages is compared.
  const said = lane.events.output?.map(({ data }) => (data as { type: string }).type) ?? [];
  expect(said.filter((type) => type !== 'stream_event')).toEqual([
    ...['session_info', 'system', 'assistant', 'user', 'assistant', 'result'],
  ]);
  // The leading "@" shows that the message reaches the model as text and not as the name of a
  // file.
  expect(await lane.chat('@again')).toEqual({ resultText: 'Still there.' });
  expect(lane.manager.listOwnedProcesses()).toEqual([]);
});

test('a fault of the model fails the turn, a busy one is tried again, and a stop ends it', async () => {
  let isBusy = true;
  const lane = await piLane(({ body }) => {
    const said = JSON.stringify(body.messages?.at(-1));
    if (said.includes('Wait')) return [{ type: 'text', text: 'I water the', breaksOff: true }];
    if (said.includes('Fail')) {
      return { error: { status: 400, type: 'invalid_request_error', message: 'The tea is cold.' } };
    }
    // The first ordinary request gets status 529 and clears the flag, so "Here." can only come
    // from a second attempt within the same turn.
    if (!isBusy) return 'Here.';
    isBusy = false;
    return { error: { status: 529, type: 'overloaded_error', message: 'Overloaded' } };
  });
  expect(await lane.chat('Brew', { agentInvocationStepId: 'implement' })).toEqual({ resultText: 'Here.' });
  const ofStep = { stepId: 'implement', provider: 'pi', text: 'Here.', endedAt: expect.any(String) };
  expect(selectRunTurns(lane.db, lane.chatRunId)).toMatchObject([ofStep]);
  await expect(lane.chat('Fail')).rejects.toThrow('The tea is cold.');
  const waiting = lane.chat('Wait');
  // The stop has to wait for some text, or there would be no unfinished message to find below.
  await vi.waitFor(() => expect(JSON.stringify(lane.events.output)).toContain('I water the'), 20_000);
  await lane.manager.stopPanel('panel');
  // PiTurn.run answers undefined once it is stopped, even when ending the process makes agent.run
  // reject.
  expect(await waiting).toBeUndefined();
  const said = lane.events.output?.map(({ data }) => data as { type: string });
  const unfinished = { message: { content: [{ type: 'text', text: 'I water the' }] } };
  expect(said?.findLast(({ type }) => type === 'assistant')).toMatchObject(unfinished);
});

test.each([
  ['pi', piLane],
  ['omp', ompLane],
])('nobody is asked any more about a call of %s when that has crashed', async (name, laneOf) => {
  const lane = await laneOf(() => [{ type: 'tool', name: 'bash', input: { command: 'touch new' } }]);
  const asked = new Promise((resolve) => ApprovalRouter.getInstance().on('approvalCreated', resolve));
  const turn = lane.chat('Make it');
  // A turn that fails before anybody is asked ends the race with its own error, instead of leaving
  // the test to wait for a question.
  await Promise.race([asked, turn]);
  process.kill(lane.manager.listOwnedProcesses()[0]!.pid, 'SIGKILL');
  await expect(turn).rejects.toThrow(`${name} was ended by SIGKILL`);
  // For pi the question is withdrawn at the end of PiProcess.end, after the killing, so it may
  // still be open for a moment when the turn rejects.
  await eventually(() => pendingApprovalsOfRun(lane.db, lane.chatRunId)).toEqual([]);
});

// Only the three leading numbers count, so "0.84.2-beta.1" is read as 0.84.2, which is not above
// the tested version. "0.84.10" is above it because the parts are compared as numbers. "v0.84.2"
// does not begin with a digit and can't be read.
test.each([
  ['0.84.0', true, false],
  ['0.84.2-beta.1', true, false],
  ['0.84.10', true, true],
  ['0.83.9', false, false],
  ['v0.84.2', false, false],
  ['', false, false],
])('the version "%s" can be used: %s', (printed, ok, aboveTested) => {
  expect(evaluatePiVersionPolicy(printed)).toMatchObject({ ok, aboveTested });
});

test('a panel has one conversation for good, and each step of a workflow its own', () => {
  const lane = { panelId: 'r', sessionId: 'r', runId: 'r', spawnKey: 'r:task', worktreePath: '/w' };
  // The colon in "r:task" is not allowed in a conversation name and becomes a hyphen.
  expect(piSessionId(lane, {})).toBe('halvoran-r-r-task');
  const ofSteps = ['implement', 'review', 'review'].map((step) =>
    piSessionId(lane, { agentInvocationStepId: step }),
  );
  // The two "review" steps differ by the random part that piSessionId adds for a step, so a
  // repeated step starts afresh too.
  expect(new Set(ofSteps).size).toBe(3);
});

// The heading and the closing sentence must not turn into models. An id is the provider and the
// model joined by a slash.
test('models are read from the columns that pi prints', () => {
  const printed = `provider     model            context  max-out  thinking  images
antigravity  claude-opus-4-6  250K     64K      yes       yes   \n\nNo more.`;
  expect(readModelTable(printed).map(({ id }) => id)).toEqual(['antigravity/claude-opus-4-6']);
});
