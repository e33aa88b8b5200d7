import { spawn } from 'node-pty';
import { expect, onTestFinished, test } from 'vitest';
import { eventually, isRunning, recordingLogger, temporaryFolder } from '../../../../test/builders';
import { RunShellManager } from './runShellManager';

function runShells() {
  const worktrees: Record<string, string> = { first: temporaryFolder(), second: temporaryFolder() };
  const screens: Record<string, string> = {};
  const emitBytes = (terminalId: string, chunk: string) => {
    screens[terminalId] = (screens[terminalId] ?? '') + chunk;
  };
  const resolveWorktree = (runId: string) => worktrees[runId] ?? null;
  const shells = new RunShellManager(resolveWorktree, emitBytes, spawn, recordingLogger());
  onTestFinished(() => shells.destroyAll());
  return { shells, worktrees, screens };
}

test('a run has a terminal in its worktree, and more when asked for', async () => {
  const { shells, worktrees, screens } = runShells();
  expect([shells.open('first'), shells.open('first')]).toEqual(['first', 'first']);
  const tab = shells.openAdditional('first')!;
  expect(tab).toMatch(/^first::t\d+$/);
  expect(shells.listOwnedShells().map(({ terminalId, worktreePath }) => [terminalId, worktreePath])).toEqual([
    ['first', worktrees.first],
    [tab, worktrees.first],
  ]);

  shells.resize(tab, 70, 20);
  shells.write(tab, 'echo "[$(stty size)|${HALVORAN_RUN_ID-none}]"\r');
  await eventually(() => screens[tab]).toContain('[20 70|none]');
  expect(shells.getBacklog(tab)).toBe(screens[tab]);
  expect(shells.getBacklog('never opened')).toBe('');
});

test('a run without a worktree gets no terminal', () => {
  const { shells } = runShells();
  expect([shells.open('third'), shells.openAdditional('third')]).toEqual([null, null]);
  expect(shells.listOwnedShells()).toEqual([]);
});

test('a shell that ends frees its place, and a new one keeps it', async () => {
  const { shells } = runShells();
  shells.open('first');
  shells.write('first', 'exit\r');
  await eventually(() => shells.isOpen('first')).toBe(false);

  shells.open('first');
  const [closed] = shells.listOwnedShells();
  shells.closeOne('first');
  shells.open('first');
  await eventually(() => isRunning(closed!.pid)).toBe(false);
  expect(shells.isOpen('first')).toBe(true);
});

test('closing a run ends all of its terminals and no other', async () => {
  const { shells } = runShells();
  shells.open('first');
  shells.openAdditional('first');
  shells.open('second');
  const pids = shells.listOwnedShells().map(({ pid }) => pid);

  shells.close('first');
  expect(shells.listOwnedShells().map(({ runId }) => runId)).toEqual(['second']);
  shells.destroyAll();
  expect(shells.isOpen('second')).toBe(false);
  await eventually(() => pids.filter(isRunning)).toEqual([]);
});
