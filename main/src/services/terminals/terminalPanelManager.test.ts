import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { spawn } from 'node-pty';
import { expect, onTestFinished, test } from 'vitest';
import type { PanelEvent } from '../../../../shared/types/panels';
import { eventually, isRunning, projectWithSession, temporaryFolder } from '../../../../test/builders';
import { panelRegistry } from '../../../../test/builders/panelRegistry';
import { clearShellPathCache } from '../../utils/shellPath';
import { TerminalPanelManager } from './terminalPanelManager';

async function terminalPanel() {
  const { db, logger, bus, pushes, pushToPage, panelManager } = panelRegistry();
  const { session } = projectWithSession(db.getDb());
  const events: PanelEvent[] = [];
  bus.subscribePanel('test', (event) => events.push(event));
  const panel = await panelManager.createPanel({ sessionId: session.id, type: 'terminal' });
  const terminals = new TerminalPanelManager({ panelManager, pushToPage, spawn, logger });
  onTestFinished(() => terminals.destroyAllTerminals());
  const folder = temporaryFolder();
  const stored = () => db.getPanel(panel.id)!.state.customState;
  const screen = () =>
    pushes.flatMap(([channel, output]) => (channel === `halvoran:shell:${panel.id}` ? output : [])).join('');
  return { session, panel, panelManager, terminals, folder, stored, events, logger, screen };
}

test('a shell works in the folder of the session and knows where it belongs', async () => {
  const { session, panel, terminals, folder, stored, screen } = await terminalPanel();
  await Promise.all([terminals.initializeTerminal(panel, folder), terminals.initializeTerminal(panel, '/')]);
  expect(terminals.listOwnedShells()).toMatchObject([{ runId: session.id, terminalId: panel.id }]);
  expect(stored()).toMatchObject({ isInitialized: true, cwd: folder, dimensions: { cols: 80, rows: 30 } });

  terminals.writeToTerminal(
    panel.id,
    'echo "[$PWD|$WORKTREE_PATH|$HALVORAN_WORKTREE|$HALVORAN_SESSION_ID|$HALVORAN_PANEL_ID|$TERM|$COLORTERM]"\r',
  );
  const place = [folder, folder, folder, session.id, panel.id, 'xterm-256color', 'truecolor'].join('|');
  await eventually(() => screen().replace(/[\r\n]/g, '')).toContain(`[${place}]`);
  expect(terminals.getTerminalState(panel.id)?.scrollbackBuffer).toBe(screen());
});

test('a tab that is closed before the PATH is known gets no shell', async () => {
  const { panel, panelManager, terminals, folder } = await terminalPanel();
  clearShellPathCache();
  const starting = terminals.initializeTerminal(panel, folder);
  await panelManager.deletePanel(panel.id);
  await starting;
  expect(terminals.listOwnedShells()).toEqual([]);
});

test('a closed terminal leaves its folder, its size and its commands to the next one', async () => {
  const { panel, terminals, folder, stored, screen, events } = await terminalPanel();
  await terminals.initializeTerminal(panel, folder);
  terminals.resizeTerminal(panel.id, 100, 40);
  terminals.writeToTerminal(panel.id, 'mkdir inner && cd inner && stty size\r');
  await eventually(screen).toContain('40 100');
  await eventually(() => events).toMatchObject([{ type: 'files:changed' }]);

  terminals.destroyTerminal(panel.id);
  expect(terminals.isTerminalInitialized(panel.id)).toBe(false);
  const inner = join(folder, 'inner');
  await eventually(stored).toMatchObject({
    cwd: inner,
    dimensions: { cols: 100, rows: 40 },
    commandHistory: ['mkdir inner && cd inner && stty size'],
    scrollbackBuffer: screen(),
  });

  rmSync(inner, { recursive: true });
  await terminals.initializeTerminal(panel, inner);
  expect(stored().cwd).toBe(folder);
});

test('a password is not kept', async () => {
  const { panel, terminals, folder, screen } = await terminalPanel();
  await terminals.initializeTerminal(panel, folder);
  terminals.writeToTerminal(panel.id, 'stty -echo; echo Password:; read answer; stty echo; echo got it\r');
  await eventually(screen).toContain('Password:\r\n');
  terminals.writeToTerminal(panel.id, 'hunter2\r');
  await eventually(screen).toContain('got it\r\n');
  terminals.writeToTerminal(panel.id, 'echo $((40 + 2))\r');
  await eventually(screen).toContain('42');
  expect(terminals.getTerminalState(panel.id)?.commandHistory).toEqual([
    'stty -echo; echo Password:; read answer; stty echo; echo got it',
    'echo $((40 + 2))',
  ]);
});

test('the end of a shell frees its panel, unless a new one has begun', async () => {
  const { panel, terminals, folder, events } = await terminalPanel();
  await terminals.initializeTerminal(panel, folder);
  const [first] = terminals.listOwnedShells();
  terminals.destroyTerminal(panel.id);
  await terminals.initializeTerminal(panel, folder);
  await eventually(() => isRunning(first!.pid)).toBe(false);
  expect(terminals.isTerminalInitialized(panel.id)).toBe(true);
  expect(events).toEqual([]);

  terminals.writeToTerminal(panel.id, 'exit 3\r');
  await eventually(() => events).toMatchObject([{ type: 'process:ended', data: { exitCode: 3 } }]);
  expect(terminals.isTerminalInitialized(panel.id)).toBe(false);
  expect(terminals.getTerminalState(panel.id)).toBeNull();
});

test('a terminal that is gone is reported and changes nothing', async () => {
  const { terminals, logger } = await terminalPanel();
  terminals.resizeTerminal('ghost', 1, 1);
  await terminals.saveTerminalState('ghost');
  terminals.destroyTerminal('ghost');
  expect(logger.lines.filter((line) => line.startsWith('warn'))).toEqual([
    'warn: [TerminalPanelManager] Terminal ghost not found for resize',
    'warn: [TerminalPanelManager] Terminal ghost not found for state save',
  ]);
});

test.each([
  ['  GIT ADD .', true],
  ['cat > notes.txt', true],
  ['view notes.txt', true], // begins with "vi"
  ['cat notes.txt', false],
  ['git status', false],
])('"%s" changes files: %s', async (command, isFileOperation) => {
  const { terminals } = await terminalPanel();
  expect(terminals.isFileOperationCommand(command)).toBe(isFileOperation);
});
