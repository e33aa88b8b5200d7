/*
 * Checks both things done about tool calls: the hook groups a spawn gets for its permission modes,
 * and the removal of an older gate from a worktree's settings file. The first test only inspects
 * command lines and starts no hook. The second calls remove on a temporary folder once for each
 * state of the file: absent, with an old gate, and without one.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PermissionMode } from '../../../../../shared/types/permissionMode';
import { temporaryFolder } from '../../../../../test/builders';
import { InteractiveSettingsWriter, resolveInlineGatingHooks } from './interactiveSettingsWriter';

test.each<[boolean, PermissionMode | undefined, string | undefined]>([
  [true, undefined, undefined],
  [true, 'default', 'approve'],
  [true, 'acceptEdits', undefined],
  [false, 'auto', undefined],
  [false, 'dontAsk', undefined],
  [false, 'default', 'ignore'],
])('tool calls are gated: %s, in the mode %s and the older one %s', async (isGated, mode, legacyMode) => {
  const { PreToolUse } = await resolveInlineGatingHooks(mode, legacyMode);
  // An ungated mode still starts the same script, but under the matcher for edits. So 'auto'
  // leaves this list empty while PreToolUse keeps its two groups.
  const gates = PreToolUse.filter(({ matcher }) => matcher === '*');
  const commands = gates.map(({ hooks: [hook] }) => hook?.command.match(/\w+ShellHook/)?.[0]);
  expect(commands).toEqual(isGated ? ['preToolUseShellHook'] : []);
  expect(PreToolUse).toHaveLength(2);
  expect(PreToolUse.at(-1)?.matcher).toBe('AskUserQuestion');
});

test('the gate of older releases goes, and everything of the user stays', () => {
  const worktree = temporaryFolder();
  const path = join(worktree, '.claude/settings.json');
  const group = (command: string, timeout?: number) => ({
    matcher: '*',
    hooks: [{ type: 'command', command, timeout }],
  });
  const own = group('./lint.sh');
  const settings = (...groups: object[]) => ({
    permissions: { allow: ['Bash(npm test)'] },
    hooks: { PreToolUse: groups, Stop: [own] },
  });
  const writer = new InteractiveSettingsWriter();
  writer.remove(worktree);
  mkdirSync(join(worktree, '.claude'));
  const gate = group('"/opt/node" "/opt/older/shellHooks/preToolUseShellHook.js"', 86400);
  writeFileSync(path, JSON.stringify(settings(gate, own)));
  writer.remove(worktree);
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual(settings(own));

  // Compact text with trailing blanks differs from the indented layout that remove writes, so
  // equal text proves that nothing was written when no group was dropped.
  const untouched = `${JSON.stringify(settings(own))}  \n`;
  writeFileSync(path, untouched);
  writer.remove(worktree);
  expect(readFileSync(path, 'utf8')).toBe(untouched);
});
