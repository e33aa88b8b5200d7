import { readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { agentEnvironment, claudeExecutable } from '../agents';
import { eventually, gitProject, temporaryFolder } from '../builders';
import { answersToolCall, type ScriptedBlock, scriptedModel } from '../model/scriptedModel';
import { startApp } from '.';

test('an agent works in a chat, asks before it changes anything, rests, and ends with the program', async () => {
  const { path } = await gitProject();
  const plantTea: ScriptedBlock = {
    type: 'tool',
    name: 'Write',
    input: { file_path: join(path, 'tea.txt'), content: 'green\n' },
  };
  const model = await scriptedModel((request) => {
    if (JSON.stringify(request.body.messages).includes('Think')) return { delayMs: 60_000 };
    return answersToolCall(request) ? 'It grows.' : [plantTea];
  });
  const dataDirectory = temporaryFolder();
  const settings = { claudeExecutablePath: claudeExecutable() };
  writeFileSync(join(dataDirectory, 'config.json'), JSON.stringify(settings));
  const app = await startApp({ dataDirectory, env: agentEnvironment(model.url, homedir()) });
  const { page, rpc } = app;

  const sessionId = await page.evaluate(async (folder) => {
    const { projects, sessions, panels } = window.desktopApi;
    const statuses: string[] = [];
    Object.assign(window, { statuses });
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

  expect(await say('Plant tea')).toMatchObject({ success: true });
  const pending = () => rpc.halvoran.approvals.listPending.query();
  await eventually(pending).toMatchObject([{ toolName: 'Write' }]);
  const [{ id: approvalId } = { id: '' }] = await pending();
  await rpc.halvoran.approvals.respond.mutate({ approvalId, decision: { behavior: 'allow' } });
  await eventually(statuses).toEqual(['stopped', 'running', 'completed_unviewed']);
  expect(readFileSync(join(path, 'tea.txt'), 'utf8')).toBe('green\n');

  await say('Think about coffee');
  await eventually(statuses).toEqual(['stopped', 'running', 'completed_unviewed', 'running']);
  expect(await app.quit()).toBe(0); // resolves once no process of the program is left
  const db = new Database(join(dataDirectory, 'sessions.db'), { readonly: true });
  const row = db.prepare('SELECT status FROM sessions').get();
  const changes = db.prepare('SELECT files_changed FROM execution_diffs').pluck().all();
  db.close();
  expect(row).toEqual({ status: 'running' }); // the next start judges what was cut off
  expect(changes).toEqual(['["tea.txt"]']);
});
