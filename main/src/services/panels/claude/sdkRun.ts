import { randomUUID } from 'node:crypto';
import type { Options, Query } from '@anthropic-ai/claude-agent-sdk';
import type { PermissionMode } from '../../../../../shared/types/permissionMode';
import type { PermissionRuleSet } from '../../../orchestrator/permissionRules';
import type { CliProcessEntry, CliSpawnOptions, CliSpawnOutcome } from '../cli/AbstractCliManager';
import type { OptionsFingerprint } from '../cli/optionsFingerprint';
import type { AgentResult } from './agentMessages';
import { hasWorkUnderWay, noBackgroundTasks } from './backgroundTasks';
import type { OpenAsks } from './openAsks';
import type { SpawnIdentity } from './spawnIdentity';
import type { MessageId, PromptInput } from './streamingPromptInput';

export type ClaudeSpawnOptions = CliSpawnOptions;

/** Each state holds what there is in it and nowhere else. */
export type ProcessState =
  /** It has had no turn yet. One that was started ahead waits for it. */
  | { name: 'starting' }
  /** `isSteered` once somebody has spoken into the turn; `watchdog` runs while the agent is silent. */
  | { name: 'in-turn'; turn: Turn; isSteered: boolean; watchdog: NodeJS.Timeout }
  /** It waits for the next turn. Agents that it has sent off may be at work. */
  | { name: 'resting' }
  /** It takes no message any more. `isStopped` when somebody wants it to end in the middle of its turn. */
  | { name: 'ending'; turn: Turn | null; isStopped: boolean };

export interface SdkRunParts {
  identity: SpawnIdentity;
  rules: PermissionRuleSet;
  asks: OpenAsks;
}

/** One agent process. Its state changes in the methods here, and only there. */
export class SdkRun {
  readonly identity: SpawnIdentity;
  rules: PermissionRuleSet;
  readonly asks: OpenAsks;
  /** Its entry in the manager's table. */
  entry?: CliProcessEntry;
  abortController = new AbortController();
  /** Settles once the process is gone and nothing of it is left in any table. Never rejects. */
  iteratorDone: Promise<void> = Promise.resolve();
  /** Carries its turns, one or many; closing it ends the process. */
  input: PromptInput | null = null;
  query: Query | null = null;
  /** The agent's own id of the conversation, from its first message on. */
  conversationId: string | null = null;
  /** Everything it can call, once it has said so. */
  tools: readonly string[] | null = null;
  /** What the process was started with. */
  options: Options = {};
  /** Of these options. Null for a process that ends with its turn. */
  fingerprint: OptionsFingerprint | null = null;
  /** The mode by which the agent itself judges tool calls. */
  agentMode: PermissionMode = 'default';
  /** Stamped on every stored message: the token counts of an agent grow as long as its process lives. */
  processInstanceId = randomUUID();
  tasks = noBackgroundTasks();
  /** Whether others know that its agents are at work although no turn is under way. */
  isKnownAtWork = false;
  /** Inputs of the tool calls under way, by their ids. */
  readonly toolInputs = new Map<string, unknown>();
  /** The text that it is writing, until it comes as a whole message. */
  unfinishedText = '';

  private current: ProcessState = { name: 'starting' };
  private silence: NodeJS.Timeout | undefined;

  constructor({ identity, rules, asks }: SdkRunParts) {
    this.identity = identity;
    this.rules = rules;
    this.asks = asks;
  }

  get state(): ProcessState {
    return this.current;
  }

  /** From its submission to its end, which can come after that of the process. */
  get turn(): Turn | null {
    return 'turn' in this.current ? this.current.turn : null;
  }

  get isEnding(): boolean {
    return this.current.name === 'ending';
  }

  get isStopped(): boolean {
    return this.current.name === 'ending' && this.current.isStopped;
  }

  get isSteered(): boolean {
    return this.current.name === 'in-turn' && this.current.isSteered;
  }

  /** Whether something would be cut off if the process ended now. */
  get isAtWork(): boolean {
    return this.turn !== null || hasWorkUnderWay(this.tasks);
  }

  /** `onSilence` is called once when nothing is heard of the agent for so long. */
  beginTurn(turn: Turn, silentMs: number, onSilence: () => void): void {
    this.hush();
    this.current = { name: 'in-turn', turn, isSteered: false, watchdog: setTimeout(onSilence, silentMs) };
  }

  /** Speaks into the turn under way; false when there is none. */
  steer(text: string): boolean {
    const { current: state, input } = this;
    if (state.name !== 'in-turn' || !input?.push(text, { steering: true })) return false;
    state.isSteered = true;
    return true;
  }

  hear(): void {
    if (this.current.name !== 'in-turn') return;
    this.current.watchdog.refresh();
    this.current.turn.firstEventTs ??= Date.now();
  }

  finishTurn(): void {
    const { isEnding, isStopped } = this;
    this.leaveTurn();
    this.current = isEnding ? { name: 'ending', turn: null, isStopped } : { name: 'resting' };
    this.toolInputs.clear();
  }

  /** From here on it takes no message. */
  beginEnd(isStopped = this.isStopped): void {
    this.leaveTurn();
    this.current = { name: 'ending', turn: this.turn, isStopped };
  }

  /** Calls back unless something is heard of the agent before. */
  afterSilence(lengthMs: number, then: () => void): void {
    this.hush();
    this.silence = setTimeout(then, lengthMs);
  }

  hush(): void {
    clearTimeout(this.silence);
  }

  private leaveTurn(): void {
    this.hush();
    if (this.current.name === 'in-turn') clearTimeout(this.current.watchdog);
  }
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
