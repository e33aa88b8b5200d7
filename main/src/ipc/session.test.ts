/*
 * Exercises the session and panel requests through the handlers the page would reach, on a
 * workspace with a real git repository and database. One fixture builds the services, replaces the
 * calls that would end agents and terminals with spies, and records the order of the steps in a
 * shared list. The tests then ask by channel name and check both the answer and what is left on
 * disk, in the branch or in the database.
 */
import { existsSync, mkdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { encodeCwd } from '../../../shared/utils/encodeCwd';
import { eventually } from '../../../test/builders';
import { pageRequests } from '../../../test/builders/pageRequests';
import { workspace } from '../../../test/builders/workspace';
import { ArchiveProgressManager } from '../services/archiveProgressManager';
import { getHalvoranSubdirectory } from '../utils/halvoranDirectory';
import { SessionValidator } from '../utils/sessionValidation';
import { registerSessionHandlers } from './session';

/**
 * Builds a fresh workspace for each test and returns its services together with the spies, the
 * step list and the means to ask and to write.
 */
async function sessionPage() {
  const shop = await workspace();
  const { databaseService, panelManager, sessionManager, worktreeManager, logger } = shop;
  const steps: string[] = [];
  // Returns a function that notes its name when it is called, not when it is made.
  const step = (name: string) => async (): Promise<void> => {
    steps.push(name);
  };
  const spies = {
    cancelHostedRuns: vi.fn(step('cancel runs')),
    stopSessionAgents: vi.fn(step('stop agents')),
    killLiveSession: vi.fn(step('kill terminal')),
  };
  // Archiving is seen through the event that the session manager emits, so 'archive' stands in the
  // list at the moment of that event.
  sessionManager.on('session-deleted', step('archive'));
  // Taken before the spy is installed. Looked up afterwards, `removeWorktree` would be the mock
  // itself and call itself without end.
  const remove = worktreeManager.removeWorktree.bind(worktreeManager);
  vi.spyOn(worktreeManager, 'removeWorktree').mockImplementation(async (...args) => {
    steps.push('remove worktree');
    await remove(...args);
  });
  const archiveProgressManager = new ArchiveProgressManager(logger);
  const page = pageRequests();
  // The spies are spread after the workspace, so they win over services of the same name.
  registerSessionHandlers(page, {
    ...shop,
    ...spies,
    archiveProgressManager,
    sessionValidator: new SessionValidator({
      getSession: (id) => databaseService.getSession(id),
      getPanel: (id) => panelManager.getPanel(id),
    }),
    isTerminalRunning: () => false,
  });
  // Sets columns directly in the database, for states that the tests do not reach through
  // requests. `columns` goes into the statement as SQL, so text values need their own quotes.
  const write = (id: string, columns: string) =>
    databaseService.getDb().prepare(`UPDATE sessions SET ${columns} WHERE id = ?`).run(id);
  return { ...shop, ...spies, archiveProgressManager, steps, write, ask: page.ask };
}

test('a dismissed session ends what runs in it before its worktree goes', async () => {
  const page = await sessionPage();
  const { ask, steps, repository, archiveProgressManager } = page;
  const { id, worktreePath } = await page.addSession('fix-login');
  page.write(id, "substrate = 'interactive', chat_run_id = 'gate'");
  // A hook that fails every commit that runs it. The unfinished work must reach the branch all the
  // same.
  writeFileSync(join(repository.path, '.git/hooks/pre-commit'), '#!/bin/sh\nexit 1\n', { mode: 0o755 });
  // The filter turns content into capitals as git stores it, so 'half done' in the worktree must
  // be 'HALF DONE' in the commit. This shows that the work was stored through the repository's
  // filters.
  await repository.git(['config', 'filter.lock.clean', 'tr a-z A-Z']);
  writeFileSync(join(repository.path, '.git/info/attributes'), 'login.ts filter=lock\n');
  repository.write('login.ts', 'half done', worktreePath);
  let release = () => {};
  // Replaces the recording implementation, which is why 'stop agents' is missing from the expected
  // steps. The promise stays open until `release` is called.
  page.stopSessionAgents.mockReturnValue(new Promise<void>((resolve) => (release = resolve)));

  // Not awaited yet: the request has to hang on the agents while the next lines look at the
  // session.
  const answer = ask('sessions:delete', id);
  await eventually(() => page.stopSessionAgents.mock.calls.length).toBe(1);
  // While the agents are still stopping, the session must not count as archived.
  expect(page.databaseService.getSession(id)?.archived).toBeFalsy();
  release();
  expect(await answer).toEqual({ success: true });
  // The answer can come before the worktree is gone, so the test waits for the background task
  // before it looks at the steps and the disk.
  await eventually(() => archiveProgressManager.getActiveTasks()[0]?.status).toBe('completed');
  expect(steps).toEqual(['cancel runs', 'kill terminal', 'archive', 'remove worktree']);
  expect(existsSync(worktreePath)).toBe(false);
  // Read from the branch, since the folder no longer exists: the branch and the unfinished work
  // outlive the worktree.
  expect(await repository.git(['show', 'fix-login:login.ts'])).toBe('HALF DONE');

  // Empties the same array that the recording functions push to. A new array would not receive
  // their entries.
  steps.length = 0;
  expect(await ask('sessions:delete', id)).toEqual({ success: false, error: 'Session is already archived' });
  expect(await ask('sessions:delete', 'gone')).toEqual({ success: false, error: 'Session not found' });
  // Both refusals have to come before any step, so nothing is stopped or removed for them.
  expect(steps).toEqual([]);
});

test("a dismissed session takes nobody else's folder along", async () => {
  const { ask, addSession, write, sessionManager, project, repository, steps } = await sessionPage();
  const owner = await addSession('shared');
  // Three ways to point at a folder that is not the session's own: working in place, a worktree
  // name that now belongs to another session, and the project's checkout.
  const inPlace = await addSession('shared', { inPlace: true });
  const moved = await addSession('moved');
  write(moved.id, "worktree_name = 'shared'");
  const checkout = await sessionManager.getOrCreateMainRepoSession(project.id);
  for (const { id } of [inPlace, moved, checkout])
    expect(await ask('sessions:delete', id)).toEqual({ success: true });
  expect(steps).not.toContain('remove worktree');
  // Checked on disk as well as in the steps, in case a folder were removed by another way than
  // `removeWorktree`.
  expect([owner.worktreePath, repository.path].map(existsSync)).toEqual([true, true]);
});

test('stopping is recorded once the agents have stopped', async () => {
  const { ask, addSession, sessionManager, stopSessionAgents } = await sessionPage();
  const { id } = await addSession('busy');
  sessionManager.updateSession(id, { status: 'running' });
  // Only the first call fails. The second falls back to the recording implementation and succeeds.
  stopSessionAgents.mockRejectedValueOnce(new Error('It hangs.'));
  expect(await ask('sessions:stop', id)).toEqual({ success: false, error: 'It hangs.' });
  // A failed stop leaves the status at 'running', because agents may still be at work.
  expect(sessionManager.getSession(id)?.status).toBe('running');
  expect(await ask('sessions:stop', id)).toEqual({ success: true });
  expect(sessionManager.getSession(id)?.status).toBe('stopped');
});

test('the session in the checkout is made once, and rests', async () => {
  const { ask, project, sessionManager } = await sessionPage();
  const created = vi.fn();
  sessionManager.on('session-created', created);
  const open = () => ask('sessions:get-or-create-main-repo', project.id);
  // Both requests are started before either is answered, so the second cannot simply find a
  // finished session. One 'session-created' event and equal answers prove that they share it.
  const [first, second] = await Promise.all([open(), open()]);
  expect(first).toMatchObject({ success: true, data: { isMainRepo: true, status: 'stopped' } });
  expect(second).toEqual(first);
  expect(created).toHaveBeenCalledOnce();
});

test('a chat is read as text, as events and as prompts', async () => {
  const { ask, addSession, panelManager, sessionManager } = await sessionPage();
  const { id: sessionId } = await addSession('chat');
  const { id: panelId } = await panelManager.createPanel({ sessionId, type: 'claude' });
  // The conversation messages and the outputs below are stored separately, and the three requests
  // read them in different ways.
  sessionManager.addPanelConversationMessage(panelId, 'user', 'Fix it');
  sessionManager.addPanelConversationMessage(panelId, 'assistant', 'Done');
  sessionManager.addPanelConversationMessage(panelId, 'user', 'Thanks');
  const timestamp = new Date();
  const message = { role: 'assistant', content: [{ type: 'text', text: 'Looking' }] };
  sessionManager.addPanelOutput(panelId, { type: 'json', data: { type: 'assistant', message }, timestamp });
  sessionManager.addPanelOutput(panelId, { type: 'stdout', data: 'noise', timestamp });
  sessionManager.addPanelOutput(panelId, {
    type: 'error',
    data: { error: 'Lost', details: 'Why' },
    timestamp,
  });

  // The array must hold exactly four entries, one more than the three messages added directly. The
  // first timestamp has to end in Z, which marks it as UTC.
  expect(await ask('panels:get-conversation-messages', panelId)).toMatchObject({
    data: [{ timestamp: expect.stringMatching(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\dZ$/) }, {}, {}, {}],
  });
  const prompts = await ask('panels:get-prompts', panelId);
  // The index is the place in the whole conversation, not among the prompts: 'Fix it' is 0, the
  // reply 'Done' takes 1, and 'Thanks' is 2.
  expect(prompts).toMatchObject({
    data: [
      { prompt_text: 'Fix it', output_index: 0, completion_timestamp: expect.any(String) },
      { prompt_text: 'Thanks', output_index: 2 },
    ],
  });
  // Of three outputs two remain: the stdout noise is left out, and the error becomes a system
  // message with its details on a second line.
  expect(await ask('panels:get-json-messages', panelId)).toMatchObject({
    data: [
      { role: 'assistant', segments: [{ content: 'Looking' }], timestamp: expect.stringMatching(/Z$/) },
      { role: 'system', segments: [{ content: 'Lost\nWhy' }] },
    ],
  });
  expect(await ask('panels:get-json-messages', 'gone')).toEqual({
    success: false,
    error: 'Panel gone not found',
  });
});

test("only the first chat is offered the session's conversation, and only while it exists", async () => {
  const { ask, addSession, panelManager, write } = await sessionPage();
  const { id: sessionId, worktreePath } = await addSession('terminal');
  const first = await panelManager.createPanel({ sessionId, type: 'claude' });
  const second = await panelManager.createPanel({ sessionId, type: 'claude' });
  write(sessionId, "claude_session_id = 'talk'");
  // A refusal gives false here, so it cannot be mistaken for the null of a session with nothing to
  // resume.
  const offered = async (panelId?: string) => {
    const answer = await ask('sessions:get-interactive-resume-state', sessionId, panelId);
    return answer.success && answer.data?.claudeSessionId;
  };
  // The session already has a conversation id, but no transcript exists on disk yet, so nothing is
  // offered.
  expect(await offered()).toBeNull();

  // The folder name is made from the resolved path, which differs from `worktreePath` where a
  // symbolic link lies on the way.
  const transcript = join(homedir(), '.claude/projects', encodeCwd(realpathSync(worktreePath)), 'talk.jsonl');
  mkdirSync(dirname(transcript), { recursive: true });
  // An empty file is enough: the offer depends on the transcript being there, not on what it says.
  writeFileSync(transcript, '');
  // Without a panel the session itself is asked about and gets the conversation, as does its first
  // chat. The second chat gets null.
  expect(await Promise.all([offered(), offered(first.id), offered(second.id)])).toEqual([
    'talk',
    'talk',
    null,
  ]);
  expect(await ask('sessions:get-interactive-resume-state', 'gone')).toEqual({
    success: false,
    error: 'Session not found',
  });
});

test('what is pasted lands in a folder of its session, under names of our own', async () => {
  const { ask } = await sessionPage();
  const image = (name: string, type = 'image/webp') => ({ name, type, dataUrl: 'data:x;base64,aGk=' });
  const owner = 'pending_k3x9';
  // Covers a repeated name, a name without an extension, and a name that climbs out of the folder
  // with a type that is no media type. The extension comes from the name, then from the type
  // ('image/webp' gives webp), and png is the last resort.
  const images = [image('shot.PNG'), image('shot.PNG'), image('pasted'), image('../../x./../y', 'text')];
  const paths = await ask('sessions:save-images', owner, images);
  const folder = getHalvoranSubdirectory('artifacts', owner);
  expect(paths.map((path) => dirname(path))).toEqual(images.map(() => folder));
  expect(paths.map((path) => path.split('.').at(-1))).toEqual(['PNG', 'PNG', 'webp', 'png']);
  // Two images share the name 'shot.PNG', yet four different paths come back, so neither
  // overwrites the other.
  expect(new Set(paths).size).toBe(4);
  expect(readFileSync(paths[0] ?? '', 'utf8')).toBe('hi');

  const text = await ask('sessions:save-large-text', '0123456789abcdef0123456789abcdef', 'long');
  expect(readFileSync(text, 'utf8')).toBe('long');
  // Owners that would lead out of the artifacts folder or name nothing, one of them behind the
  // accepted 'pending_' prefix. The request rejects, because its normal answer is a bare path and
  // not an envelope.
  for (const stranger of ['..', 'pending_../x', '', '/etc']) {
    await expect(ask('sessions:save-large-text', stranger, 'x')).rejects.toThrow('names no session');
  }
});
