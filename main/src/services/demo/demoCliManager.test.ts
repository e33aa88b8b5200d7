import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { MessageProjection, TypedEventNarrowing } from '../../../../shared/streamParser';
import {
  insertRun,
  migratedDatabase,
  projectWithSession,
  recordingLogger,
  temporaryFolder,
} from '../../../../test/builders';
import { ReviewItemRouter } from '../../orchestrator/reviewItemRouter';
import { canGoOn } from '../../orchestrator/runControl/wakeRun';
import { selectRun } from '../../orchestrator/workflowStore';
import type { CliOutputEvent } from '../panels/cli/AbstractCliManager';
import { DemoCliManager } from './demoCliManager';
import { resetDemoEnvironment } from './demoSandbox';
import { type AskPerson, DemoScriptAborted, DemoScriptContext } from './scriptContext';

// The scripts take their time, so that people can follow. Here it runs faster.
vi.mock('node:timers/promises', async (importOriginal) => {
  const { setTimeout: wait } = await importOriginal<typeof import('node:timers/promises')>();
  const hurriedly: typeof wait = (ms = 0, value, options) => wait(ms / 50, value, options);
  return { setTimeout: hurriedly };
});

function demo(answer = 'Commit it') {
  const db = migratedDatabase();
  const askPerson: AskPerson = async (_runId, _toolUseId, [asked]) => ({
    answers: { [asked?.question ?? '']: answer },
  });
  const manager = new DemoCliManager({}, recordingLogger(), undefined, db, askPerson);
  const output: CliOutputEvent[] = [];
  const exits: unknown[] = [];
  manager.on('output', (event) => void output.push(event));
  manager.on('exit', ({ exitCode }) => void exits.push(exitCode));
  return { db, manager, output, exits };
}

test('each chat turn makes one of its changes to the sample project, and none to another', async () => {
  const { projectPath } = resetDemoEnvironment();
  const { db, manager, output, exits } = demo();
  const { session } = projectWithSession(db);
  const git = (...args: string[]) => execFileSync('git', ['-C', projectPath, ...args], { encoding: 'utf8' });
  await manager.startPanel('chat', session.id, projectPath, 'Show the check-ins');
  expect(git('log', '--format=%s')).toBe('Show how often a habit was checked in\nTrack habits\n');
  expect(git('status', '--porcelain')).toBe('');

  const { formatHabit } = await import(/* @vite-ignore */ join(projectPath, 'src/format.ts'));
  const labels = [0, 1, 2].map((count) => formatHabit({ id: 3, name: 'Read', checkIns: Array(count) }));
  expect(labels).toEqual(['#3 Read', '#3 Read (1 check-in)', '#3 Read (2 check-ins)']);

  await manager.continuePanel('chat', session.id, projectPath, 'Sort them');
  expect(git('log', '-1', '--format=%s')).toBe('Sort the habits by name\n');
  const { handleRequest } = await import(/* @vite-ignore */ join(projectPath, 'src/server.ts'));
  for (const name of ['Walk', 'Read']) handleRequest('POST', '/habits', name);
  expect(handleRequest('GET', '/')).toBe('#2 Read\n#1 Walk');

  output.length = 0;
  await manager.continuePanel('chat', session.id, projectPath, 'And now?');
  await manager.continuePanel('chat', session.id, temporaryFolder(), 'And here?');
  expect(git('rev-list', '--count', 'HEAD')).toBe('3\n');
  expect(JSON.stringify(output.map(({ data }) => data))).toMatch(/already.*untouched sample/);
  expect(exits).toEqual([0, 0, 0, 0]);
});

test('a person who wants to commit for themselves gets the change as it is', async () => {
  const { projectPath } = resetDemoEnvironment();
  const { db, manager } = demo('Leave that to me');
  const { session } = projectWithSession(db);
  await manager.startPanel('chat', session.id, projectPath, 'Show the check-ins');
  const status = execFileSync('git', ['-C', projectPath, 'status', '--porcelain'], { encoding: 'utf8' });
  expect(status).toBe(' M src/format.ts\n');
});

test('a run without a script of its own stores what it says', async () => {
  const { db, manager, output } = demo();
  const runId = insertRun(db, { workflow: 'compound' });
  await manager.spawnCliProcess({ panelId: runId, sessionId: runId, runId, worktreePath: '/', prompt: '' });
  expect(canGoOn(db, selectRun(db, runId)!)).toBe(true);
  const stored = db.prepare('SELECT event_type FROM raw_events WHERE run_id = ?').pluck().all(runId);
  expect(stored).toEqual(['assistant', 'assistant', 'user', 'assistant']);

  const chat = new MessageProjection(runId);
  const narrowing = new TypedEventNarrowing();
  const messages = output.flatMap(({ data }) => chat.project(narrowing.narrow(data)) ?? []);
  expect(messages.map(({ segments }) => segments)).toMatchObject([
    [{ type: 'text' }],
    [{ type: 'tool_call', tool: { name: 'Glob', status: 'success' } }],
    [{ type: 'text' }],
  ]);
});

test('a stopped script says nothing more and ends well', async () => {
  const { manager, output, exits } = demo();
  const spawn = { panelId: 'chat', sessionId: 'session', worktreePath: temporaryFolder(), prompt: '' };
  manager.on('output', () => {
    expect(manager.hasTurnInFlightForSession('session')).toBe(true);
    void manager.killProcess('chat');
  });
  await manager.spawnCliProcess(spawn);
  expect([output.length, exits, manager.isPanelRunning('chat')]).toEqual([1, [0], false]);
});

test('a script waits for people, files its findings as an agent, and ends with its run', async () => {
  const db = migratedDatabase();
  ReviewItemRouter.initialize(db);
  const runId = insertRun(db, { status: 'awaiting_input' });
  const events: unknown[] = [];
  const context = new DemoScriptContext({
    runId,
    sessionId: runId,
    worktreePath: '/',
    db,
    signal: new AbortController().signal,
    emitOutput: (event) => void events.push(event),
    askPerson: async () => ({ answers: { 'Which one?': 'The first' } }),
    logger: recordingLogger(),
  });
  const setStatus = (status: string) => db.prepare('UPDATE workflow_runs SET status = ?').run(status);

  const question = { question: 'Which one?', header: 'Choice', multiSelect: false, options: [] };
  await expect(context.askQuestion([question])).resolves.toEqual({ answers: { 'Which one?': 'The first' } });
  expect(JSON.stringify(events)).toContain(JSON.stringify('{"Which one?":"The first"}'));
  const item = await context.createReviewItem({ kind: 'finding', title: 'Names are cut' });
  expect(db.prepare('SELECT run_id FROM review_items WHERE id = ?').pluck().get(item)).toBe(runId);

  const waiting = context.waitUntilRunning(5);
  setStatus('running');
  await waiting;
  setStatus('completed');
  await expect(context.waitUntilRunning(5)).rejects.toThrow(DemoScriptAborted);
});
