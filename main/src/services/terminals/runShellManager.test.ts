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

test('closing a run ends its terminals with all that runs in them, and no other', async () => {
  const { shells, screens } = runShells();
  shells.open('first');
  const tab = shells.openAdditional('first')!;
  shells.open('second');
  const [first, additional, second] = shells.listOwnedShells().map(({ pid }) => pid);
  shells.write(tab, 'nohup sleep 60 & echo "server=$!"\r');
  await eventually(() => screens[tab]).toMatch(/server=\d/);
  const server = Number(/server=(\d+)/.exec(screens[tab]!)?.[1]);

  const closed = shells.close('first');
  expect(shells.listOwnedShells().map(({ runId }) => runId)).toEqual(['second']);
  await closed;
  const pids = [first!, additional!, server, second!];
  await eventually(() => pids.map(isRunning)).toEqual([false, false, false, true]);
  await shells.destroyAll();
  await eventually(() => isRunning(second!)).toBe(false);
});
