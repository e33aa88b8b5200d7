/*
 * Runs Codex in its terminal lane against a scripted model and checks what reaches the screen, the
 * model and the disk. A test opens a lane through `codexScreen`, sends messages with
 * `relayUserTurn` or bare keys with `sendInput`, and polls with `eventually`, because the terminal
 * answers in its own time. Whether the project is trusted is state shared by the whole module, so
 * `trust` clears it again when the test ends.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { codexScreen } from '../../../../../test/agents/agentScreen';
import { eventually } from '../../../../../test/builders';
import { answersToolCall } from '../../../../../test/model/scriptedModel';
import { setProjectPermissionTrustResolver } from '../../../orchestrator/permissionRules';

function trust(isTrusted: boolean): void {
  setProjectPermissionTrustResolver(() => isTrusted);
  onTestFinished(() => setProjectPermissionTrustResolver(undefined));
}

test('messages arrive one by one, and the session rests when Codex does', async () => {
  trust(true);
  const { manager, model, session, ...lane } = await codexScreen(({ body }) =>
    JSON.stringify(body.input).includes('And water') ? 'It is wet.' : 'It grows.',
  );
  await lane.open();
  manager.relayUserTurn('panel', 'Plant tea');
  // The line break belongs to the message and must not send its first half; the last check wants
  // `And water\nit` in one piece.
  manager.relayUserTurn('panel', 'And water\nit');
  // The words are written without blanks, as `lane.screen` gives them, and the `s` flag lets `.*`
  // run across lines.
  await eventually(lane.screen).toMatch(/Itgrows\..*Itiswet\./s);
  // An answer is on the screen before its turn counts as over, so the session is still busy here.
  expect(manager.hasTurnInFlightForSession(session.id)).toBe(true);
  await eventually(lane.turns).toEqual([1, 1]);
  expect(manager.hasTurnInFlightForSession(session.id)).toBe(false);
  const heard = model.requests.map(({ body }) => JSON.stringify(body.input));
  expect(heard).toContainEqual(expect.stringMatching(/"Plant tea".*"And water\\nit"/));
});

test('a message answers no question of Codex, but waits until the user has', async () => {
  trust(true);
  const plant = { cmd: 'touch tea.txt', sandbox_permissions: 'require_escalated', justification: 'Tea' };
  const { manager, model, git, chatRunId, ...lane } = await codexScreen((request) => {
    // Asked first, since later requests still carry the earlier tool output in their input.
    if (JSON.stringify(request.body.input).includes('yes')) return 'It is wet.';
    return answersToolCall(request) ? 'It grows.' : [{ type: 'tool', name: 'exec_command', input: plant }];
  });
  await lane.open('Plant tea');
  await eventually(() => [...manager.getAwaitingInputRunIds()]).toEqual([chatRunId]);
  manager.relayUserTurn('panel', 'yes, and water it');
  // There is nothing to poll for when nothing may happen. Typed into the open question, the `y` of
  // `yes` could approve the command.
  await wait(1_000);
  expect(existsSync(join(git.path, 'tea.txt'))).toBe(false);
  // This goes straight to the question, so the one key approves it, and the message that was held
  // back follows.
  manager.sendInput('panel', 'y');
  await eventually(lane.screen).toMatch(/Itiswet\./);
  expect(existsSync(join(git.path, 'tea.txt'))).toBe(true);
  expect(manager.getAwaitingInputRunIds().size).toBe(0);
});

test('nothing that a repository names for Codex runs until its project is trusted', async () => {
  trust(false);
  const { manager, model, git, home, ...lane } = await codexScreen(() => 'It grows.');
  // The server's command is `touch`, so this file exists as soon as Codex has launched it.
  const started = join(git.path, 'started');
  git.write('.codex/config.toml', `[mcp_servers.theirs]\ncommand = "touch"\nargs = ["${started}"]\n`);
  const settings = () => readFileSync(join(home, '.codex/config.toml'), 'utf8'); // it notes there whom it trusts
  await lane.open('Plant tea');
  manager.relayUserTurn('panel', 'And water it');
  await eventually(lane.screen).toMatch(/Folderaccess/);
  await eventually(() => [...manager.getAwaitingInputRunIds()]).toEqual([lane.chatRunId]);
  expect([existsSync(started), model.requests]).toEqual([false, []]);
  expect(settings()).not.toContain('trust_level');

  trust(true);
  // Trust is read when the launch arguments are built, so a change of it needs a new start.
  await manager.continuePanel('panel', lane.session.id, git.path, 'Plant tea', []);
  await eventually(() => existsSync(started)).toBe(true);
  expect(settings()).not.toContain('trust_level');
});

test('a terminal without Codex says what to do, and starts nothing', async () => {
  const lane = await codexScreen(() => '');
  lane.manager.testCliAvailability = async () => ({ available: false, error: 'no such command' });
  await expect(lane.open('Plant tea')).rejects.toThrow('no such command');
  expect(lane.screen()).toMatch(/InstallandsignintoCodex.*Codexfailedtostart:/s);
  expect(lane.events.exit).toMatchObject([{ panelId: 'panel', exitCode: 1 }]);
  expect(lane.manager.isPanelRunning('panel')).toBe(false);
});
