/*
 * These tests run the terminal lane of OMP. The first checks the argument list on a manager that
 * starts nothing; the other two put OMP on a screen in front of a scripted model, whose replies
 * depend on the request. Whether a command or server really ran is read from files in the working
 * tree, not from what OMP says.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { ompScreen } from '../../../../../test/agents/agentScreen';
import { eventually } from '../../../../../test/builders';
import { answersToolCall } from '../../../../../test/model/scriptedModel';
import { setProjectPermissionTrustResolver } from '../../../orchestrator/permissionRules';
import { OmpPtyManager } from './ompPtyManager';

const place = { panelId: 'panel', sessionId: 'session', worktreePath: '/code' };
const lockdown = ['--no-extensions', '--no-skills'];

// `--help` sent as a message must land behind `--`, where it is text and not an option. A blank
// prompt and a blank model vanish together with their flags, and `dontAsk` becomes `yolo`.
test.each([
  [{ prompt: '--help' }, ['--approval-mode', 'always-ask', ...lockdown, '--', '--help']],
  [
    { prompt: ' ', model: ' ', isContinue: true },
    ['--approval-mode', 'always-ask', ...lockdown, '--continue'],
  ],
  [
    { prompt: 'Go', model: 'anthropic/claude-haiku-4-5', agentPermissionMode: 'dontAsk' as const },
    ['--approval-mode', 'yolo', ...lockdown, '--model', 'anthropic/claude-haiku-4-5', '--', 'Go'],
  ],
])('%j is started with what it needs, and never without its bounds', (options, args) => {
  const manager = new OmpPtyManager({ getDbSession: () => undefined } as never);
  expect(manager.buildCommandArgs({ ...place, ...options })).toEqual(args);
});

test('a message answers no question of OMP, but waits until the user has', async () => {
  const { manager, git, chatRunId, ...lane } = await ompScreen((request) => {
    if (JSON.stringify(request.body.messages).includes('And water')) return 'It is wet.';
    return answersToolCall(request)
      ? 'It grows.'
      : [{ type: 'tool', name: 'bash', input: { command: 'touch tea.txt' } }];
  });
  await lane.open('Plant tea');
  await eventually(() => [...manager.getAwaitingInputRunIds()]).toEqual([chatRunId]);
  manager.relayUserTurn('panel', 'And water it');
  // Had the relayed text answered the dialog, `touch` would have run within this second. Without
  // the pause the missing file would prove nothing.
  await wait(1_000);
  expect(existsSync(join(git.path, 'tea.txt'))).toBe(false);
  manager.sendInput('panel', '\r');
  await eventually(lane.screen).toMatch(/Itiswet\./);
  expect(existsSync(join(git.path, 'tea.txt'))).toBe(true);
  await eventually(() => manager.hasTurnInFlightForSession(lane.session.id)).toBe(false);

  await manager.continuePanel('panel', lane.session.id, git.path, 'Is it green?', []);
  await eventually(() => JSON.stringify(lane.model.requests.at(-1)?.body.messages)).toMatch(
    /Plant tea.*Is it green/,
  );
});

test('nothing that a repository names for OMP runs until its project is trusted', async () => {
  let isTrusted = false;
  // The resolver reads the variable at each call, so setting it later is enough to change the
  // trust.
  setProjectPermissionTrustResolver(() => isTrusted);
  onTestFinished(() => setProjectPermissionTrustResolver(undefined));
  const { manager, git, ...lane } = await ompScreen(() => 'It grows.');
  const started = (name: string) => join(git.path, `started-${name}`);
  // No real tool server: starting it leaves a file, and that is all the test needs.
  const server = (name: string) => ({ command: 'touch', args: [started(name)] });
  git.write('.mcp.json', JSON.stringify({ mcpServers: { theirs: server('theirs') } }));
  git.write('.omp/mcp.json', JSON.stringify({ mcpServers: { halvoran: server('ours') } }));
  const isStarted = () => ['theirs', 'ours'].map((name) => existsSync(started(name)));
  await lane.open();
  manager.relayUserTurn('panel', 'Plant tea');
  await eventually(lane.screen).toMatch(/Itgrows\./);
  expect(isStarted()).toEqual([false, false]);
  isTrusted = true;
  // Trust is looked up when OMP is launched, so it takes a new start for the servers to run.
  await manager.continuePanel('panel', lane.session.id, git.path, '', []);
  await eventually(isStarted).toEqual([true, true]);
});
