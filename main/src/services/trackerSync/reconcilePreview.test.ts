/*
 * Pins down how backlog items are paired with tracker issues. The table drives `suggestMatch`
 * through titles alone, with the position of each issue as its id. The last test runs the query
 * against a built backlog, to see which items are considered at all.
 */
import { expect, test } from 'vitest';
import { backlog } from '../../../../test/builders/backlog';
import { trackerConnection } from '../../../../test/builders/trackerConnection';
import { listReconcileCandidates, normalizeTitle, suggestMatch } from './reconcilePreview';
import { markOrphaned, upsertLink } from './store';

test.each([
  ['a longer title that contains it', 'Ship tracker sync', ['Ship tracker sync (Linear)'], 0],
  ['three words of four', 'Ship tracker sync', ['Ship the tracker sync'], 0],
  ['two words of four', 'Ship tracker sync', ['Ship tracker notes'], null],
  ['other capitals and signs', 'Ship: Tracker, sync!', ['ship tracker SYNC'], 0],
  ['the better of two', 'Ship tracker sync', ['Ship the tracker sync', 'Ship tracker sync'], 1],
  ['the lower id of two equals', 'Sync', ['Sync', 'Sync'], 0],
  ['words in other letters', 'Größe prüfen', ['größe PRÜFEN'], 0],
  ['nothing but signs', 'Sync', ['…'], null],
  ['no title', '', ['Sync'], null],
])('an item is offered %s', (_, title, issues, match) => {
  // The issues' titles are normalized here, as `suggestMatch` does that only for the local one.
  const titled = issues.map((issue, id) => ({ externalId: String(id), title: normalizeTitle(issue) }));
  const expected = match === null ? null : String(match);
  expect(suggestMatch(title, titled)).toBe(expected);
  // The order of the issues must not matter: of two equal titles, id 0 wins from either end.
  expect(suggestMatch(title, titled.reverse())).toBe(expected);
});

test('only what is open and was never linked can be the same as an issue', async () => {
  const project = backlog();
  const { db, projectId, router } = project;
  const task = await project.add('task', { title: 'A task' });
  await project.add('epic');
  const [open, done, archived, linked] = await Promise.all(
    ['Open', 'Done', 'Archived', 'Linked'].map((title) => project.add('idea', { title })),
  );
  await router.applyChange(projectId, { actor: 'user', taskId: done!, stageId: project.stage(9) });
  await router.applyChange(projectId, { actor: 'user', taskId: archived!, archived: true });
  const { id: connection_id } = trackerConnection(project);
  const link = { connection_id, provider: 'linear', entity_type: 'idea', external_id: 'x' } as const;
  // The link is orphaned on purpose: even such a link keeps its item out.
  markOrphaned(db, upsertLink(db, { ...link, entity_id: linked! }).id);
  // Ideas sort before tasks, and the epic is missing because the query reads no epics.
  expect(listReconcileCandidates(db, projectId).map(({ id }) => id)).toEqual([open, task]);
});
