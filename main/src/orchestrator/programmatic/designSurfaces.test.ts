/*
 * Fills a backlog with one idea that has an approved design and one that has none, puts three
 * tasks into a sprint batch, and checks the text composed for a run of that batch. The tasks reach
 * an idea through their epic, directly, or not at all.
 */
import { expect, test } from 'vitest';
import { insertRow, insertRun } from '../../../../test/builders';
import { backlog } from '../../../../test/builders/backlog';
import { composeDesignSurfaces } from './designSurfaces';

test('a sprint sees the current design behind each of its tasks, also through the epic', async () => {
  const { db, add } = backlog();
  const approve = (idea_id: string, file: string, superseded_at: string | null = null) =>
    insertRow(db, 'approved_designs', {
      id: file,
      idea_id,
      project_id: 1,
      draft_revision: 0,
      prototype_artifact_id: 'art',
      prototype_revision: 1,
      snapshot_path: `/designs/${file}`,
      superseded_at,
    });
  const designed = await add('idea', { title: 'Export', body: '## Design spec\n\nOne list of months.' });
  const plain = await add('idea', { title: 'Import' });
  const epic = await add('epic', { originatingIdeaId: designed });
  const tasks = [
    await add('task', { parentEpicId: epic, originatingIdeaId: null }),
    await add('task', { originatingIdeaId: plain }),
    await add('task'),
  ];
  // If superseded rows were not left out, TASK-001 would be read twice, once for each snapshot.
  approve(designed, 'old.html', '2026-01-01');
  approve(designed, 'new.html');

  insertRow(db, 'sprint_batches', { id: 'batch', project_id: 1 });
  for (const task_id of tasks) insertRow(db, 'sprint_batch_tasks', { batch_id: 'batch', task_id });
  const runId = insertRun(db, { batch_id: 'batch' });
  const surfaces = composeDesignSurfaces(db, runId);
  expect(surfaces).toMatch(/## IDEA-001: Export\n\nFor TASK-001\..*new\.html[^]*One list of months\.$/);
  expect(surfaces).not.toMatch(/old\.html|TASK-002|TASK-003/);
  // Of the three tasks only the first has a design, so narrowing to it changes nothing. Narrowing
  // to the second leaves nothing, not even the heading.
  expect(composeDesignSurfaces(db, runId, tasks[0])).toBe(surfaces);
  expect(composeDesignSurfaces(db, runId, tasks[1])).toBe('');
  expect(composeDesignSurfaces(db, insertRun(db))).toBe('');
});
