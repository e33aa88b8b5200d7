import { z } from 'zod';
import type { CodexAppServerClient, InitializeParams, InitializeResult } from './client';
import { AppServerProtocolError } from './errors';
import type { ServerNotification } from './frames';
import {
  notifications,
  parseThreadTokenUsageUpdated,
  type ThreadItem,
  type ThreadTokenUsageUpdated,
  type TurnError,
  type UserInput,
} from './protocol';

interface OfTurn {
  threadId: string;
  turnId: string;
}

/** What becomes of one notification. */
export type TurnSessionEvent =
  | { type: 'thread.started'; threadId: string }
  | ({ type: 'turn.started' } & OfTurn)
  | ({ type: 'item.started'; startedAtMs: number; item: ThreadItem } & OfTurn)
  | ({ type: 'item.completed'; completedAtMs: number; item: ThreadItem } & OfTurn)
  /** A piece of an agent's message, which follows whole as a completed item. */
  | ({ type: 'agentMessage.delta'; itemId: string; delta: string } & OfTurn)
  | ({ type: 'thread.tokenUsage.updated' } & ThreadTokenUsageUpdated)
  /** Never the end of the turn, which "turn.failed" tells. */
  | ({ type: 'turn.error'; error: TurnError; willRetry: boolean } & OfTurn)
  | ({ type: 'turn.completed'; status: 'completed' | 'interrupted' } & OfTurn)
  | ({ type: 'turn.failed'; error: TurnError } & OfTurn)
  /** Everything else: of other threads and turns, of a kind that is not read here, or ill-formed. */
  | { type: 'raw'; notification: ServerNotification };

export interface TurnSessionOptions {
  /** Called in the order of the notifications. Must not throw: that would end the process in the middle of a turn. */
  onEvent?: (event: TurnSessionEvent) => void;
}

const openedThread = z.object({ thread: z.object({ id: z.string() }) });
const startedTurn = z.object({ turn: z.object({ id: z.string() }) });

/**
 * One conversation with an app-server: a thread, bound once and for good, and one turn at a time on it.
 *
 * Codex may tell of a thread or turn before it answers the request that opened it. While such a request is under way,
 * the first id that is heard counts.
 */
export class CodexAppServerTurnSession {
  private initialization: 'none' | 'underWay' | 'done' = 'none';
  private isOpeningThread = false;
  private isStartingTurn = false;
  private isInterruptingTurn = false;
  private currentThreadId: string | null = null;
  private currentTurnId: string | null = null;
  /** Its late and repeated notifications belong to nobody. */
  private lastTerminalTurnId: string | null = null;

  constructor(
    private readonly client: Pick<CodexAppServerClient, 'initialize' | 'sendRequest'>,
    private readonly options: TurnSessionOptions = {},
  ) {}

  get isInitialized(): boolean {
    return this.initialization === 'done';
  }

  get threadId(): string | null {
    return this.currentThreadId;
  }

  get activeTurnId(): string | null {
    return this.currentTurnId;
  }

  async initialize(params: InitializeParams): Promise<InitializeResult> {
    if (this.initialization !== 'none') {
      throw new AppServerProtocolError('Codex app-server turn session is already initialized');
    }
    this.initialization = 'underWay';
    try {
      const identity = await this.client.initialize(params);
      this.initialization = 'done';
      return identity;
    } finally {
      if (!this.isInitialized) this.initialization = 'none';
    }
  }

  startThread(params?: object): Promise<{ threadId: string }> {
    return this.openThread('thread/start', params);
  }

  /** `params` name the thread. */
  resumeThread(params: { threadId: string; [option: string]: unknown }): Promise<{ threadId: string }> {
    return this.openThread('thread/resume', params);
  }

  /** Resolves as soon as the turn has begun. Its end is an event. */
  async startTurn(input: string | readonly UserInput[], options: object = {}): Promise<OfTurn> {
    this.assertInitialized();
    const threadId = this.currentThreadId;
    if (threadId === null) {
      throw new AppServerProtocolError('Cannot start a turn before starting or resuming a thread');
    }
    if (this.isStartingTurn || this.currentTurnId !== null) {
      throw new AppServerProtocolError('Codex app-server turn session already has an active turn');
    }
    this.isStartingTurn = true;
    try {
      const answer = await this.client.sendRequest('turn/start', {
        ...options,
        threadId,
        input: typeof input === 'string' ? [{ type: 'text', text: input, text_elements: [] }] : input,
      });
      const turnId = startedTurn.safeParse(answer).data?.turn.id;
      if (turnId === undefined) {
        throw new AppServerProtocolError('Codex app-server returned a malformed turn/start result');
      }
      this.bindTurn(turnId);
      return { threadId, turnId };
    } finally {
      this.isStartingTurn = false;
    }
  }

  /** Speaks into the active turn. The agent reads it before it goes on. */
  async steerTurn(text: string): Promise<void> {
    const { currentThreadId: threadId, currentTurnId: expectedTurnId } = this;
    const input = [{ type: 'text', text, text_elements: [] }];
    await this.client.sendRequest('turn/steer', { threadId, expectedTurnId, input });
  }

  /** The turn stays active until Codex tells of its end. */
  async interruptTurn(): Promise<void> {
    this.assertInitialized();
    const { currentThreadId: threadId, currentTurnId: turnId } = this;
    if (threadId === null || turnId === null) {
      throw new AppServerProtocolError('Cannot interrupt without an active Codex app-server turn');
    }
    if (this.isInterruptingTurn) {
      throw new AppServerProtocolError('Codex app-server turn interruption is already pending');
    }
    this.isInterruptingTurn = true;
    try {
      await this.client.sendRequest('turn/interrupt', { threadId, turnId });
    } finally {
      this.isInterruptingTurn = false;
    }
  }

  /** Takes every notification of the client. Never throws, whatever it holds. */
  handleNotification(notification: ServerNotification): void {
    this.options.onEvent?.(this.read(notification) ?? { type: 'raw', notification });
  }

  private read({ method, params }: ServerNotification): TurnSessionEvent | undefined {
    switch (method) {
      case 'thread/started': {
        const threadId = notifications.threadStarted.safeParse(params).data?.thread.id;
        if (threadId === undefined || !this.acceptsThread(threadId)) return undefined;
        return { type: 'thread.started', threadId };
      }
      case 'turn/started': {
        const turn = this.readTurn(params);
        return turn && { type: 'turn.started', ...turn };
      }
      case 'item/started': {
        const started = this.accepted(notifications.itemStarted.safeParse(params).data);
        return started && { type: 'item.started', ...started };
      }
      case 'item/completed': {
        const completed = this.accepted(notifications.itemCompleted.safeParse(params).data);
        return completed && { type: 'item.completed', ...completed };
      }
      case 'item/agentMessage/delta': {
        const piece = this.accepted(notifications.agentMessageDelta.safeParse(params).data);
        return piece && { type: 'agentMessage.delta', ...piece };
      }
      case 'thread/tokenUsage/updated': {
        const usage = this.accepted(parseThreadTokenUsageUpdated(params));
        return usage && { type: 'thread.tokenUsage.updated', ...usage };
      }
      case 'error': {
        const failure = this.accepted(notifications.error.safeParse(params).data);
        return failure && { type: 'turn.error', ...failure };
      }
      case 'turn/completed': {
        const turn = this.readTurn(params);
        return turn && this.endTurn(turn, params);
      }
      default:
        return undefined;
    }
  }

  /**
   * Only the beginning and the end of a turn say which one is being started. After a restart Codex also reports the
   * tokens of the last turn before it.
   */
  private readTurn(params: unknown): OfTurn | undefined {
    const told = notifications.turn.safeParse(params).data;
    if (!told || !this.acceptsThread(told.threadId)) return undefined;
    const turn = { threadId: told.threadId, turnId: told.turn.id };
    const isOver = turn.turnId === this.lastTerminalTurnId;
    if (this.isStartingTurn && !isOver) this.currentTurnId ??= turn.turnId;
    return this.accepted(turn);
  }

  /** An end that cannot be read ends nothing. */
  private endTurn(turn: OfTurn, params: unknown): TurnSessionEvent | undefined {
    const end = notifications.turnEnd.safeParse(params).data?.turn;
    if (!end) return undefined;
    this.lastTerminalTurnId = turn.turnId;
    this.currentTurnId = null;
    return end.status === 'failed'
      ? { type: 'turn.failed', ...turn, error: end.error }
      : { type: 'turn.completed', ...turn, status: end.status };
  }

  private async openThread(method: string, params?: object): Promise<{ threadId: string }> {
    this.assertInitialized();
    if (this.isOpeningThread || this.currentThreadId !== null) {
      throw new AppServerProtocolError('Codex app-server turn session is already bound to a thread');
    }
    this.isOpeningThread = true;
    try {
      const answer = await this.client.sendRequest(method, params);
      const threadId = openedThread.safeParse(answer).data?.thread.id;
      if (threadId === undefined) {
        throw new AppServerProtocolError(`Codex app-server returned a malformed ${method} result`);
      }
      if (!this.acceptsThread(threadId)) {
        throw new AppServerProtocolError(
          `Codex app-server thread response ${threadId} did not match notification ${this.currentThreadId}`,
        );
      }
      return { threadId };
    } finally {
      this.isOpeningThread = false;
    }
  }

  private assertInitialized(): void {
    if (this.isInitialized) return;
    throw new AppServerProtocolError('Codex app-server turn session is not initialized');
  }

  private accepted<Told extends OfTurn>(told: Told | null | undefined): Told | undefined {
    return told && this.acceptsTurn(told) ? told : undefined;
  }

  private acceptsThread(threadId: string): boolean {
    if (this.isOpeningThread) this.currentThreadId ??= threadId;
    return threadId === this.currentThreadId;
  }

  private acceptsTurn({ threadId, turnId }: OfTurn): boolean {
    return this.acceptsThread(threadId) && turnId === this.currentTurnId;
  }

  /** The answer to "turn/start". The turn may be over by then. */
  private bindTurn(turnId: string): void {
    if (this.currentTurnId !== null && this.currentTurnId !== turnId) {
      throw new AppServerProtocolError(
        `Codex app-server turn response ${turnId} did not match notification ${this.currentTurnId}`,
      );
    }
    if (turnId !== this.lastTerminalTurnId) this.currentTurnId = turnId;
  }
}
