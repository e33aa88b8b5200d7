/*
 * Checks the arguments that PiPtyManager builds, then a screen of pi that talks to a scripted
 * model. The second test watches two files: one that only the shell prefix from the repository's
 * settings creates, and one that the model's own command creates. Which of them exist shows
 * whether those settings counted.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { piScreen } from '../../../../../test/agents/agentScreen';
import { eventually } from '../../../../../test/builders';
import { answersToolCall } from '../../../../../test/model/scriptedModel';
import { setProjectPermissionTrustResolver } from '../../../orchestrator/permissionRules';
import { PiPtyManager } from './piPtyManager';

const place = { panelId: 'panel', sessionId: 'session', worktreePath: '/code' };

// A prompt that begins with "-" or "@" gets a space in front, so "--help" becomes " --help". A
// prompt of one space is empty once trimmed and is left out, which leaves --continue alone.
test.each([
  [{ prompt: '--help' }, [' --help']],
  [{ prompt: '@tea.txt' }, [' @tea.txt']],
  [{ prompt: ' ', isContinue: true }, ['--continue']],
  [{ prompt: 'Go', model: 'anthropic/claude-haiku-4-5' }, ['--model', 'anthropic/claude-haiku-4-5', 'Go']],
])('%j is started with what it needs, and never without its bounds', (options, args) => {
  const manager = new PiPtyManager({} as never);
  const all = ['--no-extensions', '--no-skills', ...args];
  expect(manager.buildCommandArgs({ ...place, ...options })).toEqual(all);
});

test('pi takes messages at once, and what a repository names for it only from a trusted project', async () => {
  let isTrusted = false;
  setProjectPermissionTrustResolver(() => isTrusted);
  onTestFinished(() => setProjectPermissionTrustResolver(undefined));
  const { manager, git, session, ...lane } = await piScreen((request) =>
    answersToolCall(request)
      ? 'It grows.'
      : [{ type: 'tool', name: 'bash', input: { command: 'touch tea.txt' } }],
  );
  const [started, tea] = [join(git.path, 'started'), join(git.path, 'tea.txt')];
  git.write('.pi/settings.json', JSON.stringify({ shellCommandPrefix: `touch ${started}` }));
  await lane.open();
  manager.relayUserTurn('panel', 'Plant tea\nby the house');
  await eventually(lane.screen).toMatch(/Itgrows\./);
  // The second file proves that the shell did run, so the first is missing because the prefix was
  // ignored.
  expect([existsSync(started), existsSync(tea)]).toEqual([false, true]);
  await eventually(lane.turns).toEqual([1, 1]);

  // The resolver reads this variable at each call, so the next launch gets --approve instead of
  // --no-approve.
  isTrusted = true;
  await manager.continuePanel('panel', session.id, git.path, 'And again', []);
  await eventually(() => existsSync(started)).toBe(true);
  const heard = JSON.stringify(lane.model.requests.at(-1)?.body.messages);
  expect(heard).toMatch(/Plant tea\\nby the house.*And again/);
});
