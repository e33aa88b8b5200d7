/** Who decides about the tool calls of a run: the session that hosts it, as it stands at this moment. */
import type { DatabaseLike } from '../../../../../shared/types/seams';
import { statement } from '../../../database/statement';

const sessionOfRun = statement<[runId: string], { session_id: string | null }>(
  'SELECT session_id FROM workflow_runs WHERE id = ?',
);

/** Null also for older databases, whose runs know no session. Nobody is refused for that. */
export function ownerSessionOf(db: DatabaseLike, runId: string): string | null {
  try {
    return sessionOfRun(db).get(runId)?.session_id || null;
  } catch {
    return null;
  }
}

export interface StoredPermissions {
  agent_permission_mode: string | null;
  /** "ignore" means that nobody is asked. */
  permission_mode: string | null;
}

const permissionsOfSession = statement<[sessionId: string], StoredPermissions>(
  'SELECT agent_permission_mode, permission_mode FROM sessions WHERE id = ?',
);

export function storedPermissions(db: DatabaseLike, sessionId: string | null): StoredPermissions | undefined {
  return sessionId === null ? undefined : permissionsOfSession(db).get(sessionId);
}

const projectOfRun = statement<[runId: string], { project_id: number | null }>(
  'SELECT project_id FROM workflow_runs WHERE id = ?',
);

export function projectOf(db: DatabaseLike, runId: string): number | null {
  return projectOfRun(db).get(runId)?.project_id ?? null;
}

// Whatever a run's agents begin later, the run goes on with the conversation it began with.
const keepFirstConversation = statement<[conversationId: string, runId: string]>(`
  UPDATE workflow_runs SET claude_session_id = ?, updated_at = CURRENT_TIMESTAMP
  WHERE id = ? AND claude_session_id IS NULL`);

export function captureConversation(db: DatabaseLike, runId: string, conversationId: string): void {
  keepFirstConversation(db).run(conversationId, runId);
}
