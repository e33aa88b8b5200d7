import { expect, test } from 'vitest';
import { insertRow, migratedDatabase } from '../../../test/builders';
import { openConflictNotes } from './openConflictNotes';

test('an agent reads what the computers of the user still disagree about', () => {
  const db = migratedDatabase();
  insertRow(db, 'remote_sync_projects', { project_id: 1, created_at: '', updated_at: '' });
  const conflict = (id: string, record: string, given: object = {}) =>
    insertRow(db, 'remote_sync_conflicts', {
      id,
      project_id: 1,
      entity_id: 'tsk_1',
      kind: 'any',
      record_json: record,
      ...given,
    });
  conflict('1', '{"kind":"orphaned"}', { seq: 2 });
  conflict('2', '{"kind":"field","field":"body"}', { seq: 1 });
  conflict('3', '{"kind":"field"}');
  conflict('4', '{"kind":"dependency_edge"}', { resolved_at: 1 });
  conflict('5', '{"kind":"dependency_edge"}', { pending_resolution: 'keep_current' });
  conflict('6', 'no JSON');
  const settled = 'A person reviews it; do not treat the current value as settled.';
  const twice = 'was changed on two machines; one edit was applied and the other was set aside';
  expect(openConflictNotes(db, 'tsk_1')).toEqual([
    `Open sync conflict: a field ${twice}. ${settled}`,
    `Open sync conflict: “body” ${twice}. ${settled}`,
    `Open sync conflict: its parent was deleted on another machine, so its children were detached. ${settled}`,
  ]);
  db.exec('DELETE FROM remote_sync_projects'); // no page shows them now, so nobody could settle them
  expect(openConflictNotes(db, 'tsk_1')).toEqual([]);
});
