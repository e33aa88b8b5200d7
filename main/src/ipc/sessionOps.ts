/*
 * Answers the page's questions about sessions and stores what the user sets on them. Operations
 * hand their work to answering or answeringWithReason together with a failure message, and report
 * a missing session through refuse. Names, favourites and the MCP and plugin lists pass through
 * store, which writes the row first and then has the session manager reload it, since the reload
 * reads the database. Statistics come from git where possible and otherwise from the recorded
 * turns, with the tokens of chats and workflow runs added up. No state is kept here between calls.
 */
import { setImmediate } from 'node:timers/promises';
import type { ChatMention } from '../../../shared/types/conversation';
import { isPermissionMode } from '../../../shared/types/permissionMode';
import type { RequestEnvelope } from '../../../shared/types/requestEnvelope';
import type { LoggerLike } from '../../../shared/types/seams';
import type { Session } from '../../../shared/types/session';
import type { SessionStatistics, SessionTokens } from '../../../shared/types/sessionStatistics';
import { parseTimestamp } from '../../../shared/utils/timestamps';
import type { DatabaseService } from '../database';
import { waitsForApproval } from '../orchestrator/inbox/approvalTable';
import { waitsForAnswer } from '../orchestrator/inbox/questionTable';
import type { SessionOps } from '../orchestrator/rpc/contracts/sessionOps';
import type { SessionSummaryScheduler } from '../orchestrator/sessionSummary';
import { listQuickSessions } from '../orchestrator/sessions/quickSessionBoard';
import { updateSessionAgentPermissionMode } from '../orchestrator/sessions/sessionPermissionMode';
import type { ArchiveProgressManager } from '../services/archiveProgressManager';
import { findInTranscript, findLatestMention, readTranscript } from '../services/chats/transcript';
import type { ConfigManager } from '../services/configManager';
import type { GitDiffManager } from '../services/gitDiffManager';
import type { SessionManager } from '../services/sessionManager';
import type { SubstrateDispatchFacade } from '../services/substrateDispatchFacade';
import type { WorktreeManager } from '../services/worktreeManager';
import {
  createValidationError,
  logValidationFailure,
  type SessionValidator,
} from '../utils/sessionValidation';
import { aggregateExecutionDiffTotals } from './executionDiffAggregation';
import { answering, answeringWithReason, refuse } from './requests';
import { computeSessionFileStats } from './sessionFileStats';
import { findComparisonBranch } from './sessionGit/comparisonBranch';

/**
 * What the operations need from the rest of the program. Several services are narrowed to the one
 * method used, so a plain object can take their place. Without the optional scheduler no summary
 * is started, and without getRunTokens the chats alone are counted.
 */
export interface SessionOpsDeps {
  databaseService: DatabaseService;
  sessionManager: SessionManager;
  sessionValidator: SessionValidator;
  configManager: Pick<ConfigManager, 'isSessionSummaryEnabled'>;
  worktreeManager: WorktreeManager;
  gitDiffManager: GitDiffManager;
  archiveProgressManager: Pick<ArchiveProgressManager, 'getActiveTasks'>;
  dispatchFacade: Pick<SubstrateDispatchFacade, 'listBackgroundCommands'>;
  sessionSummaryScheduler?: Pick<SessionSummaryScheduler, 'maybeSummarizeNow'>;
  /** The runs whose agents wait for the user. */
  getBlockedRunIds: () => Set<string>;
  /** What the workflow runs in a session have used. Its chats count for themselves. */
  getRunTokens?: (sessionId: string) => SessionTokens;
  logger: LoggerLike;
}

/** Lists sessions, and changes what the user sets on them. */
export function createSessionOps(deps: SessionOpsDeps): SessionOps {
  const { databaseService, sessionManager, sessionValidator, logger } = deps;

  /** Stores a change and tells the page, which knows nothing of archived sessions any more. */
  const store = (sessionId: string, changes: Parameters<DatabaseService['updateSession']>[1]) => {
    // A missing row is passed on as a falsy result, which callers turn into a refusal. For an
    // archived session the change is stored and returned, but no reload follows.
    const row = databaseService.updateSession(sessionId, changes);
    if (row && !row.archived) sessionManager.refreshSessionFromDatabase(sessionId);
    return row;
  };

  // Saves a list of names as JSON text in one of two columns; the union type keeps other column
  // names out of the computed key. Callers check the names first, because nothing is validated
  // here.
  const storeList = (
    failure: string,
    sessionId: string,
    column: 'disabled_mcp_servers_json' | 'enabled_plugins_json',
    names: string[],
  ): Promise<RequestEnvelope> =>
    answeringWithReason(logger, failure, () =>
      store(sessionId, { [column]: JSON.stringify(names) }) ? { success: true } : refuse('Session not found'),
    );

  /** An answer for a session that is missing or put away. */
  const objectionTo = (sessionId: string, context: string) => {
    // Gives undefined when the session may be used and a finished failure envelope otherwise, so
    // callers return the result as it is. The context tells the log which request was turned down.
    const validation = sessionValidator.validateSessionExists(sessionId);
    if (validation.valid) return undefined;
    logValidationFailure(context, validation);
    return createValidationError(validation);
  };

  return {
    getAll: () =>
      answering(logger, 'Failed to get sessions', async () => ({
        success: true,
        data: await sessionManager.getAllSessions(),
      })),

    get: ({ sessionId }) =>
      answering(logger, 'Failed to get session', () => {
        const session = sessionManager.getSession(sessionId);
        return session ? { success: true, data: session } : refuse('Session not found');
      }),

    // Leaving out catchUp counts as true; a caller that wants to read without starting a summary
    // must pass false.
    getSummary: ({ sessionId, catchUp = true }) =>
      answering(logger, 'Failed to get session summary', () => {
        const objection = objectionTo(sessionId, 'sessions:get-summary');
        if (objection) return objection;
        const enabled = deps.configManager.isSessionSummaryEnabled();
        // Summary and entries are read before the scheduler is called, so this answer carries the
        // text as it was. What a new run writes is seen by a later read.
        const summary = databaseService.getSessionSummary(sessionId);
        const entries = databaseService.listSessionSummaryEntries(sessionId);
        // A function, so that the messages are not queried when summaries are off or catchUp is
        // false. If the last summary reached message 12, a message 13 is news; without a summary
        // the search starts after 0.
        const hasNews = () =>
          databaseService.getSession(sessionId)?.substrate === 'interactive' || // the scheduler reads it first
          databaseService.getConversationMessagesAfter(sessionId, summary?.last_turn_id ?? 0).length > 0;
        if (enabled && catchUp && hasNews()) {
          // Not awaited: the reader gets the present text at once instead of waiting for a new
          // one.
          deps.sessionSummaryScheduler?.maybeSummarizeNow(sessionId, 'lazy-catchup');
        }
        return {
          success: true,
          data: {
            enabled,
            summary: summary?.summary ?? null,
            updatedAt: summary?.updated_at ?? null,
            entries: entries.map(({ id, entry, created_at }) => ({ id, entry, createdAt: created_at })),
          },
        };
      }),

    listQuick: ({ projectId }) =>
      answering(logger, 'Failed to list quick sessions', () => ({
        success: true,
        data: listQuickSessions(databaseService.getDb(), deps.getBlockedRunIds(), projectId),
      })),

    getStatistics: ({ sessionId }) =>
      answering(logger, 'Failed to get session statistics', async () => {
        logger.debug(`[IPC] sessions:get-statistics called for sessionId: ${sessionId}`);
        const session = sessionManager.getSession(sessionId);
        return session
          ? { success: true, data: await readStatistics(deps, session) }
          : refuse('Session not found');
      }),

    getTokens: ({ sessionId }) =>
      answering(logger, 'Failed to get the tokens of a session', () => ({
        success: true,
        data: readTokens(deps, sessionId),
      })),

    getTranscript: ({ panelId, before }) =>
      answering(logger, 'Failed to read the chat', () => ({
        success: true,
        data: readTranscript(databaseService.getDb(), panelId, before),
      })),

    findInTranscript: ({ panelId, words }) =>
      answering(logger, 'Failed to search the chat', () => ({
        success: true,
        data: findInTranscript(databaseService.getDb(), panelId, words),
      })),

    findMentions: ({ words }) =>
      answering(logger, 'Failed to search the chats', async () => ({
        success: true,
        data: await findMentions(databaseService, words),
      })),

    getWaits: ({ sessionId }) =>
      answering(logger, 'Failed to read when the agents waited', () => {
        // A session that is unknown or has no chat run gets an empty list, not a refusal.
        const runId = databaseService.getSession(sessionId)?.chat_run_id;
        const db = databaseService.getDb();
        // Approvals come first and questions after them. The two lists are joined without sorting,
        // so the result need not be in order of time.
        const waits = runId ? [...waitsForApproval(db, runId), ...waitsForAnswer(db, runId)] : [];
        // Stored timestamps are text; the page receives milliseconds since the epoch.
        const timeOf = (stored: string) => parseTimestamp(stored).getTime();
        return {
          success: true,
          data: waits.map(({ since, until }) => ({ since: timeOf(since), until: timeOf(until) })),
        };
      }),

    getBackgroundCommands: ({ sessionId }) =>
      answering(logger, 'Failed to list background commands', () => ({
        success: true,
        data: deps.dispatchFacade.listBackgroundCommands(sessionId),
      })),

    getArchiveProgress: () =>
      answering(logger, 'Failed to get archive progress', () => {
        const tasks = deps.archiveProgressManager.getActiveTasks();
        // The task list can hold clean-ups that have completed or failed. With one of each and one
        // running, activeCount is 1 and totalCount 3.
        const activeCount = tasks.filter(({ status }) => status === 'running').length;
        return { success: true, data: { tasks, activeCount, totalCount: tasks.length } };
      }),

    markViewed: ({ sessionId }) =>
      answering(logger, 'Failed to mark session as viewed', async () => {
        await sessionManager.markSessionAsViewed(sessionId);
        return { success: true };
      }),

    dismissAsk: ({ sessionId }) =>
      answering(logger, 'Failed to dismiss session ask', () => {
        // Turns away missing and archived sessions before anything is written.
        const objection = objectionTo(sessionId, 'sessions:dismiss-ask');
        if (objection) return objection;
        if (!databaseService.dismissSessionAsk(sessionId)) return refuse('Session not found');
        // Has to follow the write, because the session manager takes the new state from the
        // database.
        sessionManager.refreshSessionFromDatabase(sessionId);
        return { success: true };
      }),

    rename: ({ sessionId, newName }) =>
      answering(logger, 'Failed to rename session', () => {
        const row = store(sessionId, { name: newName });
        return row ? { success: true, data: row } : refuse('Session not found');
      }),

    toggleFavorite: ({ sessionId }) =>
      answering(logger, 'Failed to toggle favorite status', () => {
        // Reading and writing happen without an await between them, so two quick clicks cannot
        // both start from the same value within this process: one sets the flag, the next clears
        // it.
        const session = databaseService.getSession(sessionId);
        if (!session) return refuse('Session not found');
        const isFavorite = !session.is_favorite;
        if (!store(sessionId, { is_favorite: isFavorite })) return refuse('Failed to update session');
        return { success: true, data: { isFavorite } };
      }),

    updateAgentPermissionMode: ({ sessionId, mode }) =>
      answeringWithReason(logger, 'Failed to update agent permission mode', () => {
        // The mode arrives as request data, so its declared type proves nothing at run time. The
        // check must come before the update, and String makes even a non-string value printable in
        // the message.
        if (!isPermissionMode(mode)) return refuse(`Invalid agent permission mode: ${String(mode)}`);
        const change = updateSessionAgentPermissionMode(deps, sessionId, mode);
        return change.ok ? { success: true } : refuse('Session not found');
      }),

    // Being async wraps the direct refusal in a promise, matching what storeList returns. The
    // check comes first so that a malformed list never replaces the stored one.
    updateSessionMcps: async ({ sessionId, disabledMcpServers: names }) =>
      areNames(names)
        ? storeList('Failed to update session MCPs', sessionId, 'disabled_mcp_servers_json', names)
        : refuse('Invalid MCP selection'),

    updateSessionPlugins: async ({ sessionId, enabledPlugins: names }) =>
      areNames(names)
        ? storeList('Failed to update session plugins', sessionId, 'enabled_plugins_json', names)
        : refuse('Invalid plugin selection'),

    reorder: ({ sessionOrders }) =>
      answering(logger, 'Failed to reorder sessions', () => {
        databaseService.reorderSessions(sessionOrders);
        return { success: true };
      }),
  };
}

/**
 * Accepts an empty array, since every holds for no elements. A single entry that is not a string
 * rejects the whole list.
 */
function areNames(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((name) => typeof name === 'string');
}

/** The card asks every few seconds, so nothing here builds a diff or reads one. */
async function readStatistics(deps: SessionOpsDeps, session: Session): Promise<SessionStatistics> {
  const { databaseService, sessionManager, worktreeManager, gitDiffManager } = deps;
  const { id, worktreePath, baseCommit } = session;
  const turns = databaseService.getExecutionDiffStats(id);
  // The comparison branch is passed as a callback, so looking it up costs nothing unless the file
  // count asks for it. It gives null when the session has no project.
  const fromGit = await computeSessionFileStats(gitDiffManager, worktreePath, baseCommit, async () => {
    const project = sessionManager.getProjectForSession(id);
    return project ? findComparisonBranch(worktreeManager, session, project) : null;
  });
  // Totals from the recorded turns, worked out only when git gave no result. The file names are
  // spread into a plain array for the answer.
  const fromTurns = () => {
    const { filesModified, ...totals } = aggregateExecutionDiffTotals(turns);
    return { ...totals, filesModified: [...filesModified] };
  };

  // The counts come wholly from git or wholly from the turns, never from a mixture. Because of ??,
  // a git result with zero changes stands and does not trigger the fallback. executionCount is the
  // number of turns in both cases.
  return {
    session,
    files: { ...(fromGit ?? fromTurns()), executionCount: turns.length },
    tokens: readTokens(deps, id),
  };
}

function readTokens({ databaseService, getRunTokens }: SessionOpsDeps, sessionId: string): SessionTokens {
  const chats = databaseService.getSessionTokenUsage(sessionId);
  // Chats and runs are recorded apart, so both must be added: 500 input tokens from chats and 1000
  // from runs give 1500. A missing run figure counts as 0.
  const runs = getRunTokens?.(sessionId);
  return {
    input: chats.totalInputTokens + (runs?.input ?? 0),
    output: chats.totalOutputTokens + (runs?.output ?? 0),
    cacheRead: chats.totalCacheReadTokens + (runs?.cacheRead ?? 0),
    cacheCreation: chats.totalCacheCreationTokens + (runs?.cacheCreation ?? 0),
  };
}

/**
 * Bounds the work of a search: matches in sessions beyond the forty most recently updated are not
 * found.
 */
const SEARCHED_SESSIONS = 40;
/**
 * A point at which to stop, not a strict limit, as it is tested after a whole session. With 4
 * mentions found and 3 matching chats in the next session, 7 are returned.
 */
const MENTIONS_AT_MOST = 5;

async function findMentions(db: DatabaseService, words: string): Promise<ChatMention[]> {
  // Compares the timestamps as text, which gives the order of time as long as they are all written
  // in the same format.
  const latestFirst = db
    .getAllSessions()
    .sort((first, second) => second.updated_at.localeCompare(first.updated_at));
  const mentions: ChatMention[] = [];
  for (const { id: sessionId } of latestFirst.slice(0, SEARCHED_SESSIONS)) {
    for (const { id: panelId } of db.getPanelsForSession(sessionId).filter(({ type }) => type === 'claude')) {
      // Contributes at most one excerpt per chat, so a chat that repeats the words does not crowd
      // out others.
      const excerpt = findLatestMention(db.getDb(), panelId, words);
      if (excerpt) mentions.push({ sessionId, panelId, excerpt });
    }
    if (mentions.length >= MENTIONS_AT_MOST) break;
    // This is the promise version from node:timers/promises; the global function wants a callback
    // and cannot be awaited this way. The database reads above are synchronous, so without this
    // pause they would hold up the process for the whole search.
    await setImmediate(); // agents and the page want something as well
  }
  return mentions;
}
