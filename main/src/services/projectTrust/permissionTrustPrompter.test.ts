/*
 * Tests the question about a project's agent settings from both ends: the prompter, with a real
 * database and settings file but a mocked dialog, and the publisher wrapper that triggers it when
 * a run starts. The stored answer shows whether the question is still open; null means that it is.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { migratedDatabaseService, recordingLogger, temporaryFolder } from '../../../../test/builders';
import { PermissionTrustPrompter, withRunStartedTrustPrompt } from './permissionTrustPrompter';

/**
 * `containsAllowRules` is not passed, so the prompter inspects the settings file written here.
 * `trust` reads the project afresh each time, as the `project` object keeps the state from before
 * the question.
 */
function projectWithRules(allow: string[] = ['Bash(npm test:*)']) {
  const db = migratedDatabaseService();
  const path = temporaryFolder();
  mkdirSync(join(path, '.claude'));
  writeFileSync(join(path, '.claude/settings.json'), JSON.stringify({ permissions: { allow } }));
  const project = db.createProject('Shop', path);
  const showMessageBox = vi.fn<(window: unknown, options: { buttons: string[] }) => Promise<number>>();
  const prompter = new PermissionTrustPrompter({
    getProject: db.getProject,
    updateProject: db.updateProject,
    getMainWindow: () => null,
    showMessageBox,
    logger: recordingLogger(),
  });
  return { project, prompter, showMessageBox, trust: () => db.getProject(project.id)?.permission_trust };
}

test.each([
  [1, 'trusted'],
  [0, 'declined'],
])('answer %i is stored as "%s", and the question never comes back', async (answer, stored) => {
  const { project, prompter, showMessageBox, trust } = projectWithRules();
  showMessageBox.mockResolvedValue(answer);
  // The second call comes while the first still waits for its answer. It finds the project among
  // the open questions and returns without a dialog.
  await Promise.all([prompter.maybePromptForProject(project.id), prompter.maybePromptForProject(project.id)]);
  expect(trust()).toBe(stored);
  // Now nothing is open any more, and it is the stored answer that prevents another dialog.
  await prompter.maybePromptForProject(project.id);
  expect(showMessageBox).toHaveBeenCalledTimes(1);
});

test('a dialog that cannot be shown leaves the question open', async () => {
  const { project, prompter, showMessageBox, trust } = projectWithRules();
  showMessageBox.mockRejectedValueOnce(new Error('no screen')).mockResolvedValueOnce(1);
  // The rejection is logged and swallowed, so this await succeeds. Nothing is stored, and the
  // project is released for the next attempt.
  await prompter.maybePromptForProject(project.id);
  expect(trust()).toBeNull();
  await prompter.maybePromptForProject(project.id);
  expect(trust()).toBe('trusted');
});

test('nobody is asked about a project without rules, or about none', async () => {
  const { project, prompter, showMessageBox, trust } = projectWithRules([]);
  // An empty allow list gives nothing to ask about, 99 is no project in this database, and null
  // stands for a run without one.
  for (const id of [project.id, 99, null]) await prompter.maybePromptForProject(id);
  expect([showMessageBox.mock.calls, trust()]).toEqual([[], null]);
});

test('every event of a run is published, and its beginning asks about the project', () => {
  const published: string[] = [];
  const asked: unknown[] = [];
  // An async function runs synchronously up to its first await, so the id is recorded before
  // `publish` returns and can be checked without waiting.
  const prompter = { maybePromptForProject: async (id: unknown) => void asked.push(id) };
  const lookUp = (runId: string) => {
    if (runId === 'broken') throw new Error('database is locked');
    return 7;
  };
  // The failed lookup of the run 'broken' is reported on the console; this keeps the expected
  // error out of the test output.
  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  const publisher = withRunStartedTrustPrompt(
    { publish: (runId: string, { type }: { type: string }) => published.push(`${runId} ${type}`) },
    prompter,
    lookUp,
  );
  publisher.publish('run', { type: 'result' });
  publisher.publish('run', { type: 'run_started' });
  publisher.publish('broken', { type: 'run_started' });
  // 'broken' is in the list too: an event is published before the project is looked up, so a
  // failing lookup cannot hold it back.
  expect(published).toEqual(['run result', 'run run_started', 'broken run_started']);
  expect(asked).toEqual([7]);
});
