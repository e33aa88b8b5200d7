/*
 * Covers migrations that correct rows already stored: which of them change and, just as much,
 * which must be left alone. Each test starts from a database at an earlier migration, inserts one
 * row that meets the condition beside others that miss it in a single respect, upgrades, and
 * compares what is left. A condition that is too wide shows in the neighbours, one that is too
 * narrow in the row itself.
 */
import { expect, test } from 'vitest';
import { insertRow, olderRun } from '../../../test/builders';

test('findings of delivered work come back when only the archiving of a session dismissed them', () => {
  const { db, upgrade } = olderRun(105);
  for (const outcome of ['pr_open', 'canceled']) {
    insertRow(db, 'workflow_runs', { id: outcome, outcome, workflow_id: 'flow', project_id: 1 });
  }
  // The values of a finding that has to come back. Each item below replaces at most one of them,
  // so every condition is tried alone: the outcome of the run, the kind, and the reason given.
  const swept = { kind: 'finding', run_id: 'pr_open', resolved_by: 'user', resolution: 'session dismissed' };
  const items: [id: string, item: Record<string, unknown>, status: string][] = [
    ['of delivered work', {}, 'pending'],
    ['of canceled work', { run_id: 'canceled' }, 'dismissed'],
    ['no finding', { kind: 'permission' }, 'dismissed'],
    ['ruled out by the user', { resolution: 'not worth it' }, 'dismissed'],
  ];
  for (const [id, item] of items) {
    // `item` is spread after `swept` and wins. All rows start out as dismissed, so `pending` can
    // only come from the upgrade.
    insertRow(db, 'review_items', { id, project_id: 1, title: id, status: 'dismissed', ...swept, ...item });
  }

  upgrade();
  expect(db.prepare('SELECT id, status FROM review_items ORDER BY rowid').raw().all()).toEqual(
    items.map(([id, , status]) => [id, status]),
  );
});

test('of the diffs that Codex repeats within a turn only the last stays', () => {
  const { db, upgrade } = olderRun(111);
  const diff = (turnId: string, text: string) =>
    JSON.stringify({ method: 'turn/diff/updated', params: { threadId: 'thread', turnId, diff: text } });
  // Of turn 1 the diff `a` goes, since `ab` follows it. Turn 2 has the text `a` as well but is a
  // turn of its own, so it stays. Two equal events of another method both stay, and so does a
  // payload that is cut off and cannot be parsed.
  const events: [payload: string, kept: boolean][] = [
    [diff('turn 1', 'a'), false],
    [diff('turn 1', 'ab'), true],
    [diff('turn 2', 'a'), true],
    ['{"method":"item/completed"}', true],
    ['{"method":"item/completed"}', true],
    ['{"method":"turn/diff/updated"', true],
  ];
  for (const [payload_json] of events) {
    insertRow(db, 'raw_events', { run_id: 'run', event_type: 'codex_app_server_notification', payload_json });
  }

  upgrade();
  expect(db.prepare('SELECT payload_json FROM raw_events ORDER BY id').pluck().all()).toEqual(
    events.filter(([, kept]) => kept).map(([payload]) => payload),
  );
});

test('a session at rest has been so since its last activity', () => {
  const { db, upgrade } = olderRun(118);
  // `updated_at` lies at a fixed moment, so an `idle_since` that was set to the time of the
  // upgrade would not equal it.
  const place = {
    initial_prompt: '',
    worktree_name: 'w',
    worktree_path: '/w',
    updated_at: '2026-01-01 00:00:00',
  };
  for (const status of ['completed', 'failed', 'pending', 'running', 'stopped']) {
    insertRow(db, 'sessions', { id: status, name: status, status, ...place });
  }

  upgrade();
  expect(db.prepare('SELECT id FROM sessions WHERE idle_since = updated_at').pluck().all()).toEqual([
    'completed',
    'failed',
    'stopped',
  ]);
  // The first query passes over any row whose times differ. This one makes sure that sessions
  // which are waiting or at work have no time at all, not just another one.
  expect(db.prepare('SELECT id FROM sessions WHERE idle_since IS NULL').pluck().all()).toEqual([
    'pending',
    'running',
  ]);
});

test('variants go on competing with each other', () => {
  const { db, upgrade } = olderRun(123);
  insertRow(db, 'workflows', { id: 'edited', name: 'planner', spec_json: '{"phases":[]}' });
  insertRow(db, 'workflows', { id: 'own', name: 'Release notes', spec_json: '{"phases":[]}' });
  // `flow` comes with `olderRun` and has no spec of its own here. Each workflow gets one variant,
  // which shares its id.
  for (const workflow_id of ['flow', 'edited', 'own']) {
    insertRow(db, 'workflow_variants', { id: workflow_id, workflow_id, label: 'B' });
  }

  upgrade();
  const levels = `
    SELECT workflows.id, workflows.tuning_level, workflow_variants.tuning_level
    FROM workflows JOIN workflow_variants ON workflow_id = workflows.id ORDER BY 1`;
  // Read as arrays, because two columns are called `tuning_level` and an object would hold only
  // one of them. A workflow with its own spec becomes `custom`. Its variant follows for `edited`,
  // which is named `planner`, but stays without a level for `own`.
  expect(db.prepare(levels).raw().all()).toEqual([
    ['edited', 'custom', 'custom'],
    ['flow', 'standard', 'standard'],
    ['own', 'custom', null],
  ]);
});

test('of several current designs of an idea the newest stays current', () => {
  const { db, upgrade } = olderRun(133);
  const design = {
    ...{ project_id: 1, handoff_id: 'handoff', session_id: 'session', draft_revision: 1 },
    ...{ prototype_artifact_id: 'prototype', prototype_revision: 1, snapshot_path: '/snapshot.html' },
  };
  // The times come in two notations and have to be compared as times. As text, `T` sorts after a
  // blank, so 09:00 would pass for later than 12:00 on the same day and `older` would stay
  // current.
  const designs = [
    { id: 'newest', idea_id: 'idea', approved_at: '2026-05-01 12:00:00' },
    { id: 'older', idea_id: 'idea', approved_at: '2026-05-01T09:00:00.000Z' },
    { id: 'of another idea', idea_id: 'other', approved_at: '2026-01-01 12:00:00' },
  ];
  for (const times of designs) insertRow(db, 'approved_designs', { ...design, ...times });

  upgrade();
  const current = db
    .prepare('SELECT id FROM approved_designs WHERE superseded_at IS NULL ORDER BY id')
    .pluck();
  expect(current.all()).toEqual(['newest', 'of another idea']);
  // From now on the database itself refuses a second current design for an idea that has one.
  expect(() => insertRow(db, 'approved_designs', { ...design, id: 'second', idea_id: 'idea' })).toThrow(
    'UNIQUE',
  );
});
