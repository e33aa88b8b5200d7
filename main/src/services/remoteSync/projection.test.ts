/*
 * Checks that stages, dependencies and whole entities are projected into values that do not depend
 * on one computer's ids for stages. The first two tests call pure functions, while the last builds
 * a backlog in a database and compares reading it in portions with reading one entity.
 */
import { expect, test } from 'vitest';
import { backlog } from '../../../../test/builders/backlog';
import {
  normalizeDependsOn,
  projectionInPortions,
  projectStageKey,
  readEntityProjection,
  stageIdForKey,
} from './projection';

// The third column matters only for some positions: a task at 7 gives "6", or "1" if it began at
// 1, while one at 9 stays "9".
test.each([
  ['task', 7, null, '6'],
  ['task', 7, 1, '1'],
  ['task', 9, 1, '9'],
  ['epic', 6, null, 'rollup'],
  ['epic', 9, null, 'rollup'],
  ['epic', 1, null, '1'],
  ['idea', null, null, null],
] as const)('a %s at position %s that began at %s stands at "%s" everywhere', (type, at, from, key) => {
  expect(projectStageKey(type, at, from)).toBe(key);
});

// Order, repeated entries and extra keys make no difference. One unknown kind makes the whole list
// null.
test('a list of dependencies has one form, and a damaged one none', () => {
  const [a, b] = [
    { id: 'a', kind: 'related' },
    { id: 'b', kind: 'blocking' },
  ];
  expect(normalizeDependsOn([b, a, { ...b, more: 1 }])).toEqual([a, b]);
  expect([normalizeDependsOn([a, { id: 'b', kind: 'weird' }]), normalizeDependsOn('a')]).toEqual([
    null,
    null,
  ]);
});

test('what travels of a backlog means the same on every computer', async () => {
  const { db, projectId, add, stage, item } = backlog();
  const idea = await add('idea', { title: 'Idea', scope: 'large' });
  const first = await add('task', { title: 'First' });
  const second = await add('task', { title: 'Second', dependsOn: [first] });
  // An experiment keeps the first task from travelling, yet the second still names it in
  // `depends_on`.
  db.prepare("UPDATE tasks SET experiment_id = 'x' WHERE id = ?").run(first);
  const projection = new Map(
    [...projectionInPortions(db, projectId)].flat().map((entity) => [entity.entityId, entity]),
  );
  expect([...projection.keys()]).toEqual([idea, second]);
  expect(projection.get(idea)?.fields).toMatchObject({ title: 'Idea', scope: 'large', stage: '1' });
  expect(projection.get(idea)?.fields).not.toHaveProperty('executor');
  expect(projection.get(second)).toEqual(readEntityProjection(db, projectId, 'task', second));
  expect(projection.get(second)).toMatchObject({
    ref: item(second).ref,
    fields: { stage: '6', parent_epic_id: null, depends_on: [{ id: first, kind: 'blocking' }] },
  });
  expect(readEntityProjection(db, projectId, 'task', first)).toBeNull();
  expect(stageIdForKey(db, projectId, '9')).toBe(stage(9));
  expect(['', '1000', '99', 'rollup'].map((key) => stageIdForKey(db, projectId, key))).toEqual(
    Array(4).fill(null),
  );
});
