import { isPermissionMode, type PermissionMode } from '../../../../shared/types/permissionMode';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';

export interface SessionPermissionModeDeps {
  databaseService: {
    updateSession(id: string, changes: { agent_permission_mode: PermissionMode }): unknown;
  };
  sessionManager: { refreshSessionFromDatabase(id: string): unknown };
}

export type PermissionModeChange = { ok: true } | { ok: false; reason: 'not_found' };

/**
 * The only writer of a session's permission mode. Nothing is restarted: agents read the mode again for each tool
 * call, or at their next start.
 */
export function updateSessionAgentPermissionMode(
  { databaseService, sessionManager }: SessionPermissionModeDeps,
  sessionId: string,
  mode: PermissionMode,
): PermissionModeChange {
  if (!databaseService.updateSession(sessionId, { agent_permission_mode: mode })) {
    return { ok: false, reason: 'not_found' };
  }
  sessionManager.refreshSessionFromDatabase(sessionId); // which tells the page
  return { ok: true };
}

const selectMode = statement<[runId: string], { mode: string | null }>(`
  SELECT session.agent_permission_mode AS mode
  FROM workflow_runs AS run JOIN sessions AS session ON session.id = run.session_id
  WHERE run.id = ?`);

/** For the next agent of a run: the mode of its session, else the user's default. */
export function resolveRunAgentPermissionMode(
  db: DatabaseLike,
  runId: string,
  getDefaultAgentPermissionMode: () => unknown,
): PermissionMode {
  const stored = selectMode(db).get(runId)?.mode;
  if (isPermissionMode(stored)) return stored;
  const fallback = getDefaultAgentPermissionMode();
  return isPermissionMode(fallback) ? fallback : 'default';
}
