import type { Options, Query } from '@anthropic-ai/claude-agent-sdk';
import type { PermissionMode } from '../../../../../shared/types/permissionMode';
import type { PermissionRuleSet } from '../../../orchestrator/permissionRules';
import type { CliProcessEntry, CliSpawnOptions, CliSpawnOutcome } from '../cli/AbstractCliManager';
import type { OptionsFingerprint } from '../cli/optionsFingerprint';
import type { AgentResult } from './agentMessages';
import type { BackgroundTasks } from './backgroundTasks';
import type { OpenAsks } from './openAsks';
import type { SpawnIdentity } from './spawnIdentity';
import type { MessageId, PromptInput } from './streamingPromptInput';

export interface ClaudeSpawnOptions extends CliSpawnOptions {
  /** What was said before, for an agent that remembers nothing of it. */
  history?: readonly string[];
}

/** One live agent process. */
export interface SdkRun {
  readonly identity: SpawnIdentity;
  /** Its entry in the manager's table. */
  entry?: CliProcessEntry;
  abortController: AbortController;
  /** Settles once the process is gone and nothing of it is left in any table. Never rejects. */
  iteratorDone: Promise<void>;
  /** From the submission of a turn to its end. */
  turnInFlight: boolean;
  /** Set before anything else when the process is to end; from then on it takes no message. */
  closing: boolean;
  /** The input of the turn under way; null between turns, and for a moment while a turn changes its process. */
  liveInput: PromptInput | null;
  /** Null for a process that ends with its turn. */
  warm: WarmRecord | null;
  /** Whether somebody has spoken into the turn under way. */
  steeredThisTurn: boolean;

  turn: Turn | null;
  query: Query | null;
  /** The agent's own id of the conversation, from its first message on. */
  conversationId: string | null;
  /** What the process was started with. */
  options: Options;
  /** True once somebody has ended the process on purpose. */
  isStopped: boolean;
  /** The mode by which the agent itself judges tool calls. */
  agentMode: PermissionMode;
  rules: PermissionRuleSet;
  /** Stamped on every stored message: the token counts of an agent grow as long as its process lives. */
  processInstanceId: string;
  tasks: BackgroundTasks;
  /** Whether others know that its agents are at work although no turn is under way. */
  isKnownAtWork: boolean;
  /** Runs while nothing is heard of an agent that is about to go on, or to rest. */
  silenceTimer: NodeJS.Timeout | null;
  asks: OpenAsks;
  /** Inputs of the tool calls under way, by their ids. */
  toolInputs: Map<string, unknown>;
}

export interface WarmRecord {
  /** Carries every turn of the conversation; closing it ends the process. */
  input: PromptInput;
  /** The agent's id of the conversation; null until its first message. */
  claudeSessionId: string | null;
  fingerprint: OptionsFingerprint;
  /** Running while the process rests. */
  idleTimer: NodeJS.Timeout | null;
  /** Running during a turn. */
  turnWatchdog: NodeJS.Timeout | null;
  /** Grows with each rest, so the smallest has rested longest. */
  parkSeq: number;
}

/** One turn as its caller sees it. It can take several turns of the agent, and even two processes. */
export interface Turn {
  readonly spawn: ClaudeSpawnOptions;
  messageId: MessageId;
  /** Whether it has a new process, or one that had rested. */
  path: 'cold' | 'warm';
  /** Why there was no process to take the turn. */
  readonly reason?: string;
  readonly submitTs: number;
  firstEventTs: number | null;
  /** Whether the agent has answered our message, or a later one of the same turn. */
  isAnswered: boolean;
  resultText: string | null;
  /** True once the agent is done, while its process still has to end. */
  isOver: boolean;
  failure: Error | null;
  /** The latest result, while the agent has something left to go on about. */
  heldResult: AgentResult | null;
  resolve: (outcome: CliSpawnOutcome | void) => void;
  reject: (error: unknown) => void;
}
