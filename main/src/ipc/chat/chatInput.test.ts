/*
 * Drives the chat requests through a program built by chatProgram, with scripted agents in the
 * place of real ones. The tests of structured chats begin with codexChat, whose agent records its
 * spawns and can be told to refuse. The tests of terminals use Parrot, which records its starts
 * and echoes what is typed. Spawns and starts add up over a test, so the order of its steps
 * decides the later expectations. Some work goes on after a request has been answered, and
 * eventually polls for its outcome.
 */
import { mkdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { parseAgentProviderDisabled, setAgentProviderAccessResolver } from '../../../../shared/agents';
import { encodeCwd } from '../../../../shared/utils/encodeCwd';
import { ScriptedAgent } from '../../../../test/agents/scriptedAgent';
import { ScriptedTerminal } from '../../../../test/agents/scriptedTerminal';
import { eventually } from '../../../../test/builders';
import { chatProgram } from '../../../../test/builders/chatProgram';
import { wakeWaitingMessages } from '../../database/repositories/waitingMessages';

/** A chat with Codex. */
async function codexChat() {
  const codex = new ScriptedAgent({});
  const program = await chatProgram({ codexSdkManager: codex });
  const { ask, project, sessionManager } = program;
  const created = await ask('sessions:create-quick', { projectId: project.id, agentProvider: 'codex' });
  // A failed request leaves the id empty, so the trouble shows in the expectations of the test and
  // not here.
  const { sessionId = '' } = (created.success && created.data) || {};
  // The type is 'claude' for a chat with Codex too: it marks the panel as a chat, while the
  // provider of the session decides who answers.
  const panel = await ask('panels:create', { sessionId, type: 'claude' });
  const panelId = (panel.success && panel.data?.id) || '';
  const said = () =>
    sessionManager
      .getPanelConversationMessages(panelId)
      .map(({ message_type, content }) => [message_type, content]);
  return { ...program, codex, sessionId, panelId, said };
}

test('what comes in during a turn follows as one message, whatever goes wrong on the way', async () => {
  const { ask, codex, sessionId, panelId, said, statusOf } = await codexChat();
  // The two gaps are the model and the fast mode, which stay at their defaults. Without an id the
  // handler makes one up.
  const say = (text: string, id?: string) => ask('panels:continue', panelId, text, undefined, undefined, id);
  const waiting = async () => {
    const answer = await ask('panels:list-queued-input', panelId);
    return answer.success && answer.data?.map(({ id }) => id);
  };
  expect(await say('Plant tea')).toEqual({ success: true, data: { queued: false } });
  expect(statusOf(sessionId)).toBe('running');
  // The first turn is still running, so this one has to wait, and it keeps the id 'a' that the
  // page gave it.
  expect(await say('Water it', 'a')).toEqual({ success: true, data: { queued: true } });
  await ask('panels:queue-input', panelId, 'b', ' Weed it ');
  await ask('panels:queue-input', panelId, 'c', 'Sing to it');
  // Withdrawn before the turn ends, so these words must not turn up in the conversation at the
  // end.
  expect(await ask('panels:dequeue-input', panelId, 'c')).toMatchObject({ data: { dequeued: true } });
  codex.say(panelId, sessionId, 'It grows.');

  // Set before the turn ends, so that the start of the follow-up fails. Both messages must then go
  // back to waiting, in their order, and not be lost.
  codex.refusal = 'Codex app-server failed to start';
  codex.endTurn(panelId);
  await eventually(waiting).toEqual(['a', 'b']);
  expect(codex.spawns).toHaveLength(1);
  codex.refusal = undefined;
  // A new message gets a turn of its own, ahead of the two that still wait.
  await say('Go on');
  expect(codex.spawns[1]?.history).toEqual(['user: Plant tea', 'assistant: It grows.']); // it has no conversation
  codex.endTurn(panelId, 1);
  // The third spawn carries both waiting messages, joined by a blank line and without the spaces
  // around 'Weed it'.
  await eventually(() => codex.spawns.length).toBe(3);
  expect(await waiting()).toEqual([]);
  expect(said()).toEqual([
    ['user', 'Plant tea'],
    ['assistant', 'It grows.'],
    ['user', 'Go on'],
    ['user', 'Water it\n\nWeed it'],
  ]);
});

test('a session stays at work while somebody goes on for the agent that has answered', async () => {
  const { ask, codex, sessionId, panelId, statusOf } = await codexChat();
  await ask('panels:continue', panelId, 'Plant tea');
  // Stands for other work in the same session. The end of this panel's turn alone must then not
  // bring the session to rest.
  codex.hasTurnInFlightForSession = () => true;
  codex.endTurn(panelId);
  expect(statusOf(sessionId)).toBe('running');
});

test('nothing waits for an agent that was switched off meanwhile', async () => {
  const { ask, panelId } = await codexChat();
  await ask('panels:continue', panelId, 'Plant tea');
  setAgentProviderAccessResolver(() => false);
  // The resolver is shared by the whole module, so leaving it in place would switch the agents off
  // for the tests that follow.
  onTestFinished(() => setAgentProviderAccessResolver(null));
  for (const answer of [
    await ask('panels:continue', panelId, 'Water it'),
    await ask('panels:queue-input', panelId, 'a', 'Water it'),
  ]) {
    // The error must be one from which the provider can be read back, which a plain sentence would
    // not allow.
    expect(parseAgentProviderDisabled(!answer.success && answer.error)?.provider).toBe('codex');
  }
  expect(await ask('panels:list-queued-input', panelId)).toMatchObject({ data: [] });
});

test('a message that no agent takes leaves the chat as it was', async () => {
  const { ask, codex, sessionId, panelId, said, statusOf, databaseService } = await codexChat();
  codex.refusal = 'Codex app-server failed to start';
  const before = statusOf(sessionId);
  const answer = await ask('panels:continue', panelId, 'Plant tea');
  expect(answer).toEqual({ success: false, error: 'Codex app-server failed to start' });
  // The words of the user must not stay in the conversation either, or a second try would show
  // them twice.
  expect([statusOf(sessionId), said()]).toEqual([before, []]);

  codex.refusal = undefined;
  const { worktree_path, project_id } = databaseService.getSession(sessionId)!;
  const repository = join(databaseService.getProject(project_id!)!.path, '.git');
  // The losses add up: in the second round the worktree is gone as well, and the error about the
  // project must come before the one about the worktree.
  for (const [lost, error] of [
    [worktree_path, 'The worktree of this session is gone.'],
    [repository, 'Nothing is left of this project'],
  ] as const) {
    rmSync(lost, { recursive: true });
    const refusal = { error: expect.stringContaining(error) };
    expect(await ask('panels:continue', panelId, 'Plant tea')).toMatchObject(refusal);
  }
  // After three failures there is no spawn, and the status is the one from before the first.
  expect([codex.spawns, statusOf(sessionId)]).toEqual([[], before]);
});

test('a message outlives a program that ends while its agent still starts', async () => {
  const { ask, codex, panelId, databaseService } = await codexChat();
  // A promise that never settles holds the agent in its start, as if the program ended right
  // there.
  codex.spawnCliProcess = () => new Promise(() => {});
  // Awaiting this would hang the test, since the request waits for that start.
  void ask('panels:continue', panelId, 'Plant tea');
  await wait(0);
  const waiting = () => ask('panels:list-queued-input', panelId);
  // A message on its way to an agent is stored but not listed as waiting. Waking turns it into a
  // waiting one again.
  expect(await waiting()).toMatchObject({ data: [] });
  wakeWaitingMessages(databaseService.getDb()); // as the next start does
  expect(await waiting()).toMatchObject({ data: [{ text: 'Plant tea' }] });
});

test('a message that the conversation holds waits no more, wherever the program ends', async () => {
  const { ask, panelId, databaseService, sessionManager } = await codexChat();
  const stillUnderWay = databaseService.getDb().prepare('SELECT text FROM waiting_messages').pluck();
  const left: unknown[] = [];
  // Listeners run at the very moment of the event, so this catches a row that is still stored when
  // the prompt enters the conversation. Ending there would otherwise deliver the message twice.
  sessionManager.on('panel-prompt-added', () => left.push(...stillUnderWay.all()));
  await ask('panels:continue', panelId, 'Plant tea');
  // The count of one shows that the prompt did arrive, as an empty list alone would also fit a
  // message that was never added.
  expect([sessionManager.getPanelConversationMessages(panelId).length, left]).toEqual([1, []]);
});

test('what waits when somebody stops the agent stays until they go on', async () => {
  const { ask, codex, sessionId, panelId, statusOf, ...program } = await codexChat();
  const { services, panelManager, databaseService } = program;
  await ask('sessions:input', sessionId, 'Plant tea');
  await ask('panels:queue-input', panelId, 'a', 'Water it');
  await services.stopSessionAgents(
    databaseService.getSession(sessionId)!,
    panelManager.getPanelsForSession(sessionId),
  );
  await eventually(() => codex.isPanelRunning(panelId)).toBe(false);
  await wait(20); // time in which the next turn would begin
  // Still one spawn: stopping must not set off the waiting message as the ordinary end of a turn
  // does.
  expect([codex.spawns.length, statusOf(sessionId)]).toEqual([1, 'stopped']);
  // Queueing while the agent rests is a sign to go on, so the older message leaves together with
  // the new one, older first.
  await ask('panels:queue-input', panelId, 'b', 'Weed it');
  await eventually(() => codex.spawns.map(({ prompt }) => prompt)).toEqual([
    'Plant tea',
    'Water it\n\nWeed it',
  ]);
});

/** A terminal agent that repeats what it is told. */
class Parrot extends ScriptedTerminal {
  /**
   * What startPanel was given after the three ids and paths: the prompt comes first, and the
   * conversation to resume is at index 5.
   */
  readonly starts: unknown[][] = [];
  refusal: string | undefined;
  override startPanel = async (panelId = '', sessionId = '', worktreePath = '', ...rest: unknown[]) => {
    // Recorded before the refusal, so failed starts count here too.
    this.starts.push(rest);
    if (this.refusal) throw new Error(this.refusal);
    // The terminal runs cat and ignores the prompt it was started with, so the screen shows typed
    // messages and not those handed over at the start.
    await this.spawnCliProcess({ panelId, sessionId, worktreePath, prompt: 'exec cat' });
  };
  relayUserTurn(panelId: string, text: string): void {
    this.sendInput(panelId, `${text}\n`);
  }
}

test('an agent in a terminal is typed to while it lives, and comes back with the next message', async () => {
  const parrot = new Parrot({});
  let screen = '';
  parrot.on('pty-output', ({ data }) => void (screen += data));
  const { ask, project, databaseService, statusOf } = await chatProgram({ interactiveCliManager: parrot });
  const claudeConfig = { model: 'sonnet', fastMode: true };
  const created = await ask('sessions:create-quick', { projectId: project.id, claudeConfig });
  const { sessionId = '', claudePanelId = '' } = (created.success && created.data) || {};
  await ask('sessions:input', sessionId, 'Plant tea'); // before the terminal is there
  const idle = ['', 'approve', 'sonnet', undefined, true, undefined, undefined, undefined];
  // The prompt is empty because the terminal was opened before the message, which is typed in
  // later. The last setting is the briefing.
  expect(parrot.starts).toEqual([[...idle, expect.stringContaining('Halvoran')]]);

  await eventually(() => screen).toContain('Plant tea');
  expect([parrot.starts.length, statusOf(sessionId)]).toEqual([1, 'running']);
  await parrot.killProcess(claudePanelId);
  await eventually(() => statusOf(sessionId)).not.toBe('running');

  parrot.refusal = 'claude executable not found in PATH';
  // The request succeeds although the start fails: the failure arrives afterwards, as the status
  // and a line in the output.
  expect(await ask('panels:continue', claudePanelId, 'Water it')).toMatchObject({ success: true });
  await eventually(() => statusOf(sessionId)).toBe('error');
  expect(databaseService.getSessionOutputs(sessionId).at(-1)?.data).toContain('claude not found');
  parrot.refusal = undefined;
  // Two messages at once must share one start. The first becomes its prompt and the second is
  // typed, which is why the screen is searched for 'Mulch it'.
  await Promise.all(['Weed it', 'Mulch it'].map((text) => ask('panels:continue', claudePanelId, text)));
  await eventually(() => screen).toContain('Mulch it');
  expect(parrot.starts.map(([prompt]) => prompt)).toEqual(['', 'Water it', 'Weed it']);
});

test('closing a terminal that rests leaves its session as it was, read or unread', async () => {
  const parrot = new Parrot({});
  const { ask, project, databaseService } = await chatProgram({ interactiveCliManager: parrot });
  const created = await ask('sessions:create-quick', { projectId: project.id });
  const { sessionId = '', claudePanelId = '' } = (created.success && created.data) || {};
  await eventually(() => parrot.isPanelRunning(claudePanelId)).toBe(true);
  const before = databaseService.getSession(sessionId);
  await parrot.killProcess(claudePanelId);
  // Compares the whole row, so a changed time or mark of reading would fail as well as a changed
  // status.
  expect(databaseService.getSession(sessionId)).toEqual(before);
  expect(before?.status).toBe('completed');
});

test('a terminal that has ended opens where its agent left off when its user asks for that', async () => {
  const parrot = new Parrot({});
  const { ask, project, databaseService, panelManager } = await chatProgram({
    interactiveCliManager: parrot,
  });
  const created = await ask('sessions:create-quick', { projectId: project.id });
  const { sessionId = '', worktreePath = '', claudePanelId = '' } = (created.success && created.data) || {};
  const other = await panelManager.createPanel({ sessionId, type: 'claude' });
  await ask('panels:continue', other.id, 'Dig'); // is nothing that the first chat should do
  await ask('sessions:input', sessionId, 'Plant tea');
  await parrot.killProcess(claudePanelId);
  await ask('sessions:resume-interactive', sessionId); // no conversation has begun
  await eventually(() => parrot.isPanelRunning(claudePanelId)).toBe(true);
  await parrot.killProcess(claudePanelId);
  // Claude keeps its conversations in a folder named after the working directory. The real path is
  // taken, since a link on the way would give another name.
  const notes = join(homedir(), '.claude/projects', encodeCwd(realpathSync(worktreePath)));
  mkdirSync(notes, { recursive: true });
  // An empty file is enough here: resuming asks whether the conversation exists.
  writeFileSync(join(notes, 'talk.jsonl'), '');
  databaseService.updateSession(sessionId, { claude_session_id: 'talk' });

  expect(await ask('sessions:resume-interactive', sessionId)).toEqual({ success: true });
  await ask('sessions:resume-interactive', sessionId); // is open already
  await parrot.killProcess(claudePanelId);
  rmSync(notes, { recursive: true });
  await ask('sessions:resume-interactive', sessionId); // what was asked for may long be done
  // The third start repeats the unanswered message of this chat, not the 'Dig' of the other. The
  // fourth resumes 'talk', the request on an open terminal adds none, and the fifth begins afresh
  // without the old message.
  expect(parrot.starts.map((settings) => [settings[0], settings[5]])).toEqual([
    ['', undefined],
    ['Dig', undefined],
    ['Plant tea', undefined],
    ['', 'talk'],
    ['', undefined],
  ]);
});

test('a message must have words and somebody to hear them', async () => {
  const { ask, sessionId, panelId, panelManager, codex } = await codexChat();
  const diff = panelManager.getPanelsForSession(sessionId).find(({ type }) => type === 'diff');
  // Covers blank words, an unknown panel, an empty id, a panel that is no chat and an unknown
  // session, and none of them may reach the agent.
  const errors = await Promise.all([
    ask('panels:queue-input', panelId, 'a', ' '),
    ask('panels:continue', panelId, ' '),
    ask('panels:continue', 'nothing', 'Plant tea'),
    ask('panels:continue', '', 'Plant tea'),
    ask('panels:continue', diff?.id ?? '', 'Plant tea'),
    ask('sessions:input', 'nobody', 'Plant tea'),
  ]);
  expect(errors.map((answer) => !answer.success && answer.error)).toEqual([
    'Nothing to queue',
    'Nothing to send',
    'Panel nothing not found',
    'Panel ID is required',
    `Panel ${diff?.id} is no chat`,
    'Session nobody not found',
  ]);
  expect(codex.spawns).toEqual([]);
});
