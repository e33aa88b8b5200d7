import type { FanOutDispatch } from '../../../../../../shared/types/executionModel';
import type { CliSpawnOptions, PtyHandle } from '../../cli/AbstractCliManager';
import type { ReplKeyboard } from '../../cli/replKeyboard';
import type { SpawnIdentity } from '../spawnIdentity';
import type { Conversation } from './interactiveArguments';

export interface TerminalSpawnOptions extends CliSpawnOptions {
  /** "ultracode" lets the agent run workflows of its own. */
  effort?: string;
}

/** One agent in its terminal, from its start until nothing is left of it. */
export interface InteractiveRun extends SpawnIdentity {
  conversation: Conversation;
  /** How it works through many items. Its prompt and the scripts in its worktree have to fit. */
  dispatch?: FanOutDispatch;
  /** Settles when the agent has left. */
  readonly completion: Promise<void>;
  resolve: () => void;
  reject: (error: Error) => void;
  agent?: PtyHandle;
  /** The file that we have written for it, which tells how to start the tool server. */
  mcpConfigPath?: string;
  keyboard?: ReplKeyboard;
  /** From the agent's exit on; resolves when its last words have been read and nothing is left of it. */
  settled?: Promise<void>;
  /** Whether we have ended it ourselves. */
  isStopped: boolean;
  teardown?: Promise<void>;
  /** Whether it has its part in the files that were written for the agents of its session. */
  hasBundle: boolean;
  /** Turns that have begun and whose prompts are still to be read; by then they may even be over. */
  announcedPrompts: number;
  /** Ends a turn of which nothing was heard. */
  unconfirmedTurn?: NodeJS.Timeout;
  /** Whether its hook has told of the end of a turn, which is sooner and surer than what it writes down. */
  hasTurnEndHook: boolean;
  /** The tool calls by which it asks its user something right now. */
  openQuestions: Set<string>;
  /** Whether it was told to leave, so that what is typed begins no turn. */
  isLeaving: boolean;
}

export function openInteractiveRun(
  identity: SpawnIdentity,
  chosen: { conversation: Conversation; dispatch?: FanOutDispatch },
): InteractiveRun {
  let resolve = () => {};
  let reject: InteractiveRun['reject'] = () => {};
  const completion = new Promise<void>((fulfil, refuse) => {
    resolve = fulfil;
    reject = refuse;
  });
  completion.catch(() => {}); // it may fail before anybody waits for it
  return {
    ...identity,
    ...chosen,
    completion,
    resolve,
    reject,
    isStopped: false,
    hasBundle: false,
    announcedPrompts: 0,
    hasTurnEndHook: false,
    openQuestions: new Set(),
    isLeaving: false,
  };
}
