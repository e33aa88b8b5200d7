/*
 * Follows a permission mode from its change to the runs that use it, with a real session manager
 * on a migrated database. The events of that manager are collected, which shows when a change was
 * told and when not.
 */
import { expect, test } from 'vitest';
import { insertRun, migratedDatabaseService, projectWithSession } from '../../../../test/builders';
import { SessionManager } from '../../services/sessionManager';
import { resolveRunAgentPermissionMode, updateSessionAgentPermissionMode } from './sessionPermissionMode';

test('a new permission mode is stored, told, and holds for the runs of the session', () => {
  const databaseService = migratedDatabaseService();
  const db = databaseService.getDb();
  const { session } = projectWithSession(db);
  const sessionManager = new SessionManager(databaseService);
  const told: unknown[] = [];
  sessionManager.on('session-updated', (updated) => told.push(updated.agentPermissionMode));
  const deps = { databaseService, sessionManager };
  const runId = insertRun(db, { session_id: session.id });
  const modeOf = (id: string, fallback?: string) => resolveRunAgentPermissionMode(db, id, () => fallback);

  // The session has no usable mode yet, so the fallback decides, and an unknown fallback becomes
  // "default".
  expect([modeOf(runId, 'acceptEdits'), modeOf(runId, 'nonsense')]).toEqual(['acceptEdits', 'default']);
  expect(updateSessionAgentPermissionMode(deps, session.id, 'auto')).toEqual({ ok: true });
  expect(told).toEqual(['auto']);
  // The stored mode now beats the fallback. An unknown run has no session to ask and still gets
  // the fallback.
  expect([modeOf(runId, 'acceptEdits'), modeOf('ghost', 'dontAsk')]).toEqual(['auto', 'dontAsk']);

  const refusal = { ok: false, reason: 'not_found' };
  expect(updateSessionAgentPermissionMode(deps, 'ghost', 'auto')).toEqual(refusal);
  // A refused change returns before the refresh, so no second event arrives.
  expect(told).toEqual(['auto']);
});
