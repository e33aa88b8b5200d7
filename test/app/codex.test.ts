/*
 * Runs the real Codex against a scripted model, both as a chat and on its own screen in a
 * terminal. A shared helper prepares the project, the place of installation and the sign-in, and
 * gives back a function that starts the program, as often as needed, on the same data. The tests
 * go through approvals, the restart, the first steps, the counting of tokens with agents that are
 * sent off, and the end of the processes.
 */
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { createSpawnMarkerReader } from '../../main/src/utils/processes/spawnMarkerReader';
import { listProcessGroups } from '../../main/src/utils/processListing';
import { agentEnvironment, installedCodex, signInToCodex } from '../agents';
import { eventually, gitProject, migratedDatabaseService } from '../builders';
import { answersToolCall, type Scenario, type ScriptedBlock, scriptedModel } from '../model/scriptedModel';
import { startApp } from '.';
import { command } from './command';

/** The program with a project, where Codex lies as the settings tell people to install it. */
async function withCodex(scenario: Scenario) {
  const { path } = await gitProject();
  const model = await scriptedModel(scenario);
  const records = migratedDatabaseService();
  const dataDirectory = dirname(records.getDb().name);
  records.createProject('Garden', path);
  records.close();
  mkdirSync(join(dataDirectory, 'codex'));
  // Everything after the first node_modules in the path is cut off: /opt/node_modules/a/bin/b
  // becomes /opt/node_modules. The link then offers the whole folder, with the packages that lie
  // beside Codex.
  const packages = installedCodex().executablePath.replace(/node_modules.*/, 'node_modules');
  symlinkSync(packages, join(dataDirectory, 'codex/node_modules'));
  signInToCodex(model.url, homedir());
  // A function and not a running program, so that a test can start a second time with the same
  // data, home and model.
  const start = () => startApp({ dataDirectory, env: agentEnvironment(model.url, homedir()) });
  return { path, model, start };
}

async function startSession(page: Page, agent: string, text: string): Promise<void> {
  const dialog = page.getByRole('dialog');
  await page
    .getByRole('button', { name: /^Start something new/ })
    .first()
    .click();
  await dialog.getByRole('button', { name: /^Agent/ }).click();
  await page.getByRole('menuitemradio', { name: agent, exact: true }).click();
  await dialog.getByRole('textbox').fill(text);
  await page.keyboard.press('Enter');
}

test('a person talks with Codex, allows what it asks for, and goes on after a restart', async () => {
  // Asking for more rights than the sandbox gives is what brings up the approval. The
  // justification is the text by which the tests find the question.
  const input = {
    cmd: 'touch tea.txt',
    sandbox_permissions: 'require_escalated',
    justification: 'Tea needs a file.',
  };
  const plant: ScriptedBlock[] = [{ type: 'tool', name: 'exec_command', input }];
  const { path, model, start } = await withCodex((request) => {
    const said = JSON.stringify(request.body.input);
    // Looked for before “Think”, which is still in the history after the restart and would delay
    // the answer by a minute.
    if (said.includes('Water it')) return 'It is wet.';
    if (said.includes('Think')) return { delayMs: 60_000 };
    return answersToolCall(request) ? 'It grows.' : plant;
  });

  const app = await start();
  const { page } = app;
  await startSession(page, 'Codex', 'Plant tea');
  await page.getByText('Tea needs a file.').first().waitFor();
  await page.getByRole('button', { name: /Allow/ }).first().click();
  await page.getByText('It grows.').first().waitFor();
  // The file shows that the command really ran, and where: in the worktree of the session, whose
  // name was made from the first message.
  expect(existsSync(join(path, 'worktrees/plant-tea/tea.txt'))).toBe(true);
  // “Think” opens a turn that the model leaves hanging, so the second message has to wait in the
  // queue.
  for (const message of ['Think', 'And weed it']) {
    await page.getByRole('textbox', { name: /^Message Codex/ }).fill(message);
    await page.keyboard.press('Enter');
  }
  await page.getByText('sent when this turn ends').waitFor();
  // Quitting before the model was asked would cut off nothing. This makes sure that the turn is
  // under way.
  await eventually(() => JSON.stringify(model.requests.at(-1)?.body.input)).toContain('Think');
  await app.quit();

  const next = await start();
  await next.page.getByText('sent after your next message').waitFor();
  const field = next.page.getByRole('textbox', { name: /^Message Codex/ });
  await field.fill('Water it');
  await next.page.keyboard.press('Enter');
  await next.page.getByText('It is wet.').first().waitFor();
  // The earlier talk must lie before the new message in the same request. The pattern also fits if
  // the message that waited has been sent by then, as it comes after these three.
  expect(JSON.stringify(model.requests.at(-1)?.body.input)).toMatch(/Plant tea.*It grows.*Water it/);
}, 120_000);

test('who has no agent but Codex begins with it after the first steps', async () => {
  // Git finds a name and an address in the home folder, so commits have an author from the
  // beginning.
  writeFileSync(join(homedir(), '.gitconfig'), '[user]\n  name = Ada\n  email = ada@example.com\n');
  const { start } = await withCodex(() => 'It grows.');
  const { page } = await start();
  await command(page, 'Go through the first steps');
  // Enter is pressed only once the button can be used; before that it would start nothing.
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /^Start/, disabled: false })
    .waitFor();
  await page.keyboard.press('Enter');
  await page.getByLabel('What should be done?').fill('Plant tea');
  await page.keyboard.press('Enter');
  // The text comes from the model that Codex is signed in to. No agent was picked in the test, so
  // the program has chosen Codex by itself.
  await page.getByText('It grows.').first().waitFor();
}, 120_000);

test('a run on Codex shows what it has used, with the agents that it sends off, also after a restart', async () => {
  let used = 0;
  const delegate: ScriptedBlock[] = [
    { type: 'tool', name: 'spawn_agent', namespace: 'multi_agent_v1', input: { message: 'Count the cups' } },
  ];
  const { start } = await withCodex((request) => {
    // Each request costs ten times the one before: 1,000, then 10,000, then 100,000. The sum of
    // 111,000 shows by its digits what was counted: without the second request it would be
    // 101,000, and with it counted twice 121,000.
    const input = 1000 * 10 ** used++;
    // The first request does not hold these words yet and is told to send off an agent. The
    // agent's own request holds them as its task, and the later one of the sender holds them in
    // its history, so both are answered with the end.
    const isDone = JSON.stringify(request.body.input).includes('Count the cups');
    return { usage: { input, output: 0 }, blocks: isDone ? [{ type: 'text', text: 'Done.' }] : delegate };
  });
  const app = await start();
  const { workflows, runs, insights } = app.rpc.halvoran;
  const sessionId = await app.page.evaluate(async () => {
    const request = { projectId: 1, branchName: 'count', agentProvider: 'codex' } as const;
    const session = await window.desktopApi.sessions.createQuick(request);
    return (session.success && session.data?.sessionId) || '';
  });
  const workflowId =
    (await workflows.list.query({ projectId: 1 })).find(({ name }) => name === 'planner')?.id ?? '';
  const choices = { workflowId, projectId: 1, sessionId, executionModel: 'orchestrated' } as const;
  const { runId } = await runs.start.mutate({ ...choices, agentRuntime: 'codex-sdk' });
  await eventually(async () => (await runs.get.query({ runId })).status).toBe('awaiting_review');
  const usage = async (rpc = insights) => (await rpc.runUsage.query({ runIds: [runId] }))[0]?.inputTokens;
  // Polled, because the numbers may come in after the run has reached its review.
  await eventually(usage).toBe(111_000);
  await app.quit();
  const next = await start();
  // No wait here: the sum has to be there from the stored data as soon as the program has started.
  expect(await usage(next.rpc.halvoran.insights)).toBe(111_000);
  await next.page.getByRole('button', { name: 'Runs', exact: true }).click();
  await next.page.getByText('111k tokens').first().waitFor();
}, 120_000);

test('Codex on its own screen asks there, takes what is typed and said, and leaves nothing behind', async () => {
  const input = {
    cmd: 'touch wet',
    sandbox_permissions: 'require_escalated',
    justification: 'Tea is thirsty.',
  };
  const { path, start } = await withCodex((request) => {
    if (!JSON.stringify(request.body.input).includes('Water it')) return 'It grows.';
    // The command is asked for once. When its result comes back, the same words in the history
    // lead to the closing sentence instead.
    return answersToolCall(request) ? 'It is wet.' : [{ type: 'tool', name: 'exec_command', input }];
  });
  const app = await start();
  const { page } = app;
  await startSession(page, 'Codex in its terminal', 'Plant tea');
  // Other terminals may be in the page but hidden, so the search keeps to the screen in front.
  const screen = page.locator('.screen:not([hidden]) .xterm');
  const question = page.locator('.rail').getByText('Codex asks something in its terminal');
  await question.waitFor();
  await screen.getByText('Folder access').waitFor();
  // The terminal gets keys only when it has the focus. Enter then takes the answer that Codex has
  // marked.
  await screen.click();
  await page.keyboard.press('Enter');
  await question.waitFor({ state: 'hidden' });
  await screen.getByText('Plant tea').waitFor();
  const sessions = async () => {
    const answer = await app.rpc.halvoran.sessions.getAll.query();
    return answer.success ? (answer.data ?? []) : [];
  };
  const isAtWork = async () => (await sessions()).some(({ status }) => status === 'running');
  // The first turn has to be over before more is said, so that the next message begins a turn of
  // its own.
  await eventually(isAtWork).toBe(false);

  const [{ id } = { id: '' }] = await sessions();
  // Sent through the program and not typed on the screen, while the answer to the question below
  // is typed. Both ways into the terminal are tried.
  await page.evaluate((sessionId) => window.desktopApi.sessions.sendInput(sessionId, 'Water it'), id);
  await question.waitFor();
  await screen.click();
  await page.keyboard.press('y');
  await screen.getByText('It is wet.').waitFor();
  await question.waitFor({ state: 'hidden' });
  await eventually(isAtWork).toBe(false);

  const ofSession = async () => {
    // The processes are recognised by the worktree noted in their markers. Those of this project
    // alone count, so agents of other tests that run at the same time do not disturb.
    const markers = await createSpawnMarkerReader()(await listProcessGroups());
    return [...markers.values()].filter(({ worktree }) => worktree?.startsWith(path));
  };
  // Needed for the check after quitting to mean anything: a reader that finds no process at all
  // would pass that one as well.
  expect(await ofSession()).not.toEqual([]);
  await app.quit();
  expect(await ofSession()).toEqual([]);
}, 120_000);
