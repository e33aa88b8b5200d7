import { TypedEventNarrowing } from '../../../../../../shared/streamParser';
import type { DatabaseLike, LoggerLike } from '../../../../../../shared/types/seams';
import { getPanelsForSession } from '../../../../database/repositories/panels';
import { updateSession } from '../../../../database/repositories/sessions';
import { emitSeamError } from '../../../../orchestrator/telemetrySink';
import { errorMessage } from '../../../../utils/errorMessage';
import type { RunResources } from '../runResources';
import { captureConversation } from '../sessionPermissions';
import type { TranscriptEvent } from '../transcript/normalizeTranscriptLine';
import type { TranscriptSource } from '../transcript/transcriptSource';
import type { TranscriptTailOptions } from '../transcript/transcriptTailSource';
import type { InteractiveRun } from './interactiveRun';

/** How long a turn may last until its conversation is found. */
export const DISCOVERY_TIMEOUT_MS = 15_000;

const LABEL = '[InteractiveClaudeManager]';

export type TranscriptCallbacks = Pick<
  TranscriptTailOptions,
  'deferDeadlineUntilArmed' | 'expectedSessionUuid' | 'onLateBind' | 'onGiveUp'
>;

export interface TerminalConversationsDeps {
  db: DatabaseLike;
  logger: LoggerLike;
  resources: Pick<RunResources, 'pipelines'>;
  createSource: (worktreePath: string, callbacks: TranscriptCallbacks) => TranscriptSource;
  onEvent: (run: InteractiveRun, event: TranscriptEvent) => void;
  /** The agent has written down that its turn is over. */
  onTurnEnd: (run: InteractiveRun) => void;
}

/** What agents say in their terminals: found, stored like that of any other agent, and remembered by the session. */
export class TerminalConversations {
  readonly tailSources = new Map<string, TranscriptSource>();
  private readonly narrowing: TypedEventNarrowing;

  constructor(private readonly deps: TerminalConversationsDeps) {
    this.narrowing = new TypedEventNarrowing({ verbose: (message) => deps.logger.debug(message) });
  }

  /** Takes the place of the conversation that the terminal has shown before. */
  async follow(run: InteractiveRun, hasTurn: boolean): Promise<void> {
    const { id, isResumed } = run.conversation;
    this.stop(run.panelId);
    const source = this.deps.createSource(run.worktreePath, {
      deferDeadlineUntilArmed: !hasTurn,
      ...(!isResumed && { expectedSessionUuid: id }),
      onLateBind: (sessionUuid) => this.persistLateBoundSessionId(run, sessionUuid),
      onGiveUp: () => emitSeamError('terminal-transcript', new Error('No conversation was found')),
    });
    this.tailSources.set(run.panelId, source);
    await source.start(
      (event) => {
        this.publish(run, event);
        this.deps.onEvent(run, event);
      },
      () => this.deps.onTurnEnd(run),
    );
    if (isResumed && source.bindKnownFileFromEnd?.(id)) this.remember(run, id);
    else if (hasTurn) void this.persistDiscoveredSessionId(run, source);
  }

  /** A turn has begun, so there has to be a conversation. */
  expect(panelId: string): void {
    this.tailSources.get(panelId)?.armDiscoveryDeadline?.();
  }

  stop(panelId: string): void {
    this.tailSources.get(panelId)?.stop();
    this.tailSources.delete(panelId);
  }

  private publish({ runId, panelId }: InteractiveRun, event: TranscriptEvent): void {
    try {
      this.deps.resources.pipelines.get(panelId)?.router.emitForRun(runId, this.narrowing.narrow(event));
    } catch (error) {
      this.deps.logger.warn(`${LABEL} EventRouter emit error: ${errorMessage(error)}`);
    }
  }

  private async persistDiscoveredSessionId(run: InteractiveRun, source: TranscriptSource): Promise<void> {
    try {
      await source.waitForFirstLine(DISCOVERY_TIMEOUT_MS);
    } catch {
      return; // the source tells when it finds the conversation after all
    }
    const sessionUuid = source.getSessionUuid();
    if (sessionUuid) this.remember(run, sessionUuid);
  }

  private persistLateBoundSessionId(run: InteractiveRun, sessionUuid: string): void {
    this.deps.logger.warn(
      `${LABEL} recovered structured pipeline via late transcript bind for session ${run.sessionId}`,
    );
    this.remember(run, sessionUuid);
  }

  /** So that the conversation can be taken up again after the agent has left. */
  private remember({ sessionId, panelId, runId }: InteractiveRun, sessionUuid: string): void {
    const { db, logger } = this.deps;
    try {
      captureConversation(db, runId, sessionUuid);
      // The session has room for one, that of its first chat. A workflow run has no session at all.
      const firstChat = getPanelsForSession(db, sessionId).find(({ type }) => type === 'claude');
      if (firstChat && firstChat.id !== panelId) return;
      updateSession(db, sessionId, { claude_session_id: sessionUuid });
      logger.debug(`${LABEL} persisted claude_session_id=${sessionUuid} for session ${sessionId}`);
    } catch (error) {
      const reason = errorMessage(error);
      logger.warn(`${LABEL} failed to persist claude_session_id for session ${sessionId}: ${reason}`);
    }
  }
}
