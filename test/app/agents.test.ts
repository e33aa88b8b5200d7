/*
 * Plays a whole chat in the started program, with the real agent and a model that answers from a
 * script. The first turn runs to its end and leaves a process in the background; the second is cut
 * off by quitting while its command still sleeps. Both commands write their process ids to files,
 * by which the test sees what is alive before and after. The database is read only once the
 * program has ended.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { agentEnvironment, claudeExecutable } from '../agents';
import { eventually, gitProject, isRunning, temporaryFolder } from '../builders';
import { answersToolCall, type ScriptedBlock, scriptedModel } from '../model/scriptedModel';
import { startApp } from '.';

test('an agent works in a chat, asks before it changes anything, rests, and ends with the program', async () => {
  const { path } = await gitProject();
  const dataDirectory = temporaryFolder();
  const [pidFile, serverPidFile] = [join(dataDirectory, 'agent.pid'), join(dataDirectory, 'server.pid')];
  const bash = (command: string): ScriptedBlock[] => [
    { type: 'tool', name: 'Bash', input: { command, description: 'Work' } },
  ];
  const model = await scriptedModel((request) => {
    // An answered tool call gets plain text, which ends the turn; otherwise the model would ask
    // for a command again.
    if (answersToolCall(request)) return 'It grows.';
    const isSecondTurn = JSON.stringify(request.body.messages).includes('Water it');
    // In the second turn `exec` turns the shell into `sleep`, so the id written by `echo $$` stays
    // right. In the first, `$!` is the id of a `sleep` that outlives its command.
    return bash(
      isSecondTurn
        ? `echo $$ > '${pidFile}'; exec sleep 60`
        : `(sleep 60 & echo $! > '${serverPidFile}'); echo green > tea.txt`,
    );
  });
  const settings = { claudeExecutablePath: claudeExecutable() };
  writeFileSync(join(dataDirectory, 'config.json'), JSON.stringify(settings));
  const app = await startApp({ dataDirectory, env: agentEnvironment(model.url, homedir()) });
  const { page, rpc } = app;

  const sessionId = await page.evaluate(async (folder) => {
    const { projects, sessions, panels } = window.desktopApi;
    const statuses: string[] = [];
    Object.assign(window, { statuses });
    // Repeats in a row count once: running, running, stopped is kept as running, stopped.
    sessions.onUpdated(({ status }) => void (statuses.at(-1) === status || statuses.push(status)));
    const project = await projects.create({ name: 'Garden', path: folder });
    const session = await sessions.getOrCreateMainRepo((project.success && project.data?.id) || 0);
    const id = (session.success && session.data?.id) || '';
    await panels.create({ sessionId: id, type: 'claude' });
    return id;
  }, path);
  const statuses = () => page.evaluate(() => (window as unknown as { statuses: string[] }).statuses);
  const say = (text: string) =>
    page.evaluate(([id, words]) => window.desktopApi.sessions.sendInput(id, words), [
      sessionId,
      text,
    ] as const);

  const allowNextCall = async () => {
    const pending = () => rpc.halvoran.approvals.listPending.query();
    await eventually(pending).toMatchObject([{ toolName: 'Bash' }]);
    // The default only satisfies the types, since the wait above has seen exactly one request.
    const [{ id: approvalId } = { id: '' }] = await pending();
    await rpc.halvoran.approvals.respond.mutate({ approvalId, decision: { behavior: 'allow' } });
  };

  expect(await say('Plant tea')).toMatchObject({ success: true });
  await allowNextCall();
  await eventually(statuses).toEqual(['stopped', 'running', 'completed_unviewed']);
  expect(readFileSync(join(path, 'tea.txt'), 'utf8')).toBe('green\n');

  await say('Water it');
  await allowNextCall();
  // Existence is checked first, because reading a missing file would throw.
  const live = () => [pidFile, serverPidFile].filter((file) => existsSync(file) && isRunning(pidIn(file)));
  await eventually(live).toEqual([pidFile, serverPidFile]);
  expect(await app.quit()).toBe(0);
  // Asked once, without waiting: both processes must be gone by the time the program has quit.
  expect(live()).toEqual([]);
  const db = new Database(join(dataDirectory, 'sessions.db'), { readonly: true });
  const row = db.prepare('SELECT status FROM sessions').get();
  // One row is expected for two turns, as only the first came to its end.
  const changes = db.prepare('SELECT files_changed FROM execution_diffs').pluck().all();
  db.close();
  expect(row).toEqual({ status: 'running' }); // the next start judges what was cut off
  expect(changes).toEqual(['["tea.txt"]']);
});

function pidIn(file: string): number {
  return Number(readFileSync(file, 'utf8'));
}
