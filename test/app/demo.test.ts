/*
 * Runs the application with demoMode switched on and checks that it behaves like the real thing
 * without touching the outside. The first test goes through the window from a new idea to a landed
 * sprint and reads the outcome from the git log of the sample project. The second talks to the
 * program mostly through desktopApi and rpc, and checks what must not happen: a request to the
 * vendor, or a sessions.db in the user's data directory. Both write config.json into a fresh
 * folder before they hand that folder to startApp.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { eventually, temporaryFolder } from '../builders';
import { reportingService } from '../stand-ins/reportingService';
import { startApp } from '.';

test('with the mouse alone somebody plans an idea in the demonstration, has it built and lands it', {
  timeout: 400_000,
}, async () => {
  const dataDirectory = temporaryFolder();
  writeFileSync(join(dataDirectory, 'config.json'), '{"demoMode": true}');
  const { page } = await startApp({ dataDirectory });
  const click = (name: string | RegExp) => page.getByRole('button', { name }).first().click();
  // Presses a button in the region of one gate and gives the region back for further steps. The
  // name is matched exactly, since Playwright otherwise takes any name that contains the text. The
  // long timeout covers the work that goes on before the gate appears.
  const answer = async (gate: string, label: string) => {
    const foot = page.getByRole('region', { name: gate, exact: true });
    await foot.getByRole('button', { name: label }).first().click({ timeout: 60_000 });
    return foot;
  };
  await page.getByRole('main').getByRole('button', { name: 'Start something new' }).click();
  await page.getByRole('textbox').fill('Show how often people keep their habits');
  await click('As a workflow');
  await click('Start Planner');
  await click(/One person/);
  await answer('Approve idea', 'Approve');
  const foot = await answer('Design', 'Ask for changes');
  await foot.getByRole('textbox').fill('Keep it short');
  // The request is typed but not sent, so the reload shows whether the draft survives. Locators
  // such as foot are looked up anew at each use and therefore still work afterwards.
  await page.reload();
  await foot.waitFor(); // one is where one was
  await click(/Ask for changes/);
  expect(await page.getByRole('textbox', { name: 'Ask for changes' }).inputValue()).toBe('Keep it short');
  await click(/^Send/);
  await click(/Show how often people keep/);
  await answer('Design', 'Approve');
  await answer('Approve plan', 'Approve');

  await click('Start a sprint');
  await click('Start Sprint');
  await page.getByText('Code review sent it back').waitFor();
  await answer('Human review', 'Approve');
  await click('Review and land');
  await click(/^Land/);
  const [project] = await page.evaluate(async () => {
    const all = await window.desktopApi.projects.getAll();
    return all.success ? (all.data ?? []) : [];
  });
  // Git lists the newest commit first and the pattern below has no multiline flag, so only the
  // subject of the latest commit on main can match.
  const onMain = () =>
    execFileSync('git', ['-C', project?.path ?? '', 'log', 'main', '--format=%s']).toString();
  await eventually(onMain).toMatch(/^Sprint: /);
  await page.getByRole('button', { name: /^Landed Sprint/ }).waitFor();
});

test('a demonstration answers in its sample project and leaves the own data of the user alone', async () => {
  const dataDirectory = temporaryFolder();
  writeFileSync(join(dataDirectory, 'config.json'), '{"demoMode": true}');
  const vendor = await reportingService();
  const env = { ANTHROPIC_API_KEY: 'made-up', ANTHROPIC_BASE_URL: vendor.origin };
  const app = await startApp({ dataDirectory, env });
  const projects = await app.page.evaluate(() => window.desktopApi.projects.getAll());
  expect(projects).toMatchObject({ success: true, data: [{ name: 'Acme Habits' }] });
  const said = await app.page.evaluate(async () => {
    const { sessions, panels } = window.desktopApi;
    const session = await sessions.createQuick({ projectId: 1, agentProvider: 'codex' }); // plays Claude's part, too
    const sessionId = (session.success && session.data?.sessionId) || '';
    const chat = await panels.create({ sessionId, type: 'claude' });
    const panelId = (chat.success && chat.data?.id) || '';
    // The listener is registered as soon as the promise is made, before the message is sent, so an
    // early answer is not missed. Only the first response settles it.
    const answered = new Promise<string>((answer) =>
      window.desktopApi.panels.onResponseAdded(({ content }) => answer(content)),
    );
    return [await panels.continue(panelId, 'Show the check-ins'), await answered];
  });
  expect(said).toEqual([{ success: true, data: { queued: false } }, expect.stringContaining('check')]);

  const { questions, sessions } = app.rpc.halvoran;
  const open = () => questions.listPending.query();
  await eventually(open).toHaveLength(1);
  const all = await sessions.getAll.query();
  const sessionId = (all.success && all.data?.[0]?.id) || '';
  const say = () =>
    app.page.evaluate(async (id) => {
      await window.desktopApi.sessions.stop(id);
      const panels = await window.desktopApi.panels.list(id);
      const chat = panels.success && panels.data?.find(({ type }) => type === 'claude');
      await window.desktopApi.panels.continue((chat && chat.id) || '', 'Go on');
    }, sessionId);
  const [first] = await open();
  await say(); // somebody stops the agent while it asks, and speaks to it again
  await eventually(open).toHaveLength(1);
  // A count of one would also be met by the old question, so the ids show that the agent has asked
  // anew.
  expect((await open())[0]?.id).not.toBe(first?.id);
  expect(await app.quit()).toBe(0);
  expect(vendor.requests).toEqual([]);
  expect(app.output).not.toContain('unavailable in demo mode');
  expect(existsSync(join(dataDirectory, 'sessions.db'))).toBe(false);
});
