/** What every agent runtime shares with its callers: the record of a spawn, its outcome and the events. */
import type { IPty } from 'node-pty';
import type { AgentProvider, AgentRuntime } from '../../../../../shared/agents';
import type { EventRouter, PersistedEvent } from '../../../../../shared/streamParser';
import type { FastModeStateNotice } from '../../../../../shared/types/conversation';
import type { PermissionMode } from '../../../../../shared/types/permissionMode';

export type { FastModeStateNotice };

/** One spawn. Every lane takes it; a lane with keys of its own extends it. */
export interface CliSpawnOptions {
  /** The panel that the spawn serves. A workflow run is its own panel and session. */
  panelId: string;
  sessionId: string;
  /** Whose events these are; the panel's own when absent. */
  runId?: string;
  /** Tells the lanes of one run apart, "<runId>:<itemId>"; the panel id when absent. */
  spawnKey?: string;
  worktreePath: string;
  /** Empty opens a terminal agent without a turn. */
  prompt: string;
  images?: readonly PromptImage[];
  /** The older mode of the session, "approve" or "ignore". */
  permissionMode?: string;
  agentPermissionMode?: PermissionMode;
  model?: string;
  /** In the provider's own words. */
  reasoningEffort?: string;
  fastMode?: boolean;
  /** Goes on with the conversation that the panel has stored. */
  isResume?: boolean;
  /** Goes on with this conversation, by the agent's own id of it. */
  resumeSessionId?: string;
  /** What was said in the chat, for an agent that has no conversation to go on with. */
  history?: readonly string[];
  /** Goes on with the latest conversation of the worktree, where a terminal agent can. */
  isContinue?: boolean;
  systemPromptAppend?: string;
  sessionBriefing?: string;
  /** Shuts the agent in with the system's own tools. */
  isolation?: 'agent';
  /** The built-in tools of an isolated agent. */
  tools?: readonly string[];
  /** Tools that the agent must not call. */
  disallowedTools?: readonly string[];
  /** Marks the tool server of this spawn, such as "global-agent". */
  mcpScope?: string;
  /** Receives the turn's events in place of the database. */
  eventsSink?: AgentEventsSink;
  hidePromptFromTranscript?: boolean;
  /** Nobody will go on with this conversation, so its process need not wait for that. */
  endsWithTurn?: boolean;
  agentProvider?: AgentProvider;
  agentRuntime?: AgentRuntime;
  /** The step of a run that the agent does. */
  agentInvocationStepId?: string;
  standardServiceTier?: boolean;
  disableUserCodexPlugins?: boolean;
  /** More variables for the agent's environment. */
  laneEnv?: Readonly<Record<string, string>>;
  /**
   * Lets this one spawn through while its provider is switched off. Only for a caller that acts on the
   * user's own confirmation; never from a default, a setting or a retry.
   */
  userAcknowledgedProviderDisabled?: boolean;
}

export interface PromptImage {
  mediaType: 'image/png' | 'image/jpeg' | 'image/gif' | 'image/webp';
  /** Base64. */
  data: string;
}

export interface AgentEventsSink {
  attachToRouter(router: EventRouter<PersistedEvent>, runId: string): void;
  dispose(runId: string): void;
}

/** What a turn came to. A lane that cannot tell resolves with nothing instead. */
export interface CliSpawnOutcome {
  /** The final answer; null when the turn ended well without one. Never empty. */
  resultText: string | null;
}

export interface CliAvailability {
  available: boolean;
  /** Why not. */
  error?: string;
  /** Also there when the tool runs but is too old. */
  version?: string;
  path?: string;
}

export type PtyHandle = Pick<IPty, 'pid' | 'write' | 'resize' | 'kill' | 'onData' | 'onExit'>;

/** A live child. A PTY is one; a structured lane may put a handle of its own in its place. */
export interface AgentProcess {
  /** 0 or absent when there is no real process. */
  readonly pid?: number;
  write?(text: string): void;
  kill?(): unknown;
  readonly onExit?: PtyHandle['onExit'];
}

export interface CliProcessEntry {
  /** Absent where a library owns the child. */
  process?: AgentProcess;
  panelId: string;
  sessionId: string;
  worktreePath: string;
  /** Set as soon as the child is gone, before the entry leaves the table. */
  exited?: boolean;
}

export interface OwnedProcess {
  pid: number;
  provider: AgentProvider;
  panelId: string;
  sessionId: string;
  worktreePath: string;
}

export interface CliOutputEvent {
  panelId: string;
  sessionId: string;
  /** "json" for a structured object, otherwise text. */
  type: 'json' | 'stdout' | 'stderr' | 'error';
  data: unknown;
  timestamp: Date;
}

export interface CliExitEvent {
  panelId: string;
  sessionId: string;
  exitCode: number | null;
  signal: number | string | null;
}

export interface CliErrorEvent {
  panelId: string;
  sessionId: string;
  error: string;
}

export interface CliPanelEvent {
  panelId: string;
  sessionId: string;
}

/**
 * Between two turns of a person agents may go on by themselves: for a sub-agent that was sent off, or because something
 * in the background has ended.
 */
export interface BackgroundWorkEvent extends CliPanelEvent {
  isAtWork: boolean;
}

export interface CliTurnEvent extends CliPanelEvent {
  runId: string;
  /** Of a turn that begins: somebody has said something, and the agent does not go on by itself. */
  isAsked?: boolean;
}

/** An agent asks its user something on its own screen, or has the answer. */
export interface TerminalQuestionEvent extends CliTurnEvent {
  isOpen: boolean;
}

export interface PtyOutputEvent extends CliTurnEvent {
  type: 'pty';
  data: string;
  timestamp: Date;
}

/** The `panelId` is always the panel that shows the turn, never a spawn key. */
export type CliManagerEvents = {
  output: [CliOutputEvent];
  spawned: [CliPanelEvent];
  exit: [CliExitEvent];
  error: [CliErrorEvent];
  /** Where it begins with the end of a turn, it is told before the turn's "exit". */
  'background-work': [BackgroundWorkEvent];
  'turn-start': [CliTurnEvent];
  'turn-end': [CliTurnEvent];
  'terminal-question': [TerminalQuestionEvent];
  'pty-output': [PtyOutputEvent];
  'fast-mode-state': [FastModeStateNotice];
};
