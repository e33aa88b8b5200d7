import { expect, test } from 'vitest';
import { insertRow, migratedDatabase } from '../../../test/builders';
import { computeSpecHash, resolveRunFrozenSpec } from './specHash';

test('the hash is that of the exact text', () => {
  expect(computeSpecHash(null)).toBe('44136fa355b3678a1146ad16f7e8649e94fb4fc21fe77e8310c060f61caaff8a');
  expect(computeSpecHash('{}')).toBe(computeSpecHash(undefined));
  expect(new Set(['{}', '{ }', ''].map(computeSpecHash)).size).toBe(3);
});

function databaseWithRuns() {
  const db = migratedDatabase();
  insertRow(db, 'workflows', { id: 'flow', name: 'planner', spec_json: '"live"' });
  const addRun = (id: string, spec_hash: string | null) =>
    insertRow(db, 'workflow_runs', { id, workflow_id: 'flow', project_id: 1, spec_hash });
  addRun('frozen', 'hash');
  addRun('lost', 'of no kept text');
  addRun('old', null);
  insertRow(db, 'workflow_revisions', { workflow_id: 'flow', spec_hash: 'hash', spec_json: '"frozen"' });
  return db;
}

test('a run keeps the text it started with; one that kept none follows its workflow', () => {
  const db = databaseWithRuns();
  const textOf = (run: string) => resolveRunFrozenSpec(db, run)?.specJson;
  expect(['frozen', 'lost', 'old', 'unknown'].map(textOf)).toEqual([
    '"frozen"',
    '"live"',
    '"live"',
    undefined,
  ]);
  expect(resolveRunFrozenSpec(db, 'frozen')?.workflowName).toBe('planner');
});

test('a database from before texts were kept answers the live text; a broken one fails', () => {
  const db = databaseWithRuns();
  db.exec('ALTER TABLE workflow_runs DROP COLUMN spec_hash');
  expect(resolveRunFrozenSpec(db, 'frozen')?.specJson).toBe('"live"');
  db.exec('DROP TABLE workflows');
  expect(resolveRunFrozenSpec(db, 'frozen')).toBeNull();
  db.close();
  expect(() => resolveRunFrozenSpec(db, 'frozen')).toThrow('not open');
});
