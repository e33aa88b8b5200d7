import type { LoggerLike } from '../../../../../shared/types/seams';
import { errorMessage } from '../../../utils/errorMessage';
import type { CliSpawnOptions } from './cliContract';
import { PREPARED_REST_MS, RestingProcesses } from './restingProcesses';
import { isWarmSdkEnabled } from './warmSwitch';

/** Who an agent's process works for. */
export interface ChildIdentity {
  panelId: string;
  sessionId: string;
  runId: string;
  /** Tells the lanes of one run apart; the panel id for everybody else. */
  spawnKey: string;
  worktreePath: string;
}

/** An agent's process that can take one turn after the other of the same conversation. */
export interface WarmChild {
  readonly identity: ChildIdentity;
  /** Of everything that was fixed when it was started. */
  readonly fingerprint: string;
  /** The agent's own name of the conversation; null until it is known. */
  readonly conversationId: string | null;
  /** Also when the turn is over, and an agent that it has sent off goes on. */
  readonly isAtWork: boolean;
  /** Resolves once the agents that its last turn has sent off are done. Undefined when there are none. */
  whenDone?(): Promise<void> | undefined;
  /** Ends it, in the middle of a turn if need be. Called once. */
  end(): Promise<void>;
}

export interface WarmChildrenOptions {
  /** Begins the lines in the log. */
  name: string;
  logger: LoggerLike;
  restMs?: number;
}

const REST_MS = 10 * 60_000;

/**
 * The processes of a structured lane. Between two turns they rest, so that the next turn of the conversation need not
 * start one; too many, and those that rest too long, are ended.
 */
export class WarmChildren<Child extends WarmChild> {
  /** Until they are gone. */
  private readonly living = new Set<Child>();
  private readonly resting: RestingProcesses<Child>;
  private readonly endings = new WeakMap<Child, Promise<void>>();
  /** Their last turn is over, and others may work under their key. */
  private readonly leaving = new WeakSet<Child>();

  constructor(private readonly options: WarmChildrenOptions) {
    this.resting = new RestingProcesses(options.restMs ?? REST_MS, (child, reason) => {
      const { name, logger } = options;
      logger.info(`[${name}] the resting agent of ${child.identity.spawnKey} is ended (${reason})`);
      this.endSoon(child);
    });
  }

  add(child: Child): void {
    this.living.add(child);
  }

  /**
   * The resting process, if the turn goes on with its conversation and everything that was fixed at its start still
   * holds. Any other one that rests under the key is ended: the steps of a run share a key, not a conversation.
   */
  async take(spawnKey: string, spawn: CliSpawnOptions, fingerprint: string): Promise<Child | undefined> {
    const earlier = this.list().find(
      (child) =>
        child.identity.spawnKey === spawnKey &&
        (!this.leaving.has(child) || child.conversationId === spawn.resumeSessionId),
    );
    if (!earlier) return undefined;
    const goesOn = spawn.resumeSessionId !== undefined && spawn.resumeSessionId === earlier.conversationId;
    const isFit = goesOn && earlier.fingerprint === fingerprint && isWarmSdkEnabled();
    if (isFit && this.isResting(earlier)) {
      this.resting.remove(earlier);
      return earlier;
    }
    await this.end(earlier); // it may be ending already, and still write its conversation
    return undefined;
  }

  /** The process that was started ahead of any conversation, if everything that was fixed then still holds. */
  takePrepared(spawnKey: string, fingerprint: string): Child | undefined {
    const prepared = this.preparedFor(spawnKey);
    if (prepared?.fingerprint !== fingerprint) return undefined;
    this.resting.remove(prepared);
    return prepared;
  }

  preparedFor(spawnKey: string): Child | undefined {
    return this.of(spawnKey).find((child) => child.conversationId === null && this.isResting(child));
  }

  /** After a turn that ended well. */
  rest(child: Child): void {
    if (isWarmSdkEnabled()) this.resting.add(child);
    else this.endSoon(child);
  }

  /** Until its first turn, which may never come. */
  restPrepared(child: Child): void {
    this.resting.add(child, PREPARED_REST_MS);
  }

  /** After its last turn. What the turn has sent off comes to its end. */
  endWhenDone(child: Child): void {
    const done = child.whenDone?.();
    if (!done) return this.endSoon(child);
    this.leaving.add(child);
    void done.then(() => this.end(child));
  }

  isEnding(child: Child): boolean {
    return this.endings.has(child);
  }

  isResting(child: Child): boolean {
    return this.resting.has(child);
  }

  /** All that work for a panel, a run or one lane of it. */
  of(id: string): Child[] {
    return this.list().filter(({ identity: { panelId, runId, spawnKey } }) =>
      [panelId, runId, spawnKey].includes(id),
    );
  }

  list(): Child[] {
    return [...this.living];
  }

  /** Resolves once it is gone. Whoever comes later waits for the same end. Never rejects. */
  end(child: Child): Promise<void> {
    const known = this.endings.get(child);
    if (known) return known;
    this.resting.remove(child);
    const ending = this.finish(child);
    this.endings.set(child, ending);
    return ending;
  }

  endSoon(child: Child): void {
    void this.end(child);
  }

  private async finish(child: Child): Promise<void> {
    try {
      await child.end();
    } catch (error) {
      const { name, logger } = this.options;
      logger.warn(`[${name}] the end of the agent of ${child.identity.spawnKey}: ${errorMessage(error)}`);
    }
    this.living.delete(child);
  }
}
