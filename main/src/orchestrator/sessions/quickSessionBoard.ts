/*
 * Builds the list of quick sessions from one query over sessions and their summaries. The query
 * filters, sorts and works out the unread mark; each row then passes through a mapping that adds
 * the live state, which depends on the caller's set of blocked runs, and hides a question that the
 * user has dismissed. Nothing is written or kept between calls.
 */
import type { DatabaseLike } from '../../../../shared/types/seams';
import {
  parseTriageState,
  parseWaitingOn,
  type QuickSessionRow,
  type QuickSessionState,
} from '../../../../shared/types/sessionSummary';
import { hashAskText } from '../../database/askText';
import { statement } from '../../database/statement';

/**
 * A row as SQLite gives it: flags are numbers, and the summary's columns are unparsed text, or
 * null for a session that has no summary.
 */
interface BoardRow extends Omit<QuickSessionRow, 'state' | 'unviewed' | 'summaryState' | 'waitingOn'> {
  unviewed: 0 | 1;
  summaryState: string | null;
  waitingOn: string | null;
  dismissedHash: string | null;
}

// A session that was stopped and never looked at is not unread: whoever stopped it knows.
const selectBoard = statement<[{ projectId: number | null }], BoardRow>(`
  SELECT session.id, session.project_id AS projectId, session.name, session.status,
    session.chat_run_id AS chatRunId, session.exit_code AS exitCode, session.agent_provider AS agentProvider,
    session.substrate, session.worktree_name AS worktreeName,
    strftime('%Y-%m-%dT%H:%M:%SZ', COALESCE(session.idle_since, session.updated_at)) AS idleSince,
    COALESCE(datetime(session.last_viewed_at) < datetime(session.updated_at), session.status = 'completed')
      AS unviewed,
    summary.summary, summary.state AS summaryState, summary.waiting_on AS waitingOn,
    summary.ask_dismissed_hash AS dismissedHash
  FROM sessions session LEFT JOIN session_summaries summary ON summary.session_id = session.id
  WHERE session.is_quick = 1 AND COALESCE(session.archived, 0) = 0 AND COALESCE(session.is_main_repo, 0) = 0
    AND (@projectId IS NULL OR session.project_id = @projectId)
  ORDER BY datetime(session.updated_at), session.rowid`);

/**
 * Every quick session as it stands now, the one that was quiet for longest first. `blockedRunIds` are the runs in
 * which an agent waits for the user.
 */
export function listQuickSessions(
  db: DatabaseLike,
  blockedRunIds: ReadonlySet<string>,
  projectId?: number,
): QuickSessionRow[] {
  // The query takes null, not undefined, as the sign for all projects.
  const rows = selectBoard(db).all({ projectId: projectId ?? null });
  return rows.map((row) => toQuickSessionRow(row, blockedRunIds));
}

function toQuickSessionRow(row: BoardRow, blockedRunIds: ReadonlySet<string>): QuickSessionRow {
  // The hash serves only the comparison below and is kept out of the answer.
  const { dismissedHash, ...shown } = row;
  const question = parseWaitingOn(row.waitingOn);
  // A dismissal holds for the words of a question, not for the session: "Merge it now?" hashes
  // differently from a dismissed "Merge it?" and is shown. Where there is no question, nothing
  // counts as dismissed, and the summary's state stays as it is.
  const isDismissed = question !== null && hashAskText(question) === dismissedHash;
  const summaryState = parseTriageState(row.summaryState);
  return {
    ...shown,
    state: deriveQuickSessionState(row, blockedRunIds),
    unviewed: row.unviewed === 1,
    summaryState: isDismissed && summaryState === 'needs_input' ? null : summaryState,
    waitingOn: isDismissed ? null : question,
  };
}

export function deriveQuickSessionState(
  { chatRunId, status }: Pick<QuickSessionRow, 'chatRunId' | 'status'>,
  blockedRunIds: ReadonlySet<string>,
): QuickSessionState {
  // Asked before the status, since a session can be marked completed while an agent in its run
  // still waits. A null or empty run id never blocks.
  if (chatRunId && blockedRunIds.has(chatRunId)) return 'blocked';
  // Pending counts as running already; every other status, failed and stopped included, is idle.
  return status === 'running' || status === 'pending' ? 'running' : 'idle';
}
