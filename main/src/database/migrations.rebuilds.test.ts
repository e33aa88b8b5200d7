/*
 * Upgrades older databases and checks that the rows in them come through unharmed. The
 * table-driven test stores filled rows in a database that stopped at a given migration, upgrades
 * it and looks for the same values again. Another test upgrades after the rows were deleted, to
 * see that their ids are not handed out a second time. The test in between needs no old data and
 * tries the uniqueness rule for artifacts on a fully migrated database.
 */
import { expect, test } from 'vitest';
import { insertFullRow, insertRow, migratedDatabase, olderRun } from '../../../test/builders';

const run = { run_id: 'run' };
const experiment = { kind: 'side_by_side', status: 'grading', winner_arm: 'B', promoted_arm: 'A' };
const comparison = {
  experiment_id: 'a id',
  run_id_a: 'run',
  run_id_b: 'run',
  eval_status: 'complete',
  preference: 'A',
};
const connection = {
  project_id: 1,
  provider: 'plane',
  status: 'paused',
  selection_mode: 'manual',
  conflict_mode: 'manual',
};
const heldBack = { status_sync_mode: 'manual', pull_mode: 'manual', push_mode: 'manual' };
const codex = { agent_provider: 'codex', agent_runtime: 'codex-sdk' };

// Each case names what must survive, the migration at which the old database stops, and the rows
// to store before the upgrade. The rows go in from top to bottom, so a row that others refer to
// has to stand above them: the connection before its outbox entry, the thread before its proposal.
// 'a id' is the reference by which later rows point at a parent of the same case.
test.each<[string, lastMigration: number, rows: [table: string, given: Record<string, unknown>][]]>([
  [
    'a run with its events, questions and approvals',
    19,
    [
      [
        'workflow_runs',
        { workflow_id: 'flow', project_id: 1, status: 'awaiting_input', substrate: 'interactive' },
      ],
      ['raw_events', run],
      ['questions', { ...run, status: 'answered' }],
      ['approvals', { ...run, status: 'rejected' }],
    ],
  ],
  ['a workflow of one project', 29, [['workflows', { project_id: 1 }]]],
  ['the history of the backlog', 34, [['entity_events', { ...run, entity_type: 'review_item' }]]],
  ['an early artifact', 44, [['artifacts', { ...run, atype: 'ui-prototype', mode: 'template' }]]],
  [
    'a finding',
    45,
    [
      [
        'review_items',
        {
          ...{ ...run, project_id: 1, entity_type: 'epic', kind: 'finding', status: 'resolved' },
          ...{ severity: 'warning', priority: 'P0', selected: 1 },
        },
      ],
    ],
  ],
  [
    'an experiment with its comparison',
    57,
    [
      ['experiments', experiment],
      ['experiment_comparisons', comparison],
    ],
  ],
  ['an artifact', 50, [['artifacts', { ...run, atype: 'arch-design', mode: 'template' }]]],
  [
    'the revision of an artifact',
    88,
    [['artifacts', { ...run, atype: 'approve-designs', mode: 'template' }]],
  ],
  [
    'comments with the batch they were sent in',
    91,
    [
      ['feedback_batches', { ...run, atype: 'idea-spec', status: 'applied' }],
      ['feedback_comments', { ...run, atype: 'idea-spec', status: 'addressed', batch_id: 'a id' }],
    ],
  ],
  [
    'writes on their way to a tracker',
    93,
    [
      ['tracker_connections', connection],
      ['tracker_outbox', { connection_id: 'a id', kind: 'close_parent', state: 'in_flight' }],
    ],
  ],
  [
    'what sessions, variants and agent turns run on',
    102,
    [
      ['sessions', { ...codex, project_id: 1, folder_id: null }],
      ['workflow_variants', { ...codex, workflow_id: 'flow' }],
      ['agent_invocations', { ...codex, ...run }],
    ],
  ],
  [
    'a link to a tracker with its conflict',
    104,
    [
      ['tracker_connections', { ...connection, ...heldBack }],
      ['entity_external_links', { connection_id: 'a id', entity_type: 'task', provider: 'plane' }],
      ['tracker_conflicts', { connection_id: 'a id', link_id: 2, kind: 'remote_deleted', state: 'resolved' }],
    ],
  ],
  [
    'a proposal and the click it came from',
    137,
    [
      ['agent_threads', {}],
      ['agent_proposals', { thread_id: 'a id', kind: 'edit-workflow', status: 'executed' }],
      ['widget_action_log', { proposal_id: 'a id' }],
    ],
  ],
])('an upgrade keeps %s', (_, lastMigration, rows) => {
  const { db, upgrade } = olderRun(lastMigration);
  // The row that `insertFullRow` returns is the expectation, so it has to be taken before the
  // upgrade runs.
  const before = rows.map(([table, given]) => [table, insertFullRow(db, table, given)] as const);

  upgrade();
  for (const [table, row] of before) {
    // Selecting just the columns of the old row lets a migration add columns, while a dropped or
    // renamed one makes the query fail. The row need not be alone, since the table may hold others
    // by then.
    expect(db.prepare(`SELECT ${Object.keys(row).join(', ')} FROM ${table}`).all()).toContainEqual(row);
  }
});

test('a run holds one artifact of a type, but a document for each of its ideas', () => {
  const db = migratedDatabase();
  insertRow(db, 'workflows', { id: 'flow', name: 'planner' });
  insertRow(db, 'workflow_runs', { id: 'run', workflow_id: 'flow', project_id: 1 });
  // The third entry tells whether the insert is accepted, given the rows above it. For 'idea-spec'
  // and 'arch-design' the idea is part of the key, so 'idea 2' is refused at its second attempt. A
  // missing idea counts as one value there, although a plain UNIQUE index in SQLite treats NULLs
  // as different. For 'eval-report' the idea does not matter, and the second row is refused.
  const artifacts: [atype: string, idea: string | null, accepted: boolean][] = [
    ['idea-spec', 'idea 1', true],
    ['idea-spec', 'idea 2', true],
    ['idea-spec', 'idea 2', false],
    ['arch-design', 'idea 1', true],
    ['arch-design', null, true],
    ['arch-design', null, false],
    ['eval-report', 'idea 1', true],
    ['eval-report', 'idea 2', false],
  ];
  // OR IGNORE turns a broken uniqueness rule into zero changes instead of an exception, so one
  // statement serves accepted and refused rows alike.
  const add = db.prepare(
    "INSERT OR IGNORE INTO artifacts (run_id, label, atype, source_ref) VALUES ('run', '', ?, ?)",
  );
  expect(artifacts.map(([atype, idea]) => [atype, idea, add.run(atype, idea).changes === 1])).toEqual(
    artifacts,
  );
});

test('an upgrade never gives the id of a deleted row to another one', () => {
  const { db, upgrade } = olderRun(102);
  insertRow(db, 'tracker_connections', { id: 'plane', project_id: 1, provider: 'plane' });
  const link = { connection_id: 'plane', entity_type: 'task', entity_id: 'task', provider: 'plane' };
  const addBoth = () => {
    insertRow(db, 'agent_invocations', { ...run, ...codex, agent_invocation_id: 'turn' });
    insertRow(db, 'entity_external_links', { ...link, external_id: 'issue' });
  };
  addBoth();
  // With both tables empty, the rebuild has no rows to copy from which the highest id could be
  // told. The counter itself has to be carried over, or numbering would start at 1 again.
  db.exec('DELETE FROM agent_invocations; DELETE FROM entity_external_links');

  upgrade();
  addBoth();
  // Id 1 went to the deleted row, so the next one gets 2. It is the sole row of its table, which
  // is why the query needs no condition.
  expect(db.prepare('SELECT id FROM agent_invocations').pluck().get()).toBe(2);
  expect(db.prepare('SELECT id FROM entity_external_links').pluck().get()).toBe(2);
});
