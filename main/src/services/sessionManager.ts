import { type ExecOptions, exec } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { promisify } from 'node:util';
import type { AgentProvider } from '../../../shared/agents/providers';
import type { AgentRuntime } from '../../../shared/agents/runtimes';
import type { ToolPanelType } from '../../../shared/types/panels';
import type { LoggerLike } from '../../../shared/types/seams';
import {
  CUT_OFF,
  type Session,
  type SessionOutputRecord,
  type SessionOutputType,
} from '../../../shared/types/session';
import type { ConversationMessage, DatabaseService, DbSession, Project, PromptMarker } from '../database';
import { forgetSaidMessages } from '../database/repositories/waitingMessages';
import { emitGuarded } from '../orchestrator/rpc/events';
import { inBackground } from '../utils/background';
import { withLock } from '../utils/mutex';
import { getShellPath, shellPathKnown } from '../utils/shellPath';
import { stampSpawnMarker } from '../utils/spawnMarker';
import { endStrays } from '../utils/strayProcesses';
import {
  isJSONMessage,
  type SpokenText,
  spokenText,
  toOutputRecord,
  toStoredData,
} from './chats/sessionOutput';
import { isPtyLane, resolvePanelLane } from './panelLanes';
import { panelManager as livePanelManager, type PanelManager } from './panelManager';
import { addSessionLog } from './sessionLogs';
import { convertDbSessionToSession, mapSessionStatusToDbStatus } from './sessions/sessionRecord';

export type SessionEvents = {
  'sessions-loaded': [sessions: Session[]];
  'session-created': [session: Session];
  'session-updated': [session: Session];
  /** Archived, that is: the row stays. */
  'session-deleted': [session: { id: string }];
  'session-output': [output: SessionOutputRecord];
  /** Stored output that the page has to read again, since nobody sends it. */
  'session-output-available': [source: { sessionId: string; panelId: string }];
  'panel-prompt-added': [message: { panelId: string; content: string }];
  'panel-response-added': [message: { panelId: string; content: string }];
  'project:updated': [project: Project];
};

/** Ends what runs behind a tab, by the tab's type. Whoever runs something there adds itself. */
export type PanelStoppers = Partial<Record<ToolPanelType, (panelId: string) => unknown>>;

export interface SessionManagerDeps {
  panelManager?: PanelManager;
  panelStoppers?: PanelStoppers;
  logger?: LoggerLike;
}

export interface CreateSessionRequest {
  name: string;
  worktreePath: string;
  worktreeName: string;
  projectId: number;
  prompt?: string;
  permissionMode?: string | null;
  isMainRepo?: boolean;
  inPlace?: boolean;
  toolType?: string;
  baseCommit?: string;
  baseBranch?: string;
  agentProvider?: AgentProvider;
  agentRuntime?: AgentRuntime;
  agentModel?: string;
}

/** Of these, `status`, `statusMessage` and `skip_continue_next` are stored. The rest travels in the event only. */
export type SessionChanges = Partial<Session> & {
  skip_continue_next?: boolean;
  /** "CURRENT_TIMESTAMP" stands for now. */
  run_started_at?: string;
};

export interface NewOutput {
  type: SessionOutputType;
  data: unknown;
  timestamp: Date | string;
}

const runShellLine = promisify(exec);

/**
 * Every session, read and written in the words of the page. Workflow runs and the assistant have ids of their own
 * and no session: for them the reads answer nothing.
 */
export class SessionManager extends EventEmitter<SessionEvents> {
  /** What was last told of each session. Reads go to the database. */
  private readonly activeSessions = new Map<string, Session>();
  private readonly panelManager: PanelManager;
  private readonly logger: LoggerLike;

  constructor(
    readonly db: DatabaseService,
    private readonly deps: SessionManagerDeps = {},
  ) {
    super();
    this.setMaxListeners(0);
    this.panelManager = deps.panelManager ?? livePanelManager;
    this.logger = deps.logger ?? console;
  }

  /** Runs once, before anything can start a turn: whatever reads "running" now was cut off. */
  initializeFromDatabase(): void {
    this.explainCutOff();
    const cutOff = this.db.getActiveSessions().map(({ id }) => id);
    if (cutOff.length > 0) this.db.markSessionsAsStopped(cutOff);
    this.db.markChatsAsStopped();
    this.tell('sessions-loaded', this.db.getAllSessions().map(convertDbSessionToSession));
  }

  /** Before the program ends the agents, so that nobody takes their sessions for finished. */
  explainCutOff(): void {
    this.db.explainBusySessions(CUT_OFF);
  }

  /** A fresh record each time; the caller may change it and announce it. */
  getSession(id: string): Session | undefined {
    const row = this.db.getSession(id);
    return row && convertDbSessionToSession(row);
  }

  getDbSession(id: string): DbSession | undefined {
    return this.db.getSession(id);
  }

  async getAllSessions(): Promise<Session[]> {
    return this.db.getAllSessions().map(convertDbSessionToSession);
  }

  getProjectById(projectId: number): Project | undefined {
    return this.db.getProject(projectId);
  }

  getProjectForSession(sessionId: string): Project | undefined {
    const session = this.db.getSession(sessionId);
    return session && this.db.getProject(session.project_id);
  }

  getClaudeSessionId(sessionId: string): string | undefined {
    return this.db.getSession(sessionId)?.claude_session_id ?? undefined;
  }

  /** The agent's own id of the conversation in this panel, by which it can be resumed. */
  getPanelClaudeSessionId(panelId: string): string | undefined {
    try {
      const { agentSessionId, claudeSessionId } =
        this.panelManager.getPanel(panelId)?.state.customState ?? {};
      return [agentSessionId, claudeSessionId].find((id) => typeof id === 'string' && id !== '') as string;
    } catch {
      return undefined; // the next turn then begins a new conversation
    }
  }

  createSession(request: CreateSessionRequest): Promise<Session> {
    return withLock('session-creation', () => this.createSessionWithId(randomUUID(), request));
  }

  /** Tells nobody: the creator calls `emitSessionCreated` once the session can be shown. */
  createSessionWithId(id: string, request: CreateSessionRequest): Session {
    if (this.activeSessions.has(id) || this.db.getSession(id)) {
      throw new Error(`Session with ID ${id} already exists`);
    }
    addSessionLog(id, 'info', `Creating session: ${request.name}`, 'SessionManager');
    const project = this.requireProject(request.projectId);
    const row = this.db.createSession({
      id,
      name: request.name,
      initial_prompt: request.prompt ?? '',
      worktree_name: request.worktreeName,
      worktree_path: request.worktreePath,
      project_id: project.id,
      permission_mode: request.permissionMode,
      is_main_repo: request.isMainRepo,
      in_place: request.inPlace,
      agent_provider: request.agentProvider,
      agent_runtime: request.agentRuntime,
      agent_model: request.agentModel,
      base_commit: request.baseCommit,
      base_branch: request.baseBranch,
      tool_type: request.toolType,
    });
    return this.remember(convertDbSessionToSession(row));
  }

  emitSessionCreated(session: Session): void {
    this.tell('session-created', session);
  }

  /** The session that works in the project's own checkout. Made on first use, and announced by the caller. */
  getOrCreateMainRepoSession(projectId: number): Promise<Session> {
    return withLock(`main-repo-session-${projectId}`, async () => {
      const row = this.db.getMainRepoSession(projectId);
      const session = row ? convertDbSessionToSession(row) : this.createMainRepoSession(projectId);
      await this.panelManager.ensureDiffPanel(session.id);
      return session;
    });
  }

  updateSession(id: string, changes: SessionChanges): void {
    const { skip_continue_next, run_started_at, ...shown } = changes;
    const { status, statusMessage, error } = shown;
    if (status) addSessionLog(id, 'info', `Session status changed to: ${status}`, 'SessionManager');
    if (statusMessage) addSessionLog(id, 'info', `Status: ${statusMessage}`, 'SessionManager');
    if (error) addSessionLog(id, 'error', `Session error: ${error}`, 'SessionManager');

    const row = this.db.updateSession(id, {
      status: status && mapSessionStatusToDbStatus(status),
      // A new turn has nothing to do with how the last one ended.
      status_message: statusMessage ?? error ?? (status === 'running' ? null : undefined),
      skip_continue_next,
    });
    if (!row) {
      this.logger.error(`[SessionManager] Session ${id} not found in database`);
      throw new Error(`Session ${id} not found`);
    }
    const session = convertDbSessionToSession(row);
    // "waiting" is shown as asked, though stored as "running". An unread mark outranks whatever was asked for.
    if (status && session.status === 'completed_unviewed') delete shown.status;
    if (run_started_at === 'CURRENT_TIMESTAMP') shown.runStartedAt = new Date().toISOString();
    else if (run_started_at) shown.runStartedAt = run_started_at;
    this.announce(Object.assign(session, shown));
  }

  /** A finished turn leaves "completed", which `updateSession` cannot store, and which shows as unread. */
  restSession(id: string, exitCode?: number | null): void {
    this.db.updateSession(id, { status: 'completed', exit_code: exitCode });
    this.refreshSessionFromDatabase(id);
  }

  /** Tells of columns that somebody else has written. */
  refreshSessionFromDatabase(id: string): Session | undefined {
    const session = this.getSession(id);
    return session && this.announce(session);
  }

  async markSessionAsViewed(id: string): Promise<void> {
    const row = this.db.markSessionAsViewed(id);
    if (row) this.announce(convertDbSessionToSession(row));
  }

  stopSession(id: string): void {
    this.updateSession(id, { status: 'stopped' });
  }

  async setSessionExitCode(id: string, exitCode: number | null): Promise<void> {
    this.db.updateSession(id, { exit_code: exitCode });
  }

  /** Ends everything that runs in the session's tabs, so that its worktree can go. */
  async archiveSession(id: string): Promise<void> {
    const session = this.db.getSession(id);
    if (!session || !this.db.archiveSession(id)) throw new Error(`Session ${id} not found`);
    await this.stopPanels(id);
    // In the project's own checkout other sessions may be at work.
    const { is_main_repo, in_place, worktree_path: worktree } = session;
    if (!is_main_repo && !in_place) await endStrays({ worktree });
    this.activeSessions.delete(id);
    this.tell('session-deleted', { id });
  }

  addSessionOutput(id: string, output: NewOutput): void {
    this.db.addSessionOutput(id, output.type, toStoredData(output.data));
    this.tell('session-output', { sessionId: id, ...output });
  }

  addSessionError(id: string, error: string, details?: string): void {
    const timestamp = new Date();
    const data = { error, details, timestamp: timestamp.toISOString() };
    this.addSessionOutput(id, { type: 'error', data, timestamp });
    this.updateSession(id, { status: 'error', error });
  }

  /** Stores one piece of an agent's output, and what is said in it as part of the conversation. */
  addPanelOutput(panelId: string, { type, data }: NewOutput): void {
    this.db.addPanelOutput(panelId, type, toStoredData(data));
    const sessionId = this.panelManager.getPanel(panelId)?.sessionId;
    const session = sessionId && this.db.getSession(sessionId);
    if (!session) return;

    if (type === 'json') {
      if (isJSONMessage(data, 'system', 'init')) this.rememberConversation(session, panelId, data.session_id);
      const spoken = spokenText(data);
      if (spoken && !this.isEcho(panelId, spoken)) {
        this.addPanelConversationMessage(panelId, spoken.role, spoken.text);
      }
      if (isJSONMessage(data, 'result') || isJSONMessage(data, 'agent_result')) {
        this.db.updatePanelPromptMarkerCompletion(panelId);
      }
    }
    if (session.agent_runtime === 'codex-sdk') {
      this.tell('session-output-available', { sessionId: session.id, panelId });
    }
  }

  /** Oldest first; with a limit above zero only the newest ones. */
  getSessionOutputs(id: string, limit?: number | string): SessionOutputRecord[] {
    return this.db.getSessionOutputs(id, limit).map(toOutputRecord);
  }

  getPanelOutputs(panelId: string, limit?: number | string): SessionOutputRecord[] {
    return this.db.getPanelOutputs(panelId, limit).map(toOutputRecord);
  }

  getSessionOutputsForPanel(panelId: string, limit?: number | string): SessionOutputRecord[] {
    return this.getPanelOutputs(panelId, limit);
  }

  addPanelConversationMessage(
    panelId: string,
    messageType: ConversationMessage['message_type'],
    content: string,
  ): void {
    const isPrompt = messageType !== 'assistant';
    this.db.transaction(() => {
      this.db.addPanelConversationMessage(panelId, messageType, content);
      if (!isPrompt) return;
      this.db.addPanelPromptMarker(panelId, content, this.db.countPanelOutputs(panelId));
      forgetSaidMessages(this.db.getDb(), panelId, content);
    });
    this.tell(isPrompt ? 'panel-prompt-added' : 'panel-response-added', { panelId, content });
  }

  getPanelConversationMessages(panelId: string): ConversationMessage[] {
    return this.db.getPanelConversationMessages(panelId);
  }

  addInitialPromptMarker(sessionId: string, prompt: string): void {
    try {
      this.db.addPromptMarker(sessionId, prompt, 0, 0);
    } catch (error) {
      this.logger.error('[SessionManager] Failed to add initial prompt marker:', { error: String(error) });
      throw error;
    }
  }

  getPromptMarkers(sessionId: string): PromptMarker[] {
    return this.db.getPromptMarkers(sessionId);
  }

  getPanelPromptMarkers(panelId: string): PromptMarker[] {
    return this.db.getPanelPromptMarkers(panelId);
  }

  async getNextExecutionSequence(sessionId: string): Promise<number> {
    return this.db.getNextExecutionSequence(sessionId);
  }

  /** For command lines of our own, in which `escapeShellArg` has quoted every part that varies. */
  async execWithShellPath(
    command: string,
    options: ExecOptions & { cwd: string },
  ): Promise<{ stdout: string; stderr: string }> {
    await shellPathKnown();
    const env = stampSpawnMarker({ ...process.env, ...options.env, PATH: getShellPath() }, options.cwd);
    return runShellLine(command, { ...options, encoding: 'utf8', windowsHide: true, env });
  }

  private createMainRepoSession(projectId: number): Session {
    const project = this.requireProject(projectId);
    return this.createSessionWithId(randomUUID(), {
      name: `${project.name} (Main)`,
      worktreePath: project.path,
      worktreeName: 'main',
      projectId,
      permissionMode: project.default_permission_mode || 'approve',
      isMainRepo: true,
      toolType: 'claude',
    });
  }

  private requireProject(projectId: number): Project {
    const project = this.db.getProject(projectId);
    if (!project) throw new Error(`Project with ID ${projectId} not found`);
    return project;
  }

  private rememberConversation(session: DbSession, panelId: string, agentSessionId: unknown): void {
    if (typeof agentSessionId !== 'string' || agentSessionId === '') return;
    // A terminal's conversation is told by its manager. Another chat in the same session must not take its place.
    const isOfTerminal = isPtyLane(resolvePanelLane(session));
    if (!isOfTerminal && session.claude_session_id !== agentSessionId) {
      this.db.updateSession(session.id, { claude_session_id: agentSessionId });
    }
    if (this.getPanelClaudeSessionId(panelId) === agentSessionId) return;
    inBackground(`[SessionManager] Remembering the conversation of panel ${panelId}`, this.logger, () =>
      this.panelManager.updateCustomState(panelId, (state) => ({ ...state, agentSessionId })),
    );
  }

  /** The user's turn is stored when it is sent; some agents then say it again, after what they were told with it. */
  private isEcho(panelId: string, { role, text }: SpokenText): boolean {
    if (role !== 'user') return false;
    const messages = this.db.getPanelConversationMessages(panelId);
    const last = messages.findLast(({ message_type }) => message_type === 'user');
    return last !== undefined && text.endsWith(last.content);
  }

  private async stopPanels(sessionId: string): Promise<void> {
    for (const { id, type } of this.panelManager.getPanelsForSession(sessionId)) {
      try {
        await this.deps.panelStoppers?.[type]?.(id);
      } catch (error) {
        const kind = type === 'claude' ? 'Claude' : type;
        this.logger.error(`[SessionManager] Failed to stop ${kind} panels for session ${sessionId}:`, {
          error: String(error),
        });
      }
    }
  }

  private announce(session: Session): Session {
    this.tell('session-updated', this.remember(session));
    return session;
  }

  private remember(session: Session): Session {
    this.activeSessions.set(session.id, session);
    return session;
  }

  /** What is stored stays stored, whatever becomes of a listener. */
  private tell<Name extends keyof SessionEvents>(name: Name, payload: SessionEvents[Name][0]): void {
    emitGuarded(this as EventEmitter, name, payload);
  }
}
