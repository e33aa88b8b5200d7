import { spawn } from 'node-pty';
import { expect, onTestFinished, test } from 'vitest';
import { eventually, insertRun, projectWithSession, temporaryFolder } from '../../../../test/builders';
import { panelRegistry } from '../../../../test/builders/panelRegistry';
import { createContext } from '../../orchestrator/rpc/context';
import { shellsRouter } from '../../orchestrator/rpc/routers/shells';
import { RunShellManager } from './runShellManager';
import { createShellOps, findRunWorktree } from './shellOps';
import { TerminalPanelManager } from './terminalPanelManager';

test('the page types into panels and runs in the same way', async () => {
  const registry = panelRegistry();
  const { logger, panelManager } = registry;
  const db = registry.db.getDb();
  const { session } = projectWithSession(db);
  const terminalPanels = new TerminalPanelManager({ ...registry, spawn });
  const runShells = new RunShellManager(
    (runId) => findRunWorktree(db, runId),
    () => {},
    spawn,
    logger,
  );
  onTestFinished(() => {
    terminalPanels.destroyAllTerminals();
    runShells.destroyAll();
  });
  const shellOps = createShellOps({ db, terminalPanels, runShells });
  const shells = shellsRouter.createCaller(createContext({ shellOps }));

  const panel = await panelManager.createPanel({ sessionId: session.id, type: 'terminal' });
  await terminalPanels.initializeTerminal(panel, temporaryFolder());
  const runId = insertRun(db, { worktree_path: temporaryFolder() });
  const run = await shells.open({ runId });
  const tab = await shells.open({ runId, additional: true });
  expect(run).toEqual({ terminalId: runId });
  expect(tab).not.toEqual(run);

  for (const terminalId of [panel.id, runId, tab.terminalId]) {
    await shells.resize({ terminalId, cols: 90, rows: 25 });
    await shells.write({ terminalId, data: 'stty size\r' });
    await eventually(() => shells.backlog({ terminalId })).toContain('25 90');
    await shells.close({ terminalId });
    const gone = { code: 'NOT_FOUND', message: `Terminal ${terminalId} not found` };
    await expect(shells.write({ terminalId, data: 'x' })).rejects.toMatchObject(gone);
  }

  await expect(shells.open({ runId: 'ghost' })).rejects.toMatchObject({ code: 'NOT_FOUND' });
  const homeless = insertRun(db, { worktree_path: '/no/such/folder' });
  await expect(shells.open({ runId: homeless })).rejects.toMatchObject({ code: 'PRECONDITION_FAILED' });
});
