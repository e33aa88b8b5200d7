/** What the stored row of a session says, in the words of the page. */
import type { Session, ShownSessionStatus } from '../../../../shared/types/session';
import { parseStringArrayColumn } from '../../../../shared/utils/parseStringArrayColumn';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import type { SessionStatus } from '../../../../shared/workflows/sessionStateMachine';
import type { DbSession } from '../../database';
import { parseTimestamp } from '../../utils/timestamps';

/**
 * Flags become real booleans, missing run ids become null, and an empty tool_type counts as
 * "claude". The status is not copied but worked out from three columns. A status_message is
 * repeated as the error only when the row has failed.
 */
export function convertDbSessionToSession(row: DbSession): Session {
  return withoutAbsent({
    id: row.id,
    name: row.name,
    projectId: row.project_id,
    worktreePath: row.worktree_path,
    worktreeName: row.worktree_name,
    prompt: row.initial_prompt ?? '',
    status: mapDbStatusToSessionStatus(row.status, row.last_viewed_at, row.updated_at),
    statusMessage: row.status_message,
    error: (row.status === 'failed' && row.status_message) || undefined, // the reason outlives the window
    isMainRepo: Boolean(row.is_main_repo),
    inPlace: Boolean(row.in_place),
    isQuick: Boolean(row.is_quick),
    archived: Boolean(row.archived),
    isFavorite: Boolean(row.is_favorite),
    skipContinueNext: Boolean(row.skip_continue_next),
    displayOrder: row.display_order,
    toolType: row.tool_type || 'claude',
    baseCommit: row.base_commit,
    baseBranch: row.base_branch,
    runId: row.run_id ?? null,
    chatRunId: row.chat_run_id ?? null,
    permissionMode: row.permission_mode,
    agentPermissionMode: row.agent_permission_mode,
    agentProvider: row.agent_provider,
    agentRuntime: row.agent_runtime,
    agentModel: row.agent_model,
    substrate: row.substrate,
    effort: row.effort,
    disabledMcpServers: parseStringArrayColumn(row.disabled_mcp_servers_json),
    enabledPlugins: parseStringArrayColumn(row.enabled_plugins_json),
    homeIdeaId: row.home_idea_id,
    originIdeaId: row.origin_idea_id,
    designIdeaId: row.design_idea_id,
    hostId: row.host_id,
    exitCode: row.exit_code,
    createdAt: toIso(row.created_at),
    lastViewedAt: row.last_viewed_at && toIso(row.last_viewed_at),
    lastActivity: toIso(row.idle_since ?? row.updated_at),
  });
}

/**
 * A rested session that has not been looked at since is unread. One that was stopped and never looked at is not:
 * whoever stopped it knows.
 */
export function mapDbStatusToSessionStatus(
  status: string,
  lastViewedAt: string | null | undefined,
  updatedAt: string | null | undefined,
): ShownSessionStatus {
  // Strictly earlier, so a look in the same second as the last change counts as seen. With either
  // time missing, or one that cannot be parsed, this is false, and the cases below must deal with
  // a session never viewed themselves.
  const isSeenTooEarly =
    Boolean(lastViewedAt && updatedAt) && parseTimestamp(lastViewedAt!) < parseTimestamp(updatedAt!);
  switch (status) {
    case 'pending':
      return 'initializing';
    case 'running':
      return 'running';
    case 'completed':
      // Changed at 10:00:00, a completed session is unread if it was never viewed or last viewed
      // at 09:59:59, and stopped if viewed at 10:00:00.
      return !lastViewedAt || isSeenTooEarly ? 'completed_unviewed' : 'stopped';
    case 'failed':
      return 'error';
    default:
      // Without a view a stopped session stays "stopped", unlike a completed one. Any status not
      // named above, such as "archived", ends here too.
      return status === 'stopped' && isSeenTooEarly ? 'completed_unviewed' : 'stopped';
  }
}

/**
 * The way back is not exact: "waiting" is stored as "running" and is then read as "running".
 * "completed_unviewed" becomes "stopped", and the view time decides what is shown next. The Record
 * type demands an entry for each new shown status.
 */
const STORED_STATUS: Record<ShownSessionStatus, SessionStatus> = {
  initializing: 'pending',
  ready: 'running',
  running: 'running',
  waiting: 'running',
  stopped: 'stopped',
  completed_unviewed: 'stopped',
  error: 'failed',
};

/** None of them is stored as "completed": whoever rests a session that way writes the row itself. */
export function mapSessionStatusToDbStatus(status: string): SessionStatus {
  // The argument may be any string, so only the table's own keys count, and the rest is stored as
  // "stopped".
  return Object.hasOwn(STORED_STATUS, status) ? STORED_STATUS[status as ShownSessionStatus] : 'stopped';
}

/**
 * Turns "2026-03-01 10:00:00" into "2026-03-01T10:00:00.000Z". toISOString throws on an invalid
 * date, so a text that cannot be parsed is handed on unchanged and does not cost the whole row.
 */
function toIso(stored: string): string {
  const moment = parseTimestamp(stored);
  return Number.isNaN(moment.getTime()) ? stored : moment.toISOString();
}
