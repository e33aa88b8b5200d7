/**
 * What the program asks of single lanes beyond what every runtime manager offers. Managers are known by their
 * operations and never by their class, so that the scripted agents of a demonstration can stand in for any of them.
 */

import type { EffortLevel } from '../../../../shared/agents';
import type { FastModeStateNotice, QueuedInput } from '../../../../shared/types/conversation';
import type { ModelCatalog } from '../../../../shared/types/modelCatalog';
import type { ToolDetection } from '../../../../shared/types/onboardingDetection';
import type { ApprovalRouter } from '../../orchestrator/approvalRouter';
import type { TerminalNotice } from '../../orchestrator/mcpServer';
import type { QuestionRouter } from '../../orchestrator/questionRouter';
import type { CodexAnswer, CodexQuestion } from './codex/codexQuestion';

/** Where agents reach the system's own tools. */
export interface ToolServerAddress {
  orchSocketPath: string;
  bridgeScriptPath: string;
  nodeExecutablePath: string;
}

/** The lanes of Claude Code, which find the rest of that address by themselves. */
export interface OrchSocketUser {
  setOrchSocketPath(socketPath: string): void;
}

/** A chat and what its next turn runs with. */
export interface ChatToPrepare {
  panelId: string;
  sessionId: string;
  worktreePath: string;
  model?: string;
  fastMode?: boolean;
  reasoningEffort?: EffortLevel;
}

/** A lane whose agents can start while their person is still typing. */
export interface EarlyStarter {
  prepareChat(chat: ChatToPrepare): Promise<void>;
}

/** The structured lane of Claude Code keeps what a person types during a turn, and tells of the fast mode. */
export interface ClaudeSdkManagerLike {
  hasTurnInFlightForPanel(panelId: string): boolean;
  enqueuePanelInput(panelId: string, id: string, text: string): void;
  dequeuePanelInput(panelId: string, id: string): boolean;
  listPanelInputQueue(panelId: string): QueuedInput[];
  flushPanelInputQueueIfIdle(panelId: string): void;
  setPanelInputDeliverer(deliver: ((panelId: string, text: string) => unknown) | undefined): void;
  getFastModeReport(panelId: string): FastModeStateNotice | null;
}

/** By which agents ask people. They are there only once the run queues are. */
export type ApprovalRouterProvider = () => Pick<ApprovalRouter, 'requestApproval' | 'clearPendingForSource'>;
export type QuestionRouterProvider = () => Pick<QuestionRouter, 'requestQuestion' | 'clearPendingForSource'>;

export interface CodexSdkManagerLike {
  setHalvoranMcpRuntimeConfig(address: ToolServerAddress | Promise<ToolServerAddress>): void;
  setApprovalRouterProvider(provider: ApprovalRouterProvider): void;
  setQuestionRouterProvider(provider: QuestionRouterProvider): void;
  getCodexModelCatalog(): Promise<ModelCatalog>;
  detectChatGptAccount(): Promise<ToolDetection>;
  readRateLimits(): Promise<unknown>;
  abortInFlightTurn(identity: string): Promise<void>;
}

/** Codex also answers single questions. */
export interface AnsweringAgent extends Pick<CodexSdkManagerLike, 'detectChatGptAccount'> {
  askAgent(question: CodexQuestion): Promise<CodexAnswer>;
}

export interface OmpSdkManagerLike {
  setHalvoranMcpRuntimeConfig(address: ToolServerAddress | Promise<ToolServerAddress>): void;
  setQuestionRouterProvider(provider: QuestionRouterProvider): void;
}

/** The terminals of Codex, OMP and pi. */
export interface TerminalManagerLike {
  /** Types a whole message into the agent's own composer and sends it. */
  relayUserTurn(panelId: string, text: string): void;
  resizePanel(panelId: string, cols: number, rows: number): void;
}

/** A terminal whose agent asks on its own screen. */
export interface AskingTerminal {
  getAwaitingInputRunIds(): ReadonlySet<string>;
}

export const isAskingTerminal = offering<AskingTerminal>({ getAwaitingInputRunIds: true });

/** Claude's terminal again, whose hooks tell how it is doing. */
export interface HookedTerminal {
  notifyQuestion(runId: string, notice: TerminalNotice): unknown;
  notifyTurnEnd(runId: string, notice: TerminalNotice): unknown;
  notifyConversation(runId: string, notice: TerminalNotice): unknown;
}

export const isHookedTerminal = offering<HookedTerminal>({
  notifyQuestion: true,
  notifyTurnEnd: true,
  notifyConversation: true,
});

/** The lanes of Claude Code write files for their agents into worktrees, and several may work in the same one. */
export const isWorktreeUser = offering<{ usesWorktree(worktreePath: string): boolean }>({
  usesWorktree: true,
});

export const isOrchSocketUser = offering<OrchSocketUser>({ setOrchSocketPath: true });

export const isEarlyStarter = offering<EarlyStarter>({ prepareChat: true });

export const isClaudeSdkManagerLike = offering<ClaudeSdkManagerLike>({
  hasTurnInFlightForPanel: true,
  enqueuePanelInput: true,
  dequeuePanelInput: true,
  listPanelInputQueue: true,
  flushPanelInputQueueIfIdle: true,
  setPanelInputDeliverer: true,
  getFastModeReport: true,
});

export const isCodexSdkManagerLike = offering<CodexSdkManagerLike>({
  setHalvoranMcpRuntimeConfig: true,
  setApprovalRouterProvider: true,
  setQuestionRouterProvider: true,
  getCodexModelCatalog: true,
  detectChatGptAccount: true,
  readRateLimits: true,
  abortInFlightTurn: true,
});

export const isAnsweringAgent = offering<AnsweringAgent>({ askAgent: true, detectChatGptAccount: true });

export const isOmpSdkManagerLike = offering<OmpSdkManagerLike>({
  setHalvoranMcpRuntimeConfig: true,
  setQuestionRouterProvider: true,
});

/** Every agent in a terminal, Claude's too. */
export const isTurnRelay = offering<Pick<TerminalManagerLike, 'relayUserTurn'>>({ relayUserTurn: true });

const isTerminalManagerLike = offering<TerminalManagerLike>({ relayUserTurn: true, resizePanel: true });
export const isCodexPtyManagerLike = isTerminalManagerLike;
export const isOmpPtyManagerLike = isTerminalManagerLike;

/** A check for all operations of the interface; one that is forgotten does not compile. */
function offering<Seams extends object>(
  operations: Record<keyof Seams, true>,
): (manager: object) => manager is Seams {
  const names = Object.keys(operations);
  return (manager): manager is Seams =>
    names.every((name) => typeof Reflect.get(manager, name) === 'function');
}
