/*
 * Talks with the real agent program through the running app, while a scripted model gives the
 * answers. One test follows a chat through an approval, queued messages, a stop and a restart; the
 * other follows an agent that runs in a terminal. Messages go in through the window's bridge or
 * the message field, approvals through rpc. The outcome is read from the results gathered in the
 * page and from the requests that the model has received.
 */
import { writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { agentEnvironment, claudeExecutable, settleClaudeHome } from '../agents';
import { eventually, gitProject, temporaryFolder } from '../builders';
import { answersToolCall, type ScriptedModel, scriptedModel } from '../model/scriptedModel';
import { type RunningApp, startApp } from '.';

/** Starts the program with the real agent, each time on the same data. */
function programWith(model: ScriptedModel): () => Promise<RunningApp> {
  // Made once, outside the function that is returned. Each start therefore finds the sessions and
  // conversations of the start before it.
  const dataDirectory = temporaryFolder();
  const settings = { claudeExecutablePath: claudeExecutable() };
  writeFileSync(join(dataDirectory, 'config.json'), JSON.stringify(settings));
  return () => startApp({ dataDirectory, env: agentEnvironment(model.url, homedir()) });
}

/** What a person does in the page with a chat, and the answers that have come in there. */
async function chatPage({ page, rpc }: RunningApp) {
  await page.evaluate(() => {
    const answers: unknown[] = [];
    // The list lives in the window, so it begins empty here, misses whatever came earlier and is
    // lost when the page reloads. Call this again for each program that is started.
    Object.assign(window, { answers });
    window.desktopApi.sessions.onOutput(({ data }) => {
      const message = data as { type: string; result?: string };
      // A result marks the end of a turn. Other messages pass by, so the list grows by one for
      // each finished turn.
      if (message.type === 'result') answers.push(message.result);
    });
  });
  return {
    answers: () => page.evaluate(() => (window as unknown as { answers: string[] }).answers),
    say: (panelId: string, text: string, pendingId?: string) =>
      page.evaluate(
        ([panel, words, id]) => window.desktopApi.panels.continue(panel, words, undefined, undefined, id),
        [panelId, text, pendingId] as const,
      ),
    async allow() {
      const { listPending, respond } = rpc.halvoran.approvals;
      // Exactly one open question is expected, and it may take a while to appear. The empty id in
      // the next line merely satisfies the type.
      await eventually(() => listPending.query()).toHaveLength(1);
      const [{ id: approvalId } = { id: '' }] = await listPending.query();
      await respond.mutate({ approvalId, decision: { behavior: 'allow' } });
    },
  };
}

test('a person talks with an agent in a new session, during its turns too, and goes on after a restart', async () => {
  const { path, branches } = await gitProject();
  // The order of these tests matters, because each request repeats the conversation so far.
  // “Harvest it” has to be looked for first: by then the history also holds “Think”, which would
  // hold up the answer for a minute.
  const model = await scriptedModel((request) => {
    const said = JSON.stringify(request.body.messages);
    if (said.includes('Harvest it')) return 'Enough for a pot.';
    if (said.includes('Think')) return { delayMs: 60_000 };
    // In the JSON text a line break is a backslash and an n. The match therefore needs both
    // waiting messages in a single one, with an empty line between them.
    if (said.includes('Water it\\n\\nWeed it')) return 'Both done.';
    const plant = { type: 'tool', name: 'Bash', input: { command: 'touch tea.txt' } } as const;
    return answersToolCall(request) ? 'It grows.' : [plant];
  });
  const start = programWith(model);
  const app = await start();
  const [sessionId, panelId] = await app.page.evaluate(async (folder) => {
    const { projects, sessions, panels } = window.desktopApi;
    const project = await projects.create({ name: 'Garden', path: folder });
    const projectId = (project.success && project.data?.id) || 0;
    const session = await sessions.createQuick({ projectId, branchName: 'grow-tea', substrate: 'sdk' });
    const id = (session.success && session.data?.sessionId) || '';
    const panel = await panels.create({ sessionId: id, type: 'claude' });
    return [id, (panel.success && panel.data?.id) || ''] as const;
  }, path);
  expect(await branches()).toContain('grow-tea');

  const { say, allow, answers } = await chatPage(app);
  expect(await say(panelId, 'Plant tea')).toEqual({ success: true, data: { queued: false } });
  // The first turn waits for leave to run its command, so it is surely still going on and this
  // message has to queue. That is why the leave is given only after the queue has been looked at.
  expect(await say(panelId, 'Water it', 'first')).toEqual({ success: true, data: { queued: true } });
  await say(panelId, 'Weed it', 'second');
  const waiting = await app.page.evaluate((id) => window.desktopApi.panels.listQueuedInput(id), panelId);
  expect(waiting).toMatchObject({ data: [{ id: 'first', text: 'Water it' }, { id: 'second' }] });
  await allow();
  // Three messages, but two answers: the two that waited were sent together as one turn.
  await eventually(answers).toEqual(['It grows.', 'Both done.']);
  expect(app.output).toContain('path=warm'); // the same process took both turns

  const status = async () => {
    const session = await app.rpc.halvoran.sessions.get.query({ sessionId });
    return session.success && session.data?.status;
  };
  await say(panelId, 'Think about coffee');
  // The model's long delay keeps this turn open. Waiting until it runs makes sure that there is
  // something to stop.
  await eventually(status).toBe('running');
  await app.page.evaluate((id) => window.desktopApi.sessions.stop(id), sessionId);
  await eventually(status).not.toBe('running');
  // Another turn that will not end in time. It makes the next message wait, and the program quits
  // with both of them unfinished.
  await say(panelId, 'Think again');
  await app.page.reload(); // which learns of the project
  await app.page.getByRole('navigation', { name: 'Sessions' }).getByText('grow-tea').click();
  const field = (page: Page) => page.getByRole('textbox', { name: /^Message Claude/ });
  await field(app.page).fill('Do not forget the pot');
  await app.page.keyboard.press('Enter');
  await app.page.getByText('sent when this turn ends').waitFor();
  await app.quit();

  const next = await start();
  await next.page.getByText('sent after your next message').waitFor(); // the turn was cut off
  const later = await chatPage(next);
  await later.say(panelId, 'Harvest it');
  // The first answer is for “Harvest it”. The message kept from before the restart then goes out
  // by itself, and since the history now holds “Harvest it”, the model gives the same answer
  // again.
  await eventually(later.answers).toEqual(['Enough for a pot.', 'Enough for a pot.']);
  const last = JSON.stringify(model.requests.at(-1)?.body.messages);
  // One request holds old and new in their order: the conversation itself was taken up again, and
  // the waiting message came after the new one.
  expect(last).toMatch(/Plant tea.*It grows.*Harvest it.*Do not forget the pot/);
  expect(await next.page.locator('.queued').count()).toBe(0);
});

test('an agent in a terminal takes a message before it is there, and comes back after it was stopped', async () => {
  const { path } = await gitProject();
  // The session's folder is named before it exists: it will lie under worktrees, by the name of
  // the branch.
  settleClaudeHome(homedir(), [join(path, 'worktrees/grow-tea')]);
  const model = await scriptedModel(() => 'It grows.');
  const app = await programWith(model)();
  const session = await app.page.evaluate(async (folder) => {
    const { projects, sessions } = window.desktopApi;
    const project = await projects.create({ name: 'Garden', path: folder });
    const projectId = (project.success && project.data?.id) || 0;
    // No substrate is asked for here, unlike in the chat above, and the answer brings the id of a
    // panel along.
    const created = await sessions.createQuick({ projectId, branchName: 'grow-tea' });
    return created.success ? created.data : undefined;
  }, path);
  const { sessionId = '', claudePanelId = '' } = session ?? {};
  const { say } = await chatPage(app);
  // Before the first request there is nothing to read, and an empty list lets the expectation
  // simply try again.
  const heard = () => JSON.stringify(model.requests.at(-1)?.body.messages ?? []);
  // Said at once, with no wait for the terminal to be ready. The message has to be kept until the
  // agent can take it.
  await say(claudePanelId, 'Plant tea');
  await eventually(heard).toContain('Plant tea');
  await app.page.evaluate((id) => window.desktopApi.sessions.stop(id), sessionId);
  await say(claudePanelId, 'Water it');
  await eventually(heard).toContain('Water it');
  expect(heard()).not.toContain('Plant tea'); // going on with the old conversation is asked for by itself
});
