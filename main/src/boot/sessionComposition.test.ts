/*
 * Plays a start, a stop and a second start against one database, and checks that a session and its
 * panels come back. The shells are real, so the test waits for output instead of assuming it.
 */
import { expect, test } from 'vitest';
import {
  eventually,
  migratedDatabaseService,
  projectWithSession,
  recordingLogger,
  temporaryFolder,
} from '../../../test/builders';
import { setDatabaseService } from '../database';
import { createAppServices } from '../ipc/services';
import { logsManager } from '../services/panels/logPanel';
import { terminalPanelManager } from '../services/terminals';
import { restoreSessions } from './sessionComposition';

test('whoever closes the program finds sessions, tabs and terminals again', async () => {
  const databaseService = migratedDatabaseService();
  setDatabaseService(databaseService);
  const { session } = projectWithSession(databaseService.getDb());
  // Each start gets a fresh services object with just what restoreSessions reads from it. The
  // panel, terminal and log managers are module singletons, though, and are shared by both starts.
  const start = () => {
    const services = createAppServices();
    Object.assign(services, { databaseService, logger: recordingLogger(), rpcContext: {} });
    return { services, stop: restoreSessions(services).stop! };
  };

  const first = start();
  first.services.sessionManager.updateSession(session.id, { status: 'running' });
  const panel = await first.services.panelManager.createPanel({ sessionId: session.id, type: 'terminal' });
  const folder = temporaryFolder();
  await terminalPanelManager.initializeTerminal(panel, '/');
  // The typed line contains `40 + 2` and the shell answers with 42, so the wait is for the result
  // and not for the echo of the input. By then the `cd` has also taken effect.
  terminalPanelManager.writeToTerminal(panel.id, `cd ${folder} && echo $((40 + 2))\r`);
  await eventually(() => terminalPanelManager.getTerminalState(panel.id)?.scrollbackBuffer).toContain('42');
  // Still asleep when stop is called, so the stop has to end it.
  await logsManager.startScript({ sessionId: session.id, command: 'sleep 60', cwd: folder });
  await first.stop();
  expect([...terminalPanelManager.listOwnedShells(), ...logsManager.listOwnedShells()]).toEqual([]);

  const { services } = start();
  // It was left as running, which cannot be true after a new start.
  expect(services.sessionManager.getSession(session.id)?.status).toBe('stopped');
  const [terminal, logs] = services.panelManager.getPanelsForSession(session.id);
  // The terminal was opened in `/`, so finding the folder here shows that the directory was saved
  // at the stop and not at the opening.
  expect(terminal?.state.customState).toMatchObject({
    cwd: folder,
    scrollbackBuffer: expect.stringContaining('42'),
  });
  expect(logs?.state.customState).toMatchObject({ isRunning: false, command: 'sleep 60' });
});
