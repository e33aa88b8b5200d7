/*
 * Runs InteractiveClaudeManager with an agent in a terminal, while a scripted model decides what
 * the agent says and which tools it calls. The tests type through the manager and then watch the
 * screen, the stored conversation, the events and the worktree. Nearly everything arrives with a
 * delay, hence the many `eventually` waits; plain `expect` follows once a state has settled.
 * `lane.turns()` gives the turns begun and the turns ended, so [2, 1] means that one is still
 * under way.
 */
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { settleClaudeHome } from '../../../../../test/agents';
import { terminalLane } from '../../../../../test/agents/terminalLane';
import { eventually } from '../../../../../test/builders';
import { answersToolCall, type ScriptedBlock } from '../../../../../test/model/scriptedModel';
import { createPanel } from '../../../database/repositories/panels';
import { ApprovalRouter } from '../../../orchestrator/approvalRouter';
import { getHalvoranSubdirectory } from '../../../utils/halvoranDirectory';

const tool = (name: string, input: Record<string, unknown>): ScriptedBlock[] => [
  { type: 'tool', name, input },
];
const bash = (command: string) => tool('Bash', { command, description: 'work' });

test('a terminal opens idle and takes turns from the keyboard and from the composer', async () => {
  // Each request carries the whole conversation, so the answer changes as soon as 'second' has
  // been sent.
  const lane = await terminalLane(({ body }) =>
    JSON.stringify(body.messages).includes('second') ? 'answer 2' : 'answer 1',
  );
  const { manager, session } = lane;
  // Resolves when the agent leaves its terminal, so it is kept for the end of the test instead of
  // being awaited here.
  const left = lane.open();
  manager.relayUserTurn('panel', 'too early'); // nobody is there yet, so the caller opens a terminal with it
  await eventually(() => manager.isPanelRunning('panel')).toBe(true);
  expect(manager.hasTurnInFlightForSession(session.id)).toBe(false);

  // The line break inside a relayed text must not submit it: one message arrives, and one turn is
  // counted.
  manager.relayUserTurn('panel', 'first\nline');
  await eventually(lane.turns).toEqual([1, 1]);
  manager.sendInput('panel', 'second');
  // Raw keystrokes begin no turn without an Enter. Waiting for the text on the screen makes sure
  // that the Enter finds it in the composer.
  await eventually(lane.screen).toContain('second');
  manager.sendInput('panel', '\r');
  await eventually(lane.said).toEqual(['first\nline', 'answer 1', 'second', 'answer 2']);
  await eventually(lane.turns).toEqual([2, 2]);
  // The files that the lane writes into the worktree for its agent must not show up as changes of
  // the user.
  expect(await lane.git.git(['status', '--porcelain'])).toBe('');

  manager.endSession('panel');
  await left;
  // `left` resolves after the clean-up, so both maps must be empty by now without further waiting.
  expect([manager.interactiveRuns.size, manager.tailSources.size]).toEqual([0, 0]);
  expect(lane.turns()).toEqual([2, 2]);
});

test('a first message waits until the agent has asked whether to trust the folder', async () => {
  const lane = await terminalLane(() => 'It grows.');
  settleClaudeHome(homedir());
  const { manager } = lane;
  const questions: boolean[] = [];
  manager.on('terminal-question', ({ isOpen }) => questions.push(isOpen));
  void lane.open();
  await eventually(() => manager.isPanelRunning('panel')).toBe(true);
  // The process runs but does not take messages yet. The text has to be held back, or it would be
  // typed into the question about the folder.
  manager.relayUserTurn('panel', 'Plant 2 teas');
  await eventually(lane.screen).toContain('No, exit');
  await eventually(() => questions).toEqual([true]);
  // Arrow down, then Enter: the answer is given with keys, as the question takes no message.
  for (const key of ['\x1b[B', '\r']) {
    await wait(300); // as a person would
    manager.sendInput('panel', key);
  }
  await eventually(lane.said).toEqual(['Plant 2 teas', 'It grows.']);
  // One opening and one closing, although output and transcript can both close the question.
  expect(questions).toEqual([true, false]);
});

test('a person decides about tool calls, and the agent does what was decided', async () => {
  const lane = await terminalLane((request) => {
    // Counts the tool results so far, which numbers the calls: `echo 0`, then `echo 1`, then
    // 'done'. A denied call also leaves a result, so the script moves on.
    const calls = (JSON.stringify(request.body.messages).match(/"tool_result"/g) ?? []).length;
    return calls < 2 ? bash(`echo ${calls} >> tea`) : 'done';
  });
  const approvals = ApprovalRouter.getInstance();
  void lane.open('brew');
  const decide = async (decision: Parameters<typeof approvals.respond>[1]) => {
    await eventually(() => approvals.getPending()).toHaveLength(1);
    await approvals.respond(approvals.getPending()[0]!.id, decision);
  };
  await decide({ behavior: 'deny', message: 'No tea before noon.' });
  await decide({ behavior: 'allow', updatedInput: { command: 'echo coffee >> tea', description: 'work' } });
  await eventually(lane.turns).toEqual([1, 1]);
  // Neither scripted command has run as written: the first was denied and the second replaced by
  // the person's input. Otherwise there would be a 0 or a 1 in the file.
  expect(readFileSync(join(lane.git.path, 'tea'), 'utf8')).toBe('coffee\n');
  await eventually(() => JSON.stringify(lane.said())).toContain('No tea before noon.');
});

test('an agent that nobody watches writes what it likes, except our own files', async () => {
  const settings = getHalvoranSubdirectory('config.json');
  const lane = await terminalLane((request) => {
    const calls = JSON.stringify(request.body.messages).split('"tool_result"').length - 1;
    // With no results yet the agent writes the settings, with one the file 'tea', and with two the
    // list is exhausted and the turn ends.
    const file = [settings, join(lane.git.path, 'tea')][calls];
    return file ? tool('Write', { file_path: file, content: '{}' }) : 'done';
  });
  void lane.open('go', { permissionMode: 'ignore' });
  await eventually(lane.turns).toEqual([1, 1]);
  expect([settings, join(lane.git.path, 'tea')].map((file) => existsSync(file))).toEqual([false, true]);
});

test('a session is busy as long as its agent, also with what waited in the terminal or was cut short', async () => {
  const lane = await terminalLane((request) => {
    // Looks at the newest message alone, since earlier texts such as 'wait for me' stay in the
    // conversation and would match again.
    const last = JSON.stringify(request.body.messages?.at(-1));
    if (last.includes('hello')) return 'hello';
    if (last.includes('wait for me')) return bash('sleep 60');
    return answersToolCall(request)
      ? { delayMs: 700, blocks: [{ type: 'text', text: 'done' }] }
      : bash('true');
  });
  const { manager, events, session, db } = lane;
  createPanel(db, { id: 'panel', sessionId: session.id, type: 'claude', title: 'Chat' });
  const isBusy = () => manager.hasTurnInFlightForSession(session.id);
  void lane.open('go', { permissionMode: 'ignore' });
  // The second request carries the result of `true`, and its answer is delayed by 700 ms. The next
  // message is thus typed while the first turn is still going on.
  await eventually(() => lane.model.requests.length).toBeGreaterThan(1);
  manager.relayUserTurn('panel', 'wait for me');
  await eventually(() => events['turn-end']).toHaveLength(1);
  await eventually(() => JSON.stringify(lane.stored(lane.chatRunId))).toContain('sleep 60');
  // The waiting message has begun a second turn by itself, and `sleep 60` keeps that one open.
  expect([isBusy(), lane.turns()]).toEqual([true, [2, 1]]);
  void lane.open('hello', { panelId: 'sibling', permissionMode: 'ignore' }); // on the same run
  await eventually(() => events['turn-end']?.at(-1)?.panelId).toBe('sibling');
  // The sibling's turn has ended, but a session is busy as long as one of its panels is.
  expect(isBusy()).toBe(true);
  const { conversation } = manager.interactiveRuns.get('panel')!;
  // The session still points to the conversation of the first panel, not to the sibling's later
  // one.
  expect(lane.sessions.getDbSession(session.id)?.claude_session_id).toBe(conversation.id);
  // Escape cuts the turn short. The session has to become free without waiting for the sleep to
  // finish.
  manager.sendInput('panel', '\x1b');
  await eventually(isBusy).toBe(false);
  expect(ApprovalRouter.getInstance().getPending()).toEqual([]);
});

test('it is known when an agent waits for an answer in its terminal', async () => {
  const options = ['Green', 'Black'].map((label) => ({ label, description: label }));
  const questions = [{ question: 'Which tea?', header: 'Tea', multiSelect: false, options }];
  const lane = await terminalLane((request) =>
    answersToolCall(request) ? 'done' : tool('AskUserQuestion', { questions }),
  );
  const { manager, chatRunId } = lane;
  void lane.open('ask me');
  await eventually(() => [...manager.getAwaitingInputRunIds()]).toEqual([chatRunId]);
  await eventually(lane.screen).toContain('Which');
  // Enter takes the option that is highlighted at first, here 'Green'.
  manager.sendInput('panel', '\r');
  await eventually(() => manager.getAwaitingInputRunIds().size).toBe(0);
  await eventually(() => JSON.stringify(lane.said())).toContain('Green');
  // The question was answered in the terminal and must not wait as an approval as well.
  expect(ApprovalRouter.getInstance().getPending()).toEqual([]);
});
