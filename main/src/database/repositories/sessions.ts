import type { AgentProvider, AgentRuntime } from '../../../../shared/agents';
import type { CliSubstrate } from '../../../../shared/types/executionModel';
import type { DisplayOrder } from '../../../../shared/types/project';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { failWhileDeveloping } from '../../../../shared/utils/failWhileDeveloping';
import {
  IllegalSessionTransitionError,
  isSessionTransitionAllowed,
  type SessionStatus,
} from '../../../../shared/workflows/sessionStateMachine';
import { givenColumns } from '../givenColumns';
import { statement } from '../statement';
import { clearSessionAsk } from './sessionSummaries';

type Flag = 0 | 1 | null;

/** A row of `sessions`. Its times are UTC, "YYYY-MM-DD HH:MM:SS", so that they sort as text. */
export interface DbSession {
  id: string;
  name: string;
  /** Empty when the session began without one. */
  initial_prompt: string;
  worktree_name: string;
  worktree_path: string;
  status: SessionStatus;
  status_message: string | null;
  project_id: number;
  folder_id: string | null;
  /** "approve" or "ignore". */
  permission_mode: string | null;
  /** Null inherits the global default. */
  agent_permission_mode: string | null;
  /** The project's one session in its own checkout. No list shows it. */
  is_main_repo: Flag;
  /** Works in the project's checkout, and is listed like any other. */
  in_place: Flag;
  is_quick: Flag;
  is_favorite: Flag;
  archived: Flag;
  skip_continue_next: Flag;
  agent_provider: AgentProvider;
  agent_runtime: AgentRuntime;
  /** Null for the runtime's own default. */
  agent_model: string | null;
  /** Null reads as "sdk". */
  substrate: CliSubstrate | null;
  effort: string | null;
  display_order: number | null;
  tool_type: string | null;
  base_commit: string | null;
  base_branch: string | null;
  /** The latest workflow run that the session hosts. */
  run_id: string | null;
  /** The run that its chat turns hang on. */
  chat_run_id: string | null;
  claude_session_id: string | null;
  active_panel_id: string | null;
  disabled_mcp_servers_json: string;
  /** Null inherits the user's plugins; a list names exactly the ones that are on. */
  enabled_plugins_json: string | null;
  home_idea_id: string | null;
  origin_idea_id: string | null;
  design_idea_id: string | null;
  /** Null for this machine. */
  host_id: string | null;
  exit_code: number | null;
  created_at: string;
  /** When the session last did something. Looking at it, moving it or summing it up is nothing it did. */
  updated_at: string;
  last_viewed_at: string | null;
  /** When it last came to rest; null while it is busy. */
  idle_since: string | null;
}

export interface NewSession {
  id: string;
  name: string;
  initial_prompt: string;
  worktree_name: string;
  worktree_path: string;
  project_id: number;
  folder_id?: string | null;
  permission_mode?: string | null;
  is_main_repo?: boolean | number | null;
  in_place?: boolean | number | null;
  agent_provider?: AgentProvider | null;
  agent_runtime?: AgentRuntime | null;
  agent_model?: string | null;
  tool_type?: string | null;
  base_commit?: string | null;
  base_branch?: string | null;
  run_id?: string | null;
}

/** Sessions and top-level folders of a project share one order. */
const insertSession = statement<[Record<string, string | number | null>], DbSession>(`
  INSERT INTO sessions (
    id, name, initial_prompt, worktree_name, worktree_path, status, project_id, folder_id,
    permission_mode, is_main_repo, in_place, agent_provider, agent_runtime, agent_model, tool_type,
    base_commit, base_branch, run_id, display_order
  )
  VALUES (
    @id, @name, @initial_prompt, @worktree_name, @worktree_path, 'pending', @project_id, @folder_id,
    @permission_mode, @is_main_repo, @in_place, @agent_provider, @agent_runtime, @agent_model, @tool_type,
    @base_commit, @base_branch, @run_id,
    1 + MAX(
      COALESCE((
        SELECT MAX(display_order) FROM sessions
        WHERE project_id = @project_id AND folder_id IS NULL
          AND COALESCE(archived, 0) = 0 AND COALESCE(is_main_repo, 0) = 0
      ), -1),
      COALESCE((
        SELECT MAX(display_order) FROM folders WHERE project_id = @project_id AND parent_folder_id IS NULL
      ), -1)
    )
  )
  RETURNING *`);

export function createSession(db: DatabaseLike, session: NewSession): DbSession {
  const created = insertSession(db).get({
    ...session,
    folder_id: session.folder_id || null,
    permission_mode: session.permission_mode || 'approve',
    is_main_repo: session.is_main_repo ? 1 : 0,
    in_place: session.in_place ? 1 : 0,
    agent_provider: session.agent_provider || 'claude',
    agent_runtime: session.agent_runtime || 'claude-sdk',
    agent_model: session.agent_model ?? null,
    tool_type: session.tool_type || 'claude',
    base_commit: session.base_commit || null,
    base_branch: session.base_branch || null,
    run_id: session.run_id ?? null,
  });
  if (!created) throw new Error('Failed to create session');
  return created;
}

const selectSession = statement<[id: string], DbSession>('SELECT * FROM sessions WHERE id = ?');

export function getSession(db: DatabaseLike, id: string): DbSession | undefined {
  return selectSession(db).get(id);
}

const LISTED = 'COALESCE(archived, 0) = 0 AND COALESCE(is_main_repo, 0) = 0';
const IN_PROJECT = '(@projectId IS NULL OR project_id = @projectId)';
const LIST_ORDER = 'display_order, created_at DESC, rowid DESC';

interface ProjectFilter {
  /** Null for every project. */
  projectId: number | null;
}

const selectListed = statement<[filter: ProjectFilter], DbSession>(`
  SELECT * FROM sessions WHERE ${LISTED} AND ${IN_PROJECT} ORDER BY ${LIST_ORDER}`);

/** What the sidebar shows: neither archived sessions nor those in a project's own checkout. */
export function getAllSessions(db: DatabaseLike, projectId?: number): DbSession[] {
  return selectListed(db).all({ projectId: projectId ?? null });
}

const selectQuick = statement<[filter: ProjectFilter], DbSession>(`
  SELECT * FROM sessions WHERE ${LISTED} AND is_quick = 1 AND ${IN_PROJECT} ORDER BY ${LIST_ORDER}`);

export function getQuickSessions(db: DatabaseLike, projectId?: number): DbSession[] {
  return selectQuick(db).all({ projectId: projectId ?? null });
}

const selectEvery = statement<[], DbSession>(`SELECT * FROM sessions ORDER BY ${LIST_ORDER}`);

export function getAllSessionsIncludingArchived(db: DatabaseLike): DbSession[] {
  return selectEvery(db).all();
}

const selectBusy = statement<[], DbSession>("SELECT * FROM sessions WHERE status IN ('pending', 'running')");

/** Archived ones too: after a crash they have to come to rest like the others. */
export function getActiveSessions(db: DatabaseLike): DbSession[] {
  return selectBusy(db).all();
}

const selectMainRepo = statement<[projectId: number], DbSession>(`
  SELECT * FROM sessions
  WHERE project_id = ? AND is_main_repo = 1 AND COALESCE(archived, 0) = 0
  ORDER BY created_at DESC, rowid DESC LIMIT 1`);

export function getMainRepoSession(db: DatabaseLike, projectId: number): DbSession | undefined {
  return selectMainRepo(db).get(projectId);
}

const selectByWorktree = statement<[path: string], DbSession>(`
  SELECT * FROM sessions
  WHERE worktree_path = ?
  ORDER BY COALESCE(archived, 0), created_at DESC, rowid DESC LIMIT 1`);

/** Decides which project's trust applies to a folder: a live session before an archived one, then the newest. */
export function getSessionByWorktreePath(db: DatabaseLike, path: string): DbSession | undefined {
  return selectByWorktree(db).get(path);
}

export type SessionWorktreeRef = Pick<DbSession, 'id' | 'worktree_path' | 'in_place' | 'is_main_repo'>;

const selectSessionWorktrees = statement<[projectId: number], SessionWorktreeRef>(`
  SELECT id, worktree_path, in_place, is_main_repo FROM sessions
  WHERE project_id = ? AND worktree_path <> '' AND NOT COALESCE(archived, 0)`);

/** Of sessions that go on. The worktree of an archived one should be gone. */
export function getSessionWorktreeRefs(db: DatabaseLike, projectId: number): SessionWorktreeRef[] {
  return selectSessionWorktrees(db).all(projectId);
}

export interface RunWorktreeRef {
  id: string;
  worktree_path: string;
}

const selectRunWorktrees = statement<[projectId: number], RunWorktreeRef>(`
  SELECT id, worktree_path FROM workflow_runs AS run
  WHERE project_id = ? AND worktree_path <> ''
    AND NOT EXISTS (SELECT 1 FROM sessions WHERE id = run.session_id AND archived)`);

/** Leaves out the runs of archived sessions. */
export function getRunWorktreeRefs(db: DatabaseLike, projectId: number): RunWorktreeRef[] {
  return selectRunWorktrees(db).all(projectId);
}

const UPDATABLE_COLUMNS = [
  'name',
  'initial_prompt',
  'status',
  'status_message',
  'claude_session_id',
  'agent_permission_mode',
  'disabled_mcp_servers_json',
  'enabled_plugins_json',
  'exit_code',
  'run_id',
] as const satisfies readonly (keyof DbSession)[];

export type SessionUpdate = Partial<
  Pick<DbSession, (typeof UPDATABLE_COLUMNS)[number]> & { skip_continue_next: boolean; is_favorite: boolean }
>;

/** Reads the status from before the update that it is part of. */
const NEXT_IDLE_SINCE = `idle_since = CASE
  WHEN ? IN ('pending', 'running') THEN NULL
  WHEN status IN ('pending', 'running') THEN CURRENT_TIMESTAMP
  ELSE idle_since
END`;

/** A name, a setting or a run that begins is no news of a session that rests and was read. */
const STAYS_READ = `last_viewed_at = CASE
  WHEN status NOT IN ('pending', 'running') AND julianday(last_viewed_at) >= julianday(updated_at)
  THEN CURRENT_TIMESTAMP
  ELSE last_viewed_at
END`;

/**
 * The way by which a session changes. Keeps the clocks: every write counts as activity, and one that brings a
 * busy session to rest starts its quiet time. An unknown id changes nothing and answers nothing.
 */
export function updateSession(db: DatabaseLike, id: string, changes: SessionUpdate): DbSession | undefined {
  const current = getSession(db, id);
  if (!current) return undefined;
  const { assignments, values } = givenColumns(
    [...UPDATABLE_COLUMNS, 'skip_continue_next', 'is_favorite'],
    changes,
  );
  if (assignments.length === 0) return current;

  const { status } = changes;
  if (status !== undefined) {
    if (!isSessionTransitionAllowed(current.status, status)) {
      failWhileDeveloping(new IllegalSessionTransitionError(current.status, status, id));
    }
    assignments.push(NEXT_IDLE_SINCE);
    values.push(status);
  } else assignments.push(STAYS_READ);
  return db.transaction(() => {
    if (status === 'stopped') clearSessionAsk(db, id); // a stopped turn no longer waits for an answer
    return db
      .prepare<unknown[], DbSession>(
        `UPDATE sessions SET ${assignments.join(', ')}, updated_at = CURRENT_TIMESTAMP WHERE id = ? RETURNING *`,
      )
      .get(...values, id);
  })();
}

const archive = statement<[id: string]>('UPDATE sessions SET archived = 1 WHERE id = ?');

/** The row stays, and all that hangs on it. False when there is none. */
export function archiveSession(db: DatabaseLike, id: string): boolean {
  return archive(db).run(id).changes > 0;
}

const markViewed = statement<[id: string], DbSession>(
  'UPDATE sessions SET last_viewed_at = CURRENT_TIMESTAMP WHERE id = ? RETURNING *',
);

export function markSessionAsViewed(db: DatabaseLike, id: string): DbSession | undefined {
  return markViewed(db).get(id);
}

const explainBusy = statement<[message: string]>(
  "UPDATE sessions SET status_message = ? WHERE status IN ('pending', 'running')",
);

/** For sessions that are about to stop, or that a crash left busy. */
export function explainBusySessions(db: DatabaseLike, message: string): void {
  explainBusy(db).run(message);
}

const stop = statement<[ids: string]>(`
  UPDATE sessions
  SET status = 'stopped', idle_since = COALESCE(idle_since, updated_at), updated_at = CURRENT_TIMESTAMP
  WHERE id IN (SELECT value FROM json_each(?))`);

/** For sessions that a crash left busy: quiet since they last did something, not since this start. */
export function markSessionsAsStopped(db: DatabaseLike, ids: readonly string[]): void {
  db.transaction(() => {
    stop(db).run(JSON.stringify(ids));
    for (const id of ids) clearSessionAsk(db, id);
  })();
}

const moveSession = statement<[displayOrder: number, id: string]>(
  'UPDATE sessions SET display_order = ? WHERE id = ?',
);

export function reorderSessions(db: DatabaseLike, order: readonly DisplayOrder<string>[]): void {
  db.transaction(() => {
    for (const { id, displayOrder } of order) moveSession(db).run(displayOrder, id);
  })();
}
