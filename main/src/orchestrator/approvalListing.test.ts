/*
 * Checks what the card of an open tool call shows and in which order the cards are listed. The
 * first tests run the queries on a migrated database, one of them with a real `ApprovalRouter`.
 * The last uses a hand-made schema that lacks columns, to see that these turn into null and are
 * looked up once.
 */
import Database from 'better-sqlite3';
import { expect, onTestFinished, test, vi } from 'vitest';
import { insertRow, insertRun, migratedDatabase, projectWithSession } from '../../../test/builders';
import {
  buildApprovalCreatedEvent,
  columnExists,
  selectApprovalAttribution,
  selectPendingApprovals,
  toApprovalAttribution,
} from './approvalListing';
import { type ApprovalRequest, ApprovalRouter } from './approvalRouter';

test('a new call reaches the page in the same record in which it is listed', () => {
  const db = migratedDatabase();
  const { session } = projectWithSession(db, {
    session: { name: 'Fix the login', worktree_name: 'fix-login' },
  });
  const runId = insertRun(db, { session_id: session.id, agent_runtime: 'omp-sdk', workflow: 'ship' });
  const approvals = ApprovalRouter.initialize(db);
  const heard: unknown[] = [];
  // The event is built inside the listener, while the request is still being made, so the approval
  // must already be worth showing then.
  approvals.on('approvalCreated', (request: ApprovalRequest) =>
    heard.push(buildApprovalCreatedEvent(request, db)),
  );
  // Nobody answers this call, so its promise stays open and is not awaited.
  void approvals.requestApproval(runId, 'Write', { content: 'x'.repeat(600) }, () => {});

  const [card] = selectPendingApprovals(db);
  expect(card).toMatchObject({
    runId,
    workflowName: 'ship',
    sessionName: 'Fix the login',
    worktreeName: 'fix-login',
    agentProvider: 'omp',
  });
  // The cut falls at 512 characters: 12 for the opening of the JSON and 500 of the 600 letters. A
  // preview is therefore not always valid JSON.
  expect(card?.payloadPreview).toBe(`{"content":"${'x'.repeat(500)}`);
  expect(heard).toEqual([card]);
});

test('only open calls are listed, oldest first', () => {
  const db = migratedDatabase();
  const runId = insertRun(db);
  const ask = { run_id: runId, tool_name: 'Bash', tool_input_json: '{}', tool_use_id: 't' };
  // The later call is inserted first, so that insertion order cannot pass for order by time.
  insertRow(db, 'approvals', { ...ask, id: 'second', created_at: '2026-03-01 12:00:01' });
  insertRow(db, 'approvals', { ...ask, id: 'first', created_at: '2026-03-01 12:00:00' });
  for (const status of ['approved', 'rejected', 'timed_out'])
    insertRow(db, 'approvals', { ...ask, id: status, status });
  // The stored times carry no zone and are read as UTC.
  expect(selectPendingApprovals(db).map(({ id, createdAt }) => [id, createdAt])).toEqual([
    ['first', '2026-03-01T12:00:00.000Z'],
    ['second', '2026-03-01T12:00:01.000Z'],
  ]);
});

// Empty text, a number and a left-out worktree all count as absent and become null.
test.each([
  [
    ['Login', 'claude-interactive', 'fix'],
    { sessionName: 'Login', worktreeName: 'fix', agentProvider: 'claude' },
  ],
  [['', 'codex-pty', ''], { sessionName: null, worktreeName: null, agentProvider: 'codex' }],
  [[7, null], { sessionName: null, worktreeName: null, agentProvider: null }],
] as const)('%j on a card', ([name, runtime, worktree], shown) => {
  expect(toApprovalAttribution(name, runtime, worktree)).toEqual(shown);
});

test('an older database shows what it knows', () => {
  const db = new Database(':memory:');
  onTestFinished(() => void db.close());
  // There is neither `agent_runtime` nor `worktree_name` here, so the query has to select NULL in
  // their place.
  db.exec(`
    CREATE TABLE workflow_runs (id TEXT, session_id TEXT);
    CREATE TABLE sessions (id TEXT, name TEXT);
    INSERT INTO sessions VALUES ('s', 'Login');
    INSERT INTO workflow_runs VALUES ('run', 's')`);
  expect(selectApprovalAttribution(db, 'run')).toEqual({
    sessionName: 'Login',
    worktreeName: null,
    agentProvider: null,
  });
  // The attribution above has already asked about both columns, one present and one absent, so
  // neither answer may cost another statement.
  const look = vi.spyOn(db, 'prepare');
  expect([columnExists(db, 'sessions', 'name'), columnExists(db, 'sessions', 'worktree_name')]).toEqual([
    true,
    false,
  ]);
  expect(look).not.toHaveBeenCalled();
});
