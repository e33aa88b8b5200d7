/*
 * Drives runs of a workflow through the page while a scripted model plays the agents. The script's
 * delays set the stage: they hold a step or a turn open long enough for the test to pause, speak
 * or cancel. What the page shows is compared with the state of the runs as `rpc` reports it. Each
 * test starts its own program with `agentAtWork`, so runs and ideas don't carry over.
 */
import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { answersToolCall } from '../model/scriptedModel';
import { agentAtWork } from './agentAtWork';
import { axeFaults } from './axeFaults';
import { command } from './command';

/**
 * Finds the step that a prompt is about: text with "(id: `expand-spec`)" gives `expand-spec`, and
 * text without such a mark gives `undefined`.
 */
const stepOf = (text: string) => /\(id: `([\w-]+)`\)/.exec(text)?.[1];

test('a person plans an idea with the keyboard: starts the run, allows, approves, pauses and cancels', {
  timeout: 240_000,
}, async () => {
  const { page, rpc, projectId } = await agentAtWork((request) => {
    const step = stepOf(JSON.stringify(request.body.messages));
    // Holds this step open for two minutes, so that the run can be paused, resumed and cancelled
    // while it is at work.
    if (step === 'expand-spec') return { delayMs: 120_000 };
    const look = { type: 'tool', name: 'Bash', input: { command: 'touch seen.txt' } } as const;
    // The other steps first ask for a command, which brings up the question to allow it, and
    // finish with this sentence once the result is there.
    return answersToolCall(request) ? 'Tickets live in the browser.' : [look];
  });
  const { keyboard } = page;
  const patience = { timeout: 60_000 }; // the machine may be busy
  await rpc.tasks.create.mutate({ projectId, entityType: 'idea', title: 'Offline tickets' });
  // Is `undefined` until there is a run, which the polls below take as not there yet.
  const statusOfRun = async () => (await rpc.runs.list.query({ projectId }))[0]?.status;

  await command(page, 'Start a workflow');
  await page.getByRole('checkbox', { name: /Offline tickets/, checked: true }).waitFor();
  expect(await axeFaults(page)).toEqual([]);
  await keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Offline tickets' }).waitFor(patience);
  const ask = page.locator('.ask-card.live');
  await ask.getByText('touch seen.txt').waitFor(patience);
  expect(await axeFaults(page)).toEqual([]);
  // Presses again at each attempt until the card is gone, because a press that comes too early has
  // no effect. The approval below is answered in the same way.
  await eventually(async () => {
    await keyboard.press('Alt+1'); // which counts once the answers could be read
    return ask.count();
  }).toBe(0);

  const gate = page.getByRole('region', { name: 'Approve idea' });
  await gate.waitFor(patience);
  await page.locator('.gate-text').getByText('Tickets live in the browser.').waitFor();
  expect(await axeFaults(page)).toEqual([]);
  await eventually(async () => {
    await keyboard.press('Alt+1');
    return gate.count();
  }).toBe(0);
  // The next step begins after the approval. The finished one can still be opened, and shows what
  // its agent said.
  await page.getByRole('button', { name: /^At work Expand spec/ }).waitFor(patience);
  await page.getByRole('button', { name: /^Done Get context/ }).click();
  await page.getByText('Tickets live in the browser.').waitFor();

  await command(page, 'Pause');
  await eventually(statusOfRun).toBe('paused');
  await page.getByRole('button', { name: /Planner · paused/ }).waitFor();
  await command(page, 'Go on');
  await eventually(statusOfRun).toBe('running');

  await keyboard.press('Control+l');
  await page.getByRole('button', { name: 'Start a sprint' }).waitFor();
  await command(page, 'Start a workflow');
  // The dialog names the run that holds the idea and offers a way to it. That leads back to the
  // run that is cancelled next.
  await page.getByText('is with “Offline tickets”').waitFor(); // one run at a time works on an idea
  await page.getByRole('button', { name: 'Open it' }).click();
  await command(page, 'Cancel');
  // The command alone doesn't cancel; it asks, and this button confirms.
  await page.getByRole('button', { name: 'Cancel the run' }).click();
  await eventually(statusOfRun).toBe('canceled');

  await page.getByRole('button', { name: 'Runs', exact: true }).click();
  await page.getByRole('button', { name: /Offline tickets Planner Canceled/ }).waitFor();
  expect(await axeFaults(page)).toEqual([]);
});

test('what a person says in mid-turn is heard once, or stands in the draft again', {
  timeout: 180_000,
}, async () => {
  // Collects each request in order, so its length is the number of times the model was called.
  const heard: string[] = [];
  const { page, rpc, projectId } = await agentAtWork(({ body }) => {
    heard.push(JSON.stringify(body.messages));
    // The first turn lasts ten seconds, time enough to say something in the middle of it. The
    // second is held for a minute, so the next remark is still waiting when the run is paused.
    return heard.length === 1
      ? { delayMs: 10_000, blocks: [{ type: 'text', text: 'Painted.' }] }
      : { delayMs: 60_000 };
  });
  const sessionId = await page.evaluate(async (project) => {
    const request = { projectId: project, branchName: 'paint', substrate: 'sdk' } as const;
    const session = await window.desktopApi.sessions.createQuick(request);
    return (session.success && session.data?.sessionId) || '';
  }, projectId);
  const workflows = await rpc.workflows.list.query({ projectId });
  const workflowId = workflows.find(({ name }) => name === 'planner')?.id ?? '';
  const choices = { workflowId, projectId, sessionId, executionModel: 'orchestrated' } as const;
  const { runId } = await rpc.runs.start.mutate(choices);
  await page.getByRole('button', { name: 'Runs', exact: true }).click();
  await page
    .getByRole('button', { name: /Planner/ })
    .first()
    .click();
  const composer = page.getByPlaceholder('Message the agent that leads this run');
  // Returns once the text stands in the queue, which makes sure that it was sent during a turn.
  const say = async (text: string) => {
    await composer.fill(text);
    await composer.press('Enter');
    await page.locator('.queued').getByText(text).waitFor();
  };
  await say('The door, too');
  // The waiting remark goes out with the second request, and then leaves the queue.
  await eventually(() => heard[1]).toContain('The door, too');
  await eventually(() => page.locator('.queued').count()).toBe(0);
  await say('And the roof');
  await rpc.runs.pause.mutate({ runId });
  // Pausing gives the undelivered remark back to the composer, so the person doesn't lose it.
  await eventually(() => composer.inputValue()).toBe('And the roof');
  // Still two requests: `And the roof` was not sent to the model on the way.
  expect(heard).toHaveLength(2);
});

test('an idea stays written when a workflow starts without it', { timeout: 180_000 }, async () => {
  const { page, rpc, projectId } = await agentAtWork(() => 'Looked around.');
  const dialog = page.getByRole('dialog', { name: 'Start a workflow' });
  const idea = dialog.getByRole('textbox', { name: 'A new idea' });
  await rpc.tasks.create.mutate({ projectId, entityType: 'idea', title: 'Offline tickets' });

  await command(page, 'Start a workflow');
  // Typed but not used: the workflow chosen next works on an existing idea. The text has to
  // survive that choice, the change to another workflow, and the start itself.
  await idea.fill('Tickets on paper');
  await dialog.getByText('Idea to landed code').click();
  await dialog.getByRole('radio', { name: /Offline tickets/ }).check(); // ships this one, and forgets no other
  expect(await idea.inputValue()).toBe('Tickets on paper');
  await dialog.getByText('Teach it to test your app').click();
  await dialog.getByRole('button', { name: /^Start / }).click();
  await dialog.waitFor({ state: 'detached' });
  // Makes sure that a run really began, since a dialog that merely closed would keep the text as
  // well.
  await eventually(() => rpc.runs.list.query({ projectId })).toHaveLength(1);
  await command(page, 'Start a workflow');
  // The dialog was taken off the page in between, so the text must have been kept outside it.
  await eventually(() => idea.inputValue()).toBe('Tickets on paper');
});
