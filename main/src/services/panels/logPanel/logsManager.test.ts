/*
 * Runs real shell scripts through a LogsManager with a tracker of its own, and reads the outcome
 * from the stored panel state, the events pushed to the page, the session's log and the tracker.
 * Output and ends arrive from child processes in their own time, so those expectations are polled
 * with eventually. The test of a busy script feeds handleOutput directly, and the last one needs
 * the tracker alone.
 */
import { expect, onTestFinished, test } from 'vitest';
import type { LogsPanelState, PanelEvent } from '../../../../../shared/types/panels';
import { eventually, isRunning, projectWithSession, temporaryFolder } from '../../../../../test/builders';
import { panelRegistry } from '../../../../../test/builders/panelRegistry';
import { getSessionLogs } from '../../sessionLogs';
import { LogsManager } from './logsManager';
import { ScriptExecutionTracker } from './scriptExecutionTracker';

/**
 * Several scripts here sleep for a minute. The cleanup at the end of each test ends them, also
 * when an expectation has failed.
 */
function sessionWithScripts() {
  const { db, logger, pushes, pushToPage, panelManager } = panelRegistry();
  const { session, addSession } = projectWithSession(db.getDb());
  const tracker = new ScriptExecutionTracker();
  const logs = new LogsManager({ panelManager, tracker, pushToPage, logger });
  onTestFinished(() => logs.cleanup());

  const folder = temporaryFolder();
  // Each start has an owner, project 1 unless told otherwise, so the tracker takes part in all of
  // them.
  const run = (command: string, given: { sessionId?: string; project?: number; cwd?: string } = {}) =>
    logs.startScript({
      sessionId: given.sessionId ?? session.id,
      command,
      cwd: given.cwd ?? folder,
      owner: { type: 'project', id: given.project ?? 1 },
    });
  const stored = (panelId: string) => db.getPanel(panelId)!.state.customState as unknown as LogsPanelState;
  const events = () =>
    pushes.filter(([channel]) => channel === 'panel:event').map(([, event]) => event as PanelEvent);
  const messages = () =>
    getSessionLogs(session.id).map(({ level, message }) => `${level}: ${message.trim()}`);
  return { session, addSession, panelManager, tracker, logs, folder, run, stored, events, messages, pushes };
}

test('a script runs with the marker of its folder, and its output shows as it comes', async () => {
  const { session, logs, folder, run, stored, events, messages, tracker } = sessionWithScripts();
  // The short sleep keeps the script alive while the next two expectations ask whether it runs.
  const panel = await run(
    'echo "in $PWD|$HALVORAN_WORKTREE"; echo "Warning: deprecated" >&2; sleep 0.1; exit 2',
  );
  expect(await logs.isRunning(session.id)).toBe(true);
  expect(tracker.getRunningScriptId('project')).toBe(1);

  await eventually(() => stored(panel.id).isRunning).toBe(false);
  // The one line on stderr raises both counts, as it is an error by its stream and a warning by
  // its text. The two streams are separate pipes, so the order of their pieces is left open.
  expect(stored(panel.id)).toMatchObject({
    exitCode: 2,
    outputBuffer: expect.arrayContaining([`in ${folder}|${folder}\n`, 'Warning: deprecated\n']),
    errorCount: 1,
    warningCount: 1,
    endTime: expect.any(String),
  });
  const source = { panelId: panel.id, panelType: 'logs', sessionId: session.id };
  expect(events()).toContainEqual({
    type: 'process:output',
    source,
    data: { content: 'Warning: deprecated\n', type: 'stderr' },
    timestamp: expect.any(String),
  });
  expect(events().at(-1)).toMatchObject({ type: 'process:ended', source, data: { exitCode: 2 } });
  expect(messages()).toContain('error: Warning: deprecated');
  expect(messages().at(-1)).toBe('error: Process exited with code 2');
  // Needs no polling: the tracker is released before the end of the script is stored.
  expect(tracker.getRunningScript()).toBeNull();
});

test('stopping ends what the script started, and the next run takes over its tab', async () => {
  const { session, logs, run, stored, events, pushes, tracker } = sessionWithScripts();
  // The shell starts a child and prints its pid, then waits. Killing the shell alone would leave
  // that child running.
  const first = await run('sleep 60 & echo "child $!"; wait');
  await eventually(() => stored(first.id).outputBuffer).toEqual([expect.stringMatching(/^child \d+\n$/)]);
  // From "child 123\n" the split leaves "123\n", and Number ignores the line break.
  const child = Number(stored(first.id).outputBuffer[0]!.split(' ')[1]);

  await logs.stopScript(first.id);
  const second = await run('echo ready; sleep 60');
  expect(second.id).toBe(first.id);
  // One push belongs to the new panel of the first run, the other to the second run, which shows
  // the same panel again.
  expect(pushes.filter(([channel]) => channel === 'panel:created')).toHaveLength(2);
  await eventually(() => isRunning(child)).toBe(false);

  await eventually(() => stored(second.id).outputBuffer).toEqual(['ready\n']);
  expect(stored(second.id)).toMatchObject({ isRunning: true, errorCount: 0 });
  // The end of the first script may arrive after the second has started, and must not mark the
  // shared panel as ended.
  expect(await logs.isRunning(session.id)).toBe(true);
  expect(tracker.getRunningScriptId('project')).toBe(1);

  await logs.cleanup();
  // A process that a signal has ended has no exit code, hence null.
  await eventually(() => events().at(-1)).toMatchObject({ type: 'process:ended', data: { exitCode: null } });
  expect(logs.listOwnedShells()).toEqual([]);
});

test('one script runs at a time, in whichever session', async () => {
  const { session, addSession, logs, run, tracker } = sessionWithScripts();
  const other = addSession();
  await run('sleep 60');
  // Both starts are made at once, but the lock takes them in order: project 2 ends project 1's
  // script in the other session, then project 3 ends project 2's.
  await Promise.all([
    run('sleep 60', { sessionId: other.id, project: 2 }),
    run('sleep 60', { sessionId: other.id, project: 3 }),
  ]);
  expect(logs.listOwnedShells().map(({ runId }) => runId)).toEqual([other.id]);
  await eventually(() => logs.isRunning(session.id)).toBe(false);
  expect(tracker.getRunningScript()).toMatchObject({ type: 'project', id: 3, sessionId: other.id });
});

test('a script that cannot start says why', async () => {
  const { run, stored, messages } = sessionWithScripts();
  // The command is fine, but the folder is missing, so the child emits an error instead of
  // running.
  const panel = await run('true', { cwd: '/no/such/folder' });
  await eventually(() => stored(panel.id).isRunning).toBe(false);
  expect(messages()).toEqual([expect.stringContaining('ENOENT'), 'error: Process exited with code null']);
});

test('a busy script keeps its newest thousand pieces, without a write for each', async () => {
  const { session, logs, stored, pushes } = sessionWithScripts();
  const panel = await logs.getOrCreateLogsPanel(session.id);
  const pieces = Array.from({ length: 1001 }, (_, number) => `line ${number}\n`);
  await Promise.all(pieces.map((piece) => logs.handleOutput(panel.id, session.id, piece, 'stdout')));
  expect(stored(panel.id).outputBuffer).toEqual(pieces.slice(1));
  expect(pushes.filter(([channel]) => channel === 'panel:updated').length).toBeLessThan(5);
});

test('closing and stopping concern only the script they name', () => {
  const tracker = new ScriptExecutionTracker();
  expect(tracker.getRunningScriptId('project')).toBeNull();
  tracker.start({ type: 'project', id: 1, sessionId: 's' });
  // The type matches but the id does not, so neither call may touch project 1.
  tracker.markClosing('project', 2);
  tracker.stop('project', 2);
  expect([tracker.getRunningScriptId('project'), tracker.isClosing()]).toEqual([1, false]);
  tracker.markClosing('project', 1);
  expect(tracker.isClosing()).toBe(true);
  tracker.stop('project', 1);
  expect(tracker.getRunningScript()).toBeNull();
});
