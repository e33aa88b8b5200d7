/*
 * Fills a database by hand, starts the program on it and walks one page through a list of screens.
 * For each screen it performs the action that leads there, waits for a text that shows the content
 * has come, then looks for cut-off text at three widths and for accessibility faults in three
 * themes. The faults are gathered in one list and compared at the end, so a single failing test
 * names them all. Later screens start from where earlier ones left the page, so the order of the
 * list counts. addSprint writes the rows of a sprint directly, so that no agent has to work for
 * it.
 */
import { dirname } from 'node:path';
import type { Database } from 'better-sqlite3';
import { expect, test } from 'vitest';
import { STAGE_POSITIONS } from '../../shared/types/backlog';
import { insertRow, insertRun } from '../builders';
import { workspace } from '../builders/workspace';
import { startApp } from '.';
import { axeFaults } from './axeFaults';
import { cutOff } from './cutOff';

const THEMES = ['paper', 'light', 'dark'];
const WIDTHS = [1024, 1440, 2200];

test('everybody can use every screen in every theme, and it fits windows of every width', async () => {
  const { repository, project, databaseService, addSession } = await workspace();
  // The long name gives the width checks something that may not fit. Further down the session is
  // found by its beginning, "fix-login".
  const { worktreePath } = await addSession('fix-login-for-people-who-forgot-their-password');
  // An uncommitted change in the worktree, which is what the diff screen has to show.
  repository.write('README.md', '# Better\n', worktreePath);
  const db = databaseService.getDb();
  // The text has bold words, a code block and a table, so both items exercise the rendering of
  // each. Its line "return true;" is also what the finding is recognised by.
  const item = {
    project_id: project.id,
    body: 'It **stops** here:\n\n```ts\nreturn true;\n```\n\n|a|b|\n|-|-|\n|1|2|',
  };
  insertRow(db, 'review_items', { ...item, id: 'gate', kind: 'decision', blocking: 1, title: 'Go on?' });
  insertRow(db, 'review_items', { ...item, id: 'finding', kind: 'finding', title: 'A slow query' });
  addSprint(db, project.id, (await addSession('sprint-for-the-harbour')).id);
  // The rows have to be written and the file closed before the program opens it. The idea below is
  // made through the running program instead.
  databaseService.close();
  const { page, rpc } = await startApp({ dataDirectory: dirname(db.name) });
  const idea = { projectId: project.id, entityType: 'idea', title: 'Offline tickets' } as const;
  await rpc.halvoran.tasks.create.mutate(idea);

  const { keyboard } = page;
  // Screens that were left stay in the document with the hidden attribute, so a search has to be
  // limited to the one that shows. The locator is evaluated anew at each use and follows the page
  // from screen to screen.
  const open = page.locator('.screen:not([hidden])');
  const command = async (words: string) => {
    await keyboard.press('Control+k');
    await keyboard.type(`>${words}`);
    await page.getByRole('option', { name: words }).click();
  };
  // How one comes to each, and what is there once it is complete.
  const screens: [name: string, show: () => Promise<unknown>, sight: string][] = [
    [
      'chat',
      () => page.getByRole('navigation', { name: 'Sessions' }).getByText('fix-login').click(),
      'Your own files stay as they are.',
    ],
    ['diff', () => open.getByRole('tab', { name: 'Diff' }).click(), '# Better'],
    ['files', () => open.getByRole('tab', { name: 'Files' }).click(), 'README.md'],
    ['review', () => keyboard.press('Control+r'), 'Go on?'],
    ['finding', () => open.getByText('A slow query').click(), 'return true;'],
    ['backlog', () => keyboard.press('Control+l'), 'Offline tickets'],
    ['card', () => open.getByText('Offline tickets').click(), 'Edit the idea'],
    ['workflows', () => command('Workflows'), 'Idea to approved plan'],
    ['workflow', () => open.getByText('Sprint', { exact: true }).click(), 'Code review'],
    ['runs', () => page.getByRole('button', { name: 'Runs', exact: true }).click(), 'Paused'],
    ['sprint', () => open.getByText('sprint-for-the-harbour').click(), 'Every attempt is signed'],
    ['agents', () => command('Change how agents work'), 'Run commands'],
    ['machines', () => command('See machines'), 'Running for'],
    ['settings', () => keyboard.press('Control+,'), 'New sessions start with'],
    ['start of a run', () => command('Start a workflow'), 'Does the work'],
    [
      'keys',
      async () => (await keyboard.press('Escape'), keyboard.press('Control+/')),
      'While you write to an agent',
    ],
  ];
  const faults: string[] = [];
  // Several entries need the one before: "diff" clicks a tab of the session that "chat" opened,
  // "card" a title in the backlog, "sprint" a row among the runs. Moving or leaving out an entry
  // can break those after it.
  for (const [screen, show, sight] of screens) {
    await show();
    // The same words may also stand in a hidden screen, so the first visible match is awaited.
    // Measuring earlier would check a screen that is still loading.
    await page.getByText(sight).locator('visible=true').first().waitFor();
    // The last width stays in force, so the themes are checked at 2200, and the next screen opens
    // at that width too.
    for (const width of WIDTHS) {
      await page.setViewportSize({ width, height: 800 });
      faults.push(...(await cutOff(page)).map((fault) => `${screen} at ${width}: cut off ${fault}`));
    }
    for (const theme of THEMES) {
      // The class goes on both html and body. The last theme, dark, remains, so the next screen's
      // widths are measured in it.
      await page.evaluate((name) => {
        document.documentElement.className = name;
        document.body.className = name;
      }, theme);
      faults.push(...(await axeFaults(page)).map((fault) => `${screen} in ${theme}: ${fault}`));
    }
  }
  expect(faults).toEqual([]);
}, 150_000); // fifteen screens

/** A paused sprint, one of whose tasks a reviewer has sent back. */
function addSprint(db: Database, projectId: number, sessionId: string): void {
  insertRow(db, 'workflows', { id: 'wf-global-sprint', name: 'sprint' }); // as the program names it
  const runId = insertRun(db, { workflow: 'global-sprint', project_id: projectId, status: 'paused' });
  const task = { project_id: projectId, approved_at: '2026-01-01 10:00:00' };
  // The stage is looked up by its position, and the board is taken from the same row, so that the
  // tasks name a stage and a board that belong together.
  const { board_id, id: stage_id } = db
    .prepare('SELECT * FROM board_stages WHERE position = ?')
    .get(STAGE_POSITIONS.readyForDevelopment) as { board_id: string; id: string };
  insertRow(db, 'sprint_batches', {
    id: 'batch',
    project_id: projectId,
    substrate: 'sdk',
    status: 'running',
  });
  // The index makes the ids, so the running task is tsk_0, the integrated one tsk_1 and the queued
  // one tsk_2. The events below rely on that first id.
  for (const [index, status] of (['running', 'integrated', 'queued'] as const).entries()) {
    const body = 'Acceptance criteria:\n- Every attempt is signed';
    const id = `tsk_${index}`;
    insertRow(db, 'tasks', {
      ...task,
      id,
      ref: `TASK-${index}`,
      title: 'Sign webhook retries',
      body,
      board_id,
      stage_id,
    });
    // Of the three tasks only the running one is at a step.
    const current_step_id = status === 'running' ? 'code-review' : null;
    insertRow(db, 'sprint_batch_tasks', { batch_id: 'batch', task_id: id, status, current_step_id });
  }
  const told = (event_type: string, payload: object) =>
    insertRow(db, 'raw_events', { run_id: runId, event_type, payload_json: JSON.stringify(payload) });
  told('step_transition', { runId, stepId: 'execute-tasks', status: 'running' });
  // Both events carry this key, made of the run and tsk_0, which ties the reviewer's words to the
  // running task. If the order of the statuses above changes, the key has to change with it.
  const speaker = { halvoran_step_id: 'code-review', halvoran_spawn_key: `${runId}:tsk_0` };
  told('system', { type: 'system', subtype: 'init', ...speaker });
  told('result', { type: 'result', result: '## Blocking\n\n- too short', ...speaker });
  // The batch, the execution model and the current step are added to the run afterwards, because
  // insertRun was given just its workflow, project and status.
  db.prepare(
    `UPDATE workflow_runs SET execution_model = 'programmatic', batch_id = 'batch', session_id = ?,
      current_step_id = 'execute-tasks', started_at = '2026-01-01 10:00:00' WHERE id = ?`,
  ).run(sessionId, runId);
  // The link is kept on both sides: the run names its session, and here the session names its run.
  db.prepare('UPDATE sessions SET run_id = ? WHERE id = ?').run(runId, sessionId);
}
