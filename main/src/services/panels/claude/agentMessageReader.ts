import type { Options } from '@anthropic-ai/claude-agent-sdk';
import { type AgentToolName, HALVORAN_MCP_TOOL_PREFIX } from '../../../../../shared/agents/agentToolNames';
import { TypedEventNarrowing, textUnderWay } from '../../../../../shared/streamParser';
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { isRecord } from '../../../../../shared/utils/isRecord';
import { writeTogether } from '../../../database/writeTogether';
import { ReviewItemRouter } from '../../../orchestrator/reviewItemRouter';
import { selectRun } from '../../../orchestrator/workflowStore';
import { errorMessage } from '../../../utils/errorMessage';
import { speakerOf } from '../cli/turnLaneManager';
import {
  type AgentResult,
  conversationIdOf,
  isConversationGone,
  isPiece,
  isProgressNoise,
  isRetryNotice,
  readResult,
} from './agentMessages';
import { trackBackgroundTasks } from './backgroundTasks';
import { modelUnavailableFallback } from './modelFallback';
import type { SpawnPipeline } from './runResources';
import type { SdkRun } from './sdkRun';
import { captureConversation, projectOf } from './sessionPermissions';
import { judgeResult, type ResultMeaning } from './turnBoundary';

const REPORT_STEP: string = `${HALVORAN_MCP_TOOL_PREFIX}${'halvoran_report_step' satisfies AgentToolName}`;

/** What the loop has to do about a message. */
export type NextStep =
  | { kind: 'result'; meaning: ResultMeaning; result: AgentResult }
  /** The same turn once more, with these options in place of the old ones. */
  | { kind: 'retry'; options: Partial<Options>; isNewConversation: boolean };

export interface AgentMessageReaderDeps {
  db: DatabaseLike;
  logger: LoggerLike;
  pipelineOf: (spawnKey: string) => SpawnPipeline | undefined;
  emitOutput: (run: SdkRun, data: unknown) => void;
  reportFastMode: (run: SdkRun, message: unknown) => void;
  /** Leads a whole run, and cannot tell how far it is. */
  reportBlindLeader: (runId: string) => void;
}

/** Takes note of what an agent says, stores it and passes it on, and finds where a turn may end. */
export class AgentMessageReader {
  private readonly narrowing: TypedEventNarrowing;

  constructor(private readonly deps: AgentMessageReaderDeps) {
    this.narrowing = new TypedEventNarrowing({ verbose: (message) => deps.logger.debug(message) });
  }

  read(run: SdkRun, message: unknown): NextStep | null {
    // Nobody has said anything to it yet. If something is wrong, the answer to the first message says it.
    if (run.state.name === 'starting') return null;
    if (isProgressNoise(message)) {
      if (isRetryNotice(message)) this.deps.emitOutput(run, message);
      return null;
    }
    const { turn } = run;
    run.hear();
    run.unfinishedText = textUnderWay(message, run.unfinishedText);
    trackBackgroundTasks(message, run.tasks);
    if (!run.tools) this.noteTools(run, message);
    this.noteConversation(run, message);
    this.deps.reportFastMode(run, message);

    const result = readResult(message);
    const retry = result && this.judgeRetry(run, message, result);
    if (retry) return retry; // nobody needs to see an attempt that is made good
    this.publish(run, message);
    this.maybeFoldAutoDenyVisibility(run.identity.runId, message, run.toolInputs);
    if (!result || run.isEnding) return null;
    if (!turn) return { kind: 'result', meaning: 'other', result };
    const { identity, isSteered, tasks } = run;
    const { isRunTurn } = identity;
    const { messageId, isAnswered } = turn;
    const meaning = judgeResult(result, { messageId, isAnswered, isSteered, isRunTurn, tasks });
    return { kind: 'result', meaning, result };
  }

  /** Keeps the run's first conversation for good; answers the one that the message names. */
  captureRunClaudeSessionId(runId: string, message: unknown): string | null {
    const conversationId = conversationIdOf(message);
    if (!conversationId) return null;
    try {
      captureConversation(this.deps.db, runId, conversationId);
    } catch (error) {
      this.deps.logger.warn(
        `[ClaudeCodeManager] failed to capture claude_session_id for run ${runId}: ${errorMessage(error)}`,
      );
    }
    return conversationId;
  }

  /** Shows in the inbox which tool calls the agent has refused by itself. */
  maybeFoldAutoDenyVisibility(
    runId: string,
    message: unknown,
    toolInputs: ReadonlyMap<string, unknown> = new Map(),
  ): void {
    if (!isRecord(message) || message['type'] !== 'system' || message['subtype'] !== 'permission_denied')
      return;
    const { db, logger } = this.deps;
    const toolName = String(message['tool_name']);
    // The agents of today leave the input out; it stands in the call itself.
    const toolInput = message['tool_input'] ?? toolInputs.get(String(message['tool_use_id'])) ?? {};
    const reason = message['decision_reason'] ?? message['message'];
    const file = async () => {
      const projectId = projectOf(db, runId);
      if (projectId === null) return;
      await ReviewItemRouter.getInstance().applyReviewItem(projectId, {
        op: 'create',
        actor: 'orchestrator',
        runId,
        kind: 'permission',
        blocking: false,
        title: `Refused by the agent: ${toolName}`,
        body: typeof reason === 'string' ? reason : null,
        source: `auto-deny:${message['tool_use_id']}`,
        payload: {
          kind: 'permission',
          toolName,
          toolInput,
          reason,
          reasonType: message['decision_reason_type'],
        },
      });
    };
    file().catch((error) =>
      logger.warn(
        `[ClaudeCodeManager] a refused tool call of run ${runId} is not shown: ${errorMessage(error)}`,
      ),
    );
  }

  /** The agent names them when it begins. */
  private noteTools(run: SdkRun, message: unknown): void {
    if (!isRecord(message) || message['subtype'] !== 'init' || !Array.isArray(message['tools'])) return;
    run.tools = message['tools'].map(String);
    const { runId, isRunTurn } = run.identity;
    const isLeader = isRunTurn && selectRun(this.deps.db, runId)?.execution_model === 'orchestrated';
    if (isLeader && !run.tools.includes(REPORT_STEP)) this.deps.reportBlindLeader(runId);
  }

  private noteConversation(run: SdkRun, message: unknown): void {
    const conversationId = run.conversationId
      ? conversationIdOf(message) // a new one begins when the user clears the old one
      : this.captureRunClaudeSessionId(run.identity.runId, message);
    if (conversationId) run.conversationId = conversationId;
  }

  private judgeRetry(run: SdkRun, message: unknown, result: AgentResult): NextStep | null {
    const { turn, isEnding, options: current, identity } = run;
    if (!turn || isEnding) return null;
    const { logger } = this.deps;
    const fallback = modelUnavailableFallback(current.model, message, logger);
    if (fallback) {
      const { model, betas } = fallback;
      // The failed attempt has begun a conversation, which the run has already noted as its own.
      const resume = run.conversationId ?? current.resume;
      const options = { model, betas: betas.length > 0 ? betas : undefined, resume };
      return { kind: 'retry', options, isNewConversation: false };
    }
    if (identity.isRunTurn || !current.resume || !isConversationGone(result)) return null;
    logger.warn(`[ClaudeCodeManager] ${result.text}; the chat ${identity.panelId} goes on with a new one.`);
    return { kind: 'retry', options: { resume: undefined }, isNewConversation: true };
  }

  /** Stores a message and shows it. */
  publish(run: SdkRun, message: unknown): void {
    const { db, logger } = this.deps;
    if (isPiece(message)) this.tell(run, message);
    else writeTogether(db, logger, () => this.tell(run, message));
  }

  private tell(run: SdkRun, message: unknown): void {
    const { runId, spawnKey } = run.identity;
    this.noteToolInputs(run, message);
    const speaker = run.turn ? speakerOf(run.identity, run.turn.spawn) : {};
    const event = {
      ...this.narrowing.narrow(message),
      halvoran_process_instance_id: run.processInstanceId,
      ...speaker,
    };
    try {
      this.deps.pipelineOf(spawnKey)?.router.emitForRun(runId, event);
    } catch (error) {
      this.deps.logger.warn(`[ClaudeCodeManager] a follower of run ${runId} failed: ${errorMessage(error)}`);
    }
    this.deps.emitOutput(run, isRecord(message) ? { ...message, ...speaker } : message);
  }

  /** Only while a call is under way, for the case that the agent refuses it. */
  private noteToolInputs({ toolInputs }: SdkRun, message: unknown): void {
    if (!isRecord(message) || !isRecord(message['message'])) return;
    const { content } = message['message'];
    for (const block of Array.isArray(content) ? content.filter(isRecord) : []) {
      if (block['type'] === 'tool_use') toolInputs.set(String(block['id']), block['input']);
      if (block['type'] === 'tool_result') toolInputs.delete(String(block['tool_use_id']));
    }
  }
}
