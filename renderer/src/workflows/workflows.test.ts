/*
 * Drives the running app through its window as a person would, and checks over RPC what has really
 * been stored. One test edits a built-in workflow, meets a step that points nowhere, repairs it,
 * resets and undoes the reset. The other creates a workflow, gives it a variant, puts it away,
 * brings it back and deletes it. Each starts its own app on a fresh data directory, and the steps
 * within a test build on each other, so their order matters.
 */
import { writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { claudeExecutable } from '../../../test/agents';
import { type RunningApp, startApp } from '../../../test/app';
import { axeFaults } from '../../../test/app/axeFaults';
import { eventually, gitProject, migratedDatabaseService } from '../../../test/builders';

/**
 * Prepares the data directory before the app exists: a migrated database with one project, and a
 * config that names the test's Claude executable. The directory is taken from the path of the
 * database file.
 */
async function appWithProject(): Promise<RunningApp & { projectId: number }> {
  const records = migratedDatabaseService();
  const { id: projectId } = records.createProject('Garden', (await gitProject()).path);
  const dataDirectory = dirname(records.getDb().name);
  // Closed first, so that the app is the one to open this database from here on.
  records.close();
  writeFileSync(
    join(dataDirectory, 'config.json'),
    JSON.stringify({ claudeExecutablePath: claudeExecutable() }),
  );
  const app = await startApp({ dataDirectory });
  // The project's button shows that the page has drawn and read its data; keys pressed earlier
  // could go nowhere.
  await app.page.getByRole('button', { name: 'Garden' }).waitFor();
  return Object.assign(app, { projectId });
}

test('a person makes a workflow their own, is told what does not fit, and gets back what came', async () => {
  const { page, rpc } = await appWithProject();
  const { keyboard } = page;
  const sprint = { workflowId: 'wf-global-sprint' };
  const { workflows } = rpc.halvoran;
  // Names the steps of the last phase as the main process would resolve them now, not as the page
  // draws them.
  const verifyingSteps = async () =>
    (await workflows.getDefinition.query(sprint)).phases.at(-1)?.steps.map(({ name }) => name);

  await keyboard.press('Control+k');
  await keyboard.type('sprint');
  await page.getByRole('option', { name: /^Sprint/ }).click();
  await page.getByRole('radio', { name: 'Thorough' }).click();
  await page.getByRole('radiogroup', { name: 'Checks it' }).getByRole('radio', { name: 'Codex' }).click();
  // The clicks return before the main process has stored the choices, so this asks until both have
  // arrived.
  await eventually(() => workflows.get.query(sprint)).toMatchObject({
    tuning_level: 'thorough',
    runtime_mix: 'claude-primary',
  });
  expect(await axeFaults(page)).toEqual([]);

  await page.getByRole('button', { name: /^Address review/ }).click();
  await page.getByRole('button', { name: 'Add a step' }).click();
  await keyboard.type('Tidy up');
  await keyboard.press('Enter');
  await page.getByRole('textbox', { name: 'What to do' }).fill('Remove what nobody needs.');
  await page.getByRole('button', { name: 'then go back to: None' }).click();
  await page.getByRole('menuitemradio', { name: 'Verify sprint' }).click();
  // Removes the very step that "Tidy up" goes back to, which leaves a dangling reference and must
  // stop the save.
  await page.getByRole('button', { name: /^Verify sprint/ }).click();
  await page.getByRole('button', { name: 'Remove' }).click();
  await keyboard.press('Control+s');
  await page.getByRole('status').getByText('Fix 1 step to save').waitFor();
  await page.getByRole('button', { name: /^Tidy up/ }).click();
  await page.getByText('The step it went back to is gone. Choose a step in Verify, or none.').waitFor();
  expect(await axeFaults(page)).toEqual([]);
  // Restores the removed step, which makes the reference valid again, so the second save goes
  // through.
  await page.getByRole('button', { name: 'Put it back' }).click();
  await keyboard.press('Control+s');

  await page.getByRole('radio', { name: 'Your own', checked: true }).waitFor();
  const shipped = ['Verify sprint', 'Review sprint', 'Address review', 'Human review'];
  // The new step was added while "Address review" was selected and lands right after it: index 3,
  // before "Human review". "Verify sprint" being first shows that the removal was undone in full.
  expect(await verifyingSteps()).toEqual(shipped.toSpliced(3, 0, 'Tidy up'));
  await page.getByRole('button', { name: 'More', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Reset to built-in' }).click();
  await eventually(verifyingSteps).toEqual(shipped);
  // Undo brings back the person's own steps, not merely the built-in ones.
  await page.getByRole('button', { name: 'Undo' }).click();
  await eventually(verifyingSteps).toContain('Tidy up');
});

test('a workflow of their own has variants that take turns, and goes when nobody needs it', async () => {
  const { page, rpc, projectId } = await appWithProject();
  const { keyboard } = page;
  // Leaves out archived workflows, so a name disappears from here both when it is put away and
  // when it is deleted.
  const listed = async () =>
    (await rpc.halvoran.workflows.list.query({ projectId, includeArchived: false })).map(({ name }) => name);
  const chooseMore = async (name: string) => {
    await page.getByRole('button', { name: 'More', exact: true }).click();
    await page.getByRole('menuitem', { name }).click();
  };

  await keyboard.press('Control+,');
  await page.getByRole('button', { name: 'Workflows', exact: true }).click();
  await page.getByRole('button', { name: 'Planner: agent: Agent of all runs' }).click();
  await page.getByRole('menuitemradio', { name: 'Claude in its terminal' }).click();
  // The choice made in settings is stored under a key built from the workflow's id, beside the
  // other run type defaults.
  await eventually(() => rpc.halvoran.config.get.query()).toMatchObject({
    data: { runTypeDefaults: { 'workflow:wf-global-planner': { agentRuntime: 'claude-interactive' } } },
  });
  await page.getByRole('button', { name: 'Change their steps' }).click();
  await page.getByRole('button', { name: 'New workflow' }).click();
  await keyboard.type('sprint');
  await keyboard.press('Enter');
  // A reserved name is refused with the form still open, so the same field can be filled again.
  await page.getByText('The name "sprint" is reserved').waitFor();
  await page.getByRole('textbox', { name: 'Name of the workflow' }).fill('Fast fixes');
  await keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Fast fixes' }).waitFor();

  await page.getByRole('button', { name: 'Add a variant' }).click();
  await page.getByRole('heading', { name: 'Variant 1' }).waitFor();
  await chooseMore('Rename');
  await keyboard.type('Careful');
  await keyboard.press('Enter');
  await page.getByRole('switch', { name: 'Takes turns with Fast fixes' }).click();
  await page.getByRole('button', { name: 'Weight: more' }).click();
  // One step up gives the variant weight 2 against the workflow's 1: 2/3 and 1/3, read out as "two
  // thirds" and "a third".
  await page.getByRole('tab', { name: 'Careful two thirds' }).waitFor();
  expect(await axeFaults(page)).toEqual([]);

  // Goes back to the workflow's own tab, so that "Put away" concerns the workflow and not the
  // variant.
  await page.getByRole('tab', { name: 'Fast fixes a third of the runs' }).click();
  await chooseMore('Put away');
  await eventually(listed).not.toContain('Fast fixes');
  expect(await axeFaults(page)).toEqual([]);
  await page.getByRole('button', { name: 'Put it back' }).click();
  await eventually(listed).toContain('Fast fixes');
  // Opens the restored workflow again from the list, since the menu with "Delete" belongs to its
  // page.
  await page.getByRole('button', { name: /^Fast fixes/ }).click();
  await chooseMore('Delete');
  await page.getByRole('button', { name: 'Delete it' }).click();
  await eventually(listed).not.toContain('Fast fixes');
});
