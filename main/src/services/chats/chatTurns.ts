import { setTimeout as wait } from 'node:timers/promises';
import { isAgentThreadSpawnId } from '../../../../shared/types/agentThread';
import type { LoggerLike } from '../../../../shared/types/seams';
import type { SessionOutputRecord } from '../../../../shared/types/session';
import { isHalvoranRunId } from '../../../../shared/utils/runId';
import { inBackground } from '../../utils/background';
import { logValidationFailure, type SessionValidator } from '../../utils/sessionValidation';
import type { ExecutionTracker } from '../executionTracker';
import type { GitStatusManager } from '../gitStatusManager';
import type { PanelManager } from '../panelManager';
import type { AbstractCliManager, CliManagerEvents, CliPanelEvent } from '../panels/cli/AbstractCliManager';
import type { SessionManager } from '../sessionManager';
import type { SubstrateDispatchFacade } from '../substrateDispatchFacade';
import { describeContextUsage } from './contextUsage';
import { isJSONMessage } from './sessionOutput';

export interface ChatTurnsDeps {
  sessionManager: SessionManager;
  panelManager: PanelManager;
  sessionValidator: SessionValidator;
  executionTracker: ExecutionTracker;
  gitStatusManager: Pick<GitStatusManager, 'refreshSessionGitStatus'>;
  /** Knows the agents of every chat in a session, on whatever lanes they are. */
  dispatchFacade: Pick<SubstrateDispatchFacade, 'hasTurnInFlightForSession'>;
  /** Shows the page what an agent puts out. */
  sendOutput: (output: SessionOutputRecord) => void;
  logger: LoggerLike;
}

/** What it needs of a runtime's manager. */
export type ChatManager = Pick<AbstractCliManager, 'on' | 'off'>;

type PanelStatus = 'running' | 'waiting' | 'error' | 'stopped' | 'completed_unviewed';

interface ChatTurn {
  status: PanelStatus;
  /** The agent has nothing more to say to the person, though others may still work for it. */
  isAnswered: boolean;
  isOver: boolean;
}

/** Until a session that begins with its first turn is stored whole. */
const SETTLING_MS = 100;
/** More than an agent puts out after the last word of a turn. */
const NEWEST_OUTPUTS = 200;

/**
 * What the turns of a chat do to its panel, its session and the history of changes. The turns of runs and of the
 * assistant come from the same managers and belong to others.
 */
export class ChatTurns {
  /** The latest turn of each panel. Its status is what the panel shows, however late that is written. */
  private readonly turns = new Map<string, ChatTurn>();
  /** Panels whose agents are at work by themselves. */
  private readonly workingPanels = new Set<string>();

  constructor(private readonly deps: ChatTurnsDeps) {}

  /** Answers the function that stops listening. */
  follow(manager: ChatManager): () => void {
    const stops = [
      this.listen(manager, 'spawned', (event) => this.begin(event)),
      this.listen(manager, 'output', (event) => this.readOutput(event)),
      this.listen(manager, 'error', (event) => this.fail(event)),
      this.listen(manager, 'exit', (event) => this.takeAnswer(event)),
      this.listen(manager, 'background-work', (event) => this.followWork(event)),
      this.listen(manager, 'fast-mode-state', ({ panelId, state, requestedFast }) =>
        this.deps.panelManager.emitPanelEvent(panelId, 'fast-mode:changed', { state, requestedFast }),
      ),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }

  private listen<Name extends keyof CliManagerEvents>(
    manager: ChatManager,
    name: Name,
    handle: (event: CliManagerEvents[Name][0]) => unknown,
  ): () => void {
    const listener = (event: CliManagerEvents[Name][0]) => {
      if (!this.isOfChat(name, event)) return;
      inBackground(`[ChatTurns] "${name}" of panel ${event.panelId}`, this.deps.logger, () => handle(event));
    };
    manager.on(name, listener as never); // the compiler does not follow one name to its one kind of event
    return () => manager.off(name, listener as never);
  }

  private isOfChat(name: string, event: CliPanelEvent): boolean {
    const { panelId, sessionId } = event;
    if ([panelId, sessionId].some((id) => isHalvoranRunId(id) || isAgentThreadSpawnId(id))) return false;
    const validation = this.deps.sessionValidator.validatePanelEventContext(event, panelId, sessionId);
    logValidationFailure(`claudeCodeManager ${name} event`, validation);
    return validation.valid;
  }

  /** `isAnswered` when nobody has said anything, and the agent works by itself. */
  private async begin({ panelId, sessionId }: CliPanelEvent, isAnswered = false): Promise<void> {
    const { sessionManager, executionTracker } = this.deps;
    const earlier = this.turns.get(panelId);
    const turn: ChatTurn = { status: 'running', isAnswered, isOver: false };
    this.turns.set(panelId, turn);
    await this.showStatus(panelId);
    if (earlier?.isAnswered && !earlier.isOver) await this.storeChanges(sessionId, earlier);
    await wait(SETTLING_MS);
    if (turn.isOver) return;
    sessionManager.updateSession(sessionId, { status: 'running', run_started_at: 'CURRENT_TIMESTAMP' });

    const session = sessionManager.getSession(sessionId);
    if (!session?.worktreePath) return;
    const prompt = this.latestPrompt(sessionId) ?? session.prompt;
    await executionTracker.startExecution(sessionId, session.worktreePath, undefined, prompt);
    if (turn.isOver) await this.storeChanges(sessionId, turn); // it ended before it could be followed
  }

  private readOutput(output: CliManagerEvents['output'][0]): void {
    const { panelId, sessionId, type, data } = output;
    if (type === 'json' && isJSONMessage(data, 'prompt')) {
      this.deps.logger.info(`[Main] Claude is waiting for user input in session ${sessionId}`);
      this.setStatus(panelId, 'waiting');
      this.deps.sessionManager.updateSession(sessionId, { status: 'waiting' });
    }
    this.deps.sendOutput(output);
  }

  private fail({ panelId, sessionId, error }: CliManagerEvents['error'][0]): void {
    const { sessionManager, logger } = this.deps;
    logger.error(`Panel ${panelId} (session ${sessionId}) encountered an error: ${error}`);
    this.setStatus(panelId, 'error', true);
    sessionManager.updateSession(sessionId, { status: 'error', error });
  }

  /** Comes once for each turn, after its error if it had one. The chat is at work until its agents are done as well. */
  private async takeAnswer(event: CliManagerEvents['exit'][0]): Promise<void> {
    const { panelId, sessionId, exitCode } = event;
    const turn = this.turns.get(panelId);
    if (turn) turn.isAnswered = true;
    if (!this.workingPanels.has(panelId)) return this.end(event, exitCode);
    const { sessionManager, gitStatusManager } = this.deps;
    void gitStatusManager.refreshSessionGitStatus(sessionId);
    await Promise.all([sessionManager.setSessionExitCode(sessionId, exitCode), this.showStatus(panelId)]);
  }

  private async followWork(event: CliManagerEvents['background-work'][0]): Promise<void> {
    const { panelId, isAtWork } = event;
    if (isAtWork) this.workingPanels.add(panelId);
    else this.workingPanels.delete(panelId);
    const { isAnswered, isOver } = this.turns.get(panelId) ?? { isAnswered: true, isOver: true };
    if (!isAnswered) return;
    if (isAtWork && isOver) await this.begin(event, true);
    if (!isAtWork && !isOver) await this.end(event);
  }

  private async end({ panelId, sessionId }: CliPanelEvent, exitCode?: number | null): Promise<void> {
    const { sessionManager, panelManager, gitStatusManager, dispatchFacade, logger } = this.deps;
    const isSeen = panelManager.getPanel(panelId)?.state.isActive === true;
    const hasFailed = this.turns.get(panelId)?.status === 'error';
    const rested = isSeen ? 'stopped' : 'completed_unviewed';
    const turn = this.setStatus(panelId, hasFailed ? 'error' : rested, true);
    // Another panel of the session may be at work, and a person may have stopped this one.
    const isResting = !['pending', 'running'].includes(sessionManager.getDbSession(sessionId)?.status ?? '');
    if (!isResting && !dispatchFacade.hasTurnInFlightForSession(sessionId))
      sessionManager.restSession(sessionId, exitCode);
    else if (exitCode !== undefined) await sessionManager.setSessionExitCode(sessionId, exitCode);

    inBackground(`[ChatTurns] changes of session ${sessionId}`, logger, () =>
      this.storeChanges(sessionId, turn),
    );
    void gitStatusManager.refreshSessionGitStatus(sessionId);
  }

  private async storeChanges(sessionId: string, turn: ChatTurn): Promise<void> {
    const { executionTracker } = this.deps;
    if (turn.status === 'error') executionTracker.cancelExecution(sessionId);
    else await executionTracker.endExecution(sessionId);
  }

  private latestPrompt(sessionId: string): string | undefined {
    const { sessionManager, panelManager } = this.deps;
    const chat = panelManager.getPanelsForSession(sessionId).find(({ type }) => type === 'claude');
    const prompts = chat
      ? sessionManager.getPanelPromptMarkers(chat.id)
      : sessionManager.getPromptMarkers(sessionId);
    return prompts.at(-1)?.prompt_text;
  }

  private setStatus(panelId: string, status: PanelStatus, isOver = false): ChatTurn {
    const turn = Object.assign(this.turns.get(panelId) ?? { isAnswered: isOver }, { status, isOver });
    this.turns.set(panelId, turn);
    inBackground(`[ChatTurns] status of panel ${panelId}`, this.deps.logger, () => this.showStatus(panelId));
    return turn;
  }

  private async showStatus(panelId: string): Promise<void> {
    const { sessionManager, panelManager } = this.deps;
    const contextUsage =
      this.turns.get(panelId)?.isAnswered &&
      describeContextUsage(sessionManager.getPanelOutputs(panelId, NEWEST_OUTPUTS));
    await panelManager.updateCustomState(panelId, (state) => {
      const status = this.turns.get(panelId)?.status;
      return {
        contextUsage: null,
        ...state,
        ...(contextUsage && { contextUsage }),
        panelStatus: status,
        lastActivityTime: new Date().toISOString(),
        ...(status === 'completed_unviewed' && { hasUnviewedContent: true }),
      };
    });
  }
}
