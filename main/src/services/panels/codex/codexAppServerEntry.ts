import { z } from 'zod';
import type { PermissionMode } from '../../../../../shared/types/permissionMode';
import type { LoggerLike } from '../../../../../shared/types/seams';
import { isRecord } from '../../../../../shared/utils/isRecord';
import { errorMessage } from '../../../utils/errorMessage';
import { endStrays } from '../../../utils/strayProcesses';
import { within } from '../../../utils/within';
import { observeCodexNotification } from '../../providerUsage';
import type { ChildIdentity, WarmChild } from '../cli/warmChildren';
import { requireCodexChatGptAccount } from './appServer/account';
import { CodexAppServerClient, type CodexAppServerClientOptions } from './appServer/client';
import { foreignServersOff } from './appServer/foreignServers';
import type { ServerNotification } from './appServer/frames';
import { handleIsolationRequest } from './appServer/isolationPolicy';
import type { CodexRawNotificationSink } from './appServer/rawNotificationSink';
import { SecretAnswers } from './appServer/secretAnswers';
import type { ServerRequest } from './appServer/serverRequests';
import { CodexAppServerTurnSession, type TurnSessionEvent } from './appServer/turnSession';
import { CodexAsks, type CodexAsksDeps } from './codexAsks';
import {
  CodexProcessUsageTracker,
  type CodexUsageOwner,
  type CodexUsageTrackerOptions,
} from './codexUsageTracker';
import { prepareCodexHome } from './preparedHomes';

const THREAD_START_TIMEOUT_MS = 15_000;
const APP_SERVER_INTERRUPT_TIMEOUT_MS = 5_000;

/** What a process does with the turn that it has. */
export interface BoundTurn {
  follow(event: TurnSessionEvent): void;
  /** The process has failed or is gone. */
  fail(error: Error): void;
}

export interface EntryOptions {
  identity: ChildIdentity;
  fingerprint: string;
  client: Pick<CodexAppServerClientOptions, 'command' | 'cwd' | 'env'>;
  /** The version of this program. */
  clientVersion: string;
  /**
   * Where its notifications and its usage are kept, and whom it can ask. Absent for a process behind which no run
   * stands: it may use nothing but the system's own tools.
   */
  ofRun?: {
    notifications: CodexRawNotificationSink;
    usage: Pick<CodexUsageTrackerOptions, 'writer' | 'roleModels' | 'onLateRows'>;
    people: CodexAsksDeps;
  };
  onBackgroundWork: (isAtWork: boolean) => void;
  /** It has failed between two turns. */
  onIdleFailure: (entry: CodexAppServerEntry) => void;
  logger: LoggerLike;
}

/** One process of Codex with its conversation. Whatever it says goes to the turn that it has at that moment. */
export class CodexAppServerEntry implements WarmChild {
  readonly identity: ChildIdentity;
  fingerprint: string;
  readonly session: CodexAppServerTurnSession;
  readonly usage: CodexProcessUsageTracker;
  /** How Codex names itself, with its version. */
  userAgent = '';
  /** Set before the end when somebody wants it, so that nothing it has asked stays open. */
  isStopped = false;
  private readonly client: CodexAppServerClient;
  private readonly asks: CodexAsks | undefined;
  private readonly secrets = new SecretAnswers();
  /** Its own thread, and those of the agents that it has sent off. They may outlast a turn. */
  private readonly threadsAtWork = new Set<string>();
  private turn: BoundTurn | null = null;
  private lastOwner: CodexUsageOwner | undefined;
  private isKnownAtWork = false;
  private started: Promise<void> | undefined;

  constructor(private readonly options: EntryOptions) {
    this.identity = options.identity;
    this.fingerprint = options.fingerprint;
    this.client = new CodexAppServerClient({
      ...options.client,
      onNotification: (notification) => this.hear(notification),
      onServerRequest: (request) => this.answer(request),
      onError: (error) => this.fail(error),
      onExit: ({ code, signal }) =>
        this.fail(
          new Error(`Codex app-server exited before the turn completed (code=${code}, signal=${signal})`),
        ),
    });
    this.session = new CodexAppServerTurnSession(this.client, {
      onEvent: (event) => this.turn?.follow(event),
    });
    const { ofRun, identity, logger } = options;
    this.usage = new CodexProcessUsageTracker({ runId: identity.runId, logger, ...ofRun?.usage });
    this.asks = ofRun && new CodexAsks(identity, ofRun.people, (reason) => this.session.steerTurn(reason));
  }

  get conversationId(): string | null {
    return this.session.threadId;
  }

  get pid(): number | undefined {
    return this.client.pid;
  }

  get isAtWork(): boolean {
    return this.turn !== null || this.threadsAtWork.size > 0;
  }

  /** From now on the turn hears everything that the process says. */
  bind(turn: BoundTurn, mode: PermissionMode): void {
    this.turn = turn;
    if (this.asks) this.asks.mode = mode;
  }

  /** `owner` pays for the agents that the turn has sent off. */
  release(owner: CodexUsageOwner | undefined): void {
    this.turn = null;
    this.lastOwner = owner;
    if (owner) void this.usage.drain(owner);
    this.tellBackgroundWork();
  }

  whenDone(): Promise<void> | undefined {
    const owner = this.lastOwner;
    return owner && this.usage.isDraining(owner) ? this.usage.drain(owner) : undefined;
  }

  /** Resolves once Codex is there and somebody is signed in. It may have been started ahead of its first turn. */
  start(): Promise<void> {
    this.started ??= this.signIn();
    return this.started;
  }

  private async signIn(): Promise<void> {
    await prepareCodexHome(this.options.client);
    this.client.start();
    const { userAgent } = await this.session.initialize({
      clientInfo: { name: 'halvoran', title: 'Halvoran', version: this.options.clientVersion },
      capabilities: {
        experimentalApi: true,
        requestAttestation: false,
        mcpServerOpenaiFormElicitation: true,
      },
    });
    this.userAgent = userAgent;
    requireCodexChatGptAccount(await this.client.sendRequest('account/read', { refreshToken: false }));
  }

  /** Goes on with the earlier conversation if Codex still has it. True when a new one begins instead. */
  async openThread(configuration: Record<string, unknown>, earlierId?: string): Promise<boolean> {
    const params = this.asks ? configuration : await this.withoutForeignServers(configuration);
    const start = async () => {
      const { threadId } = await this.session.startThread(params);
      this.usage.setRootThread(threadId);
      return true;
    };
    const resume = async (threadId: string) => {
      this.usage.setRootThread(threadId, true); // before Codex repeats what was used last
      await this.session.resumeThread({ ...params, threadId, excludeTurns: true });
      return false;
    };
    const open = earlierId
      ? resume(earlierId).catch((error) => (this.isUnknownThread(error) ? start() : Promise.reject(error)))
      : start();
    return within(THREAD_START_TIMEOUT_MS, 'Codex app-server thread start', open);
  }

  async end(): Promise<void> {
    this.usage.cancelDrains();
    this.asks?.end(this.isStopped);
    if (this.client.state === 'running' && this.session.activeTurnId !== null) {
      const interruption = this.session.interruptTurn();
      await within(APP_SERVER_INTERRUPT_TIMEOUT_MS, 'Codex app-server turn interruption', interruption).catch(
        (error) => this.warn(`failed to interrupt run ${this.identity.runId}`, error),
      );
    }
    try {
      await this.client.stop();
    } finally {
      this.usage.settle();
    }
    this.threadsAtWork.clear();
    this.tellBackgroundWork();
    await endStrays({ spawnKey: this.identity.spawnKey });
  }

  /** An exception here would end the process in the middle of its turn. */
  private hear(given: ServerNotification): void {
    const notification = this.secrets.redact(given);
    const { method, params } = notification;
    // Nothing is kept of one that waits for its first message.
    if (this.turn || this.conversationId) {
      this.options.ofRun?.notifications.persist(this.identity.runId, notification);
    }
    this.asks?.observe(notification);
    this.followThreads(notification);
    try {
      this.usage.observe(notification);
    } catch (error) {
      this.warn(`usage accounting failed on ${method}`, error);
    }
    try {
      this.session.handleNotification(notification);
    } catch (error) {
      this.warn(`"${method}" was not understood`, error);
    }
    observeCodexNotification(method, params);
  }

  private async answer(request: ServerRequest): Promise<void> {
    this.secrets.expect(request);
    if (this.asks) return this.asks.answer(request);
    const { warning } = handleIsolationRequest(request);
    if (warning) this.options.logger.warn(`[CodexSdkManager] ${warning}`);
  }

  private fail(error: Error): void {
    if (this.turn) this.turn.fail(error);
    else this.options.onIdleFailure(this);
  }

  private followThreads({ method, params }: ServerNotification): void {
    if (method === 'thread/closed') this.threadsAtWork.delete(String(isRecord(params) && params['threadId']));
    const changed = method === 'thread/status/changed' ? threadStatus.safeParse(params).data : undefined;
    if (changed?.status.type === 'active') this.threadsAtWork.add(changed.threadId);
    else if (changed) this.threadsAtWork.delete(changed.threadId);
    this.tellBackgroundWork();
  }

  /** Agents that were sent off go on after the turn. */
  private tellBackgroundWork(): void {
    const isAtWork = this.turn === null && this.threadsAtWork.size > 0;
    if (isAtWork === this.isKnownAtWork) return;
    this.isKnownAtWork = isAtWork;
    this.options.onBackgroundWork(isAtWork);
  }

  /**
   * A conversation that was stopped before its first turn had begun left nothing behind. The assistant begins anew by
   * itself, since it has to tell the new agent what was said.
   */
  private isUnknownThread(error: unknown): boolean {
    return this.asks !== undefined && errorMessage(error).includes('no rollout found for thread id');
  }

  private async withoutForeignServers(given: Record<string, unknown>): Promise<Record<string, unknown>> {
    const switchedOff = await foreignServersOff(this.client);
    const config = isRecord(given['config']) ? given['config'] : {};
    const servers = isRecord(config['mcp_servers']) ? config['mcp_servers'] : {};
    return { ...given, config: { ...config, mcp_servers: { ...switchedOff, ...servers } } };
  }

  private warn(what: string, error: unknown): void {
    this.options.logger.warn(`[CodexSdkManager] ${what}: ${errorMessage(error)}`);
  }
}

const threadStatus = z.object({ threadId: z.string(), status: z.object({ type: z.string() }) });
