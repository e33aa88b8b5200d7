import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { z } from 'zod';
import type { LoggerLike } from '../../../../../shared/types/seams';
import { parsedJson } from '../../../../../shared/utils/parsedJson';
import { ApprovalRouter } from '../../../orchestrator/approvalRouter';
import { errorMessage } from '../../../utils/errorMessage';
import { endStrays } from '../../../utils/strayProcesses';
import { within } from '../../../utils/within';
import type { TurnLaneChild } from '../cli/turnLaneManager';
import type { ChildIdentity } from '../cli/warmChildren';
import type { QuestionRouterProvider } from '../laneSeams';
import { OmpApprovalBridge, OmpQuestionBridge } from './dialogBridges';
import { halvoranOmpMcpToolNames } from './gateConfig';
import { isTerminalAgentEnd, OMP_RPC_UI_MODE_ARGS, type OmpEvent, OmpRpcClient } from './rpc';
import type { OmpSpawnPlan } from './spawnPlan';

const HANDSHAKE_TIMEOUT_MS = 60_000;
const OMP_REQUEST_TIMEOUT_MS = 10_000;
const OMP_ABORT_TIMEOUT_MS = 5_000;
const OMP_GATE_SENTINEL_WAIT_MS = 15_000;
const OMP_GATE_SENTINEL_POLL_MS = 50;
/** OMP connects tool servers while it already takes prompts. */
const TOOLS_WAIT_MS = 10_000;
const TOOLS_POLL_MS = 100;
const IDLE_POLL_MS = 100;

export interface OmpSessionOptions {
  identity: ChildIdentity;
  plan: OmpSpawnPlan;
  executablePath: string;
  /** A conversation that an earlier process has left. */
  resumeFile?: string;
  /** Written before the process starts. */
  prepareWorktree: () => Promise<void>;
  hasToolServer: boolean;
  getQuestionRouter: QuestionRouterProvider;
  /** Hears what the agent does between two turns, for instance when work in the background has ended. */
  onUnaskedEvent: (event: OmpEvent) => void;
  onSurfacedError: (message: string) => void;
  /** It has failed between two turns. */
  onIdleFailure: (session: OmpSession) => void;
  sentinelWaitMs?: number;
  logger: LoggerLike;
}

/** What a process does with the turn that it has. */
export interface BoundTurn {
  follow(event: OmpEvent): void;
  noteQuestionFailure(message: string): void;
}

/** One OMP process with its conversation. */
export class OmpSession implements TurnLaneChild {
  readonly identity: ChildIdentity;
  readonly fingerprint: string;
  readonly client: OmpRpcClient;
  readonly questions: OmpQuestionBridge;
  turn: BoundTurn | null = null;
  /** OMP's own file of the conversation, by which it is taken up again. It may not be written yet. */
  sessionFile: string | null = null;
  hasStarted = false;
  /** Whether anything was said in the conversation when the process began. OMP begins anew without a lost file. */
  remembers = false;
  private readonly approvals: OmpApprovalBridge;
  private isGateVerified = false;
  private isAgentRunning = false;

  constructor(private readonly options: OmpSessionOptions) {
    const { identity, plan, executablePath, resumeFile, getQuestionRouter, onSurfacedError } = options;
    this.identity = identity;
    this.fingerprint = plan.fingerprint;
    this.client = new OmpRpcClient({
      command: executablePath,
      modeArgs: OMP_RPC_UI_MODE_ARGS,
      args: resumeFile ? [...plan.args, '--resume', resumeFile] : plan.args,
      cwd: identity.worktreePath,
      env: plan.env,
      onEvent: (event) => this.hear(event),
      onError: (error) => this.warn('omp rpc transport error', error),
      onExit: () => this.turn || options.onIdleFailure(this),
    });
    const respond = this.client.sendUiResponse.bind(this.client);
    this.questions = new OmpQuestionBridge({
      getRunId: () => identity.runId,
      source: identity.spawnKey,
      getQuestionRouter,
      respond,
      onError: (error) => {
        const message = `${error.message}: ${errorMessage(error.cause)}`;
        this.turn?.noteQuestionFailure(message);
        onSurfacedError(message);
      },
    });
    this.approvals = new OmpApprovalBridge({
      respond,
      isGateVerified: () => this.isGateVerified,
      onSurfacedError,
      onQuestionRequest: (request) => void this.questions.handleQuestionRequest(request),
    });
  }

  get conversationId(): string | null {
    return this.sessionFile;
  }

  get pid(): number | undefined {
    return this.client.pid;
  }

  get isAtWork(): boolean {
    return this.turn !== null || this.isAgentRunning;
  }

  /** Resolves once the process takes prompts and its gate stands. */
  async start(): Promise<void> {
    const { plan, prepareWorktree, hasToolServer } = this.options;
    this.hasStarted = true;
    await prepareWorktree();
    mkdirSync(dirname(plan.sentinelPath), { recursive: true });
    rmSync(plan.sentinelPath, { force: true }); // that of a process which has crashed proves nothing
    this.client.start();
    await within(HANDSHAKE_TIMEOUT_MS, 'omp handshake', this.client.handshake());
    await this.verifyGateSentinel();
    await this.captureSessionFile();
    if (hasToolServer) await this.waitForTools();
  }

  /** It may have gone on by itself since its last turn, and takes no prompt meanwhile. */
  async untilIdle(): Promise<void> {
    while (this.isAgentRunning && this.client.state === 'running') await wait(IDLE_POLL_MS);
  }

  async end(): Promise<void> {
    const { identity, plan } = this.options;
    if (this.client.state === 'running') {
      this.questions.cancel(); // OMP stops only when its dialogs are closed
      if (this.isAtWork) {
        await within(OMP_ABORT_TIMEOUT_MS, 'omp abort', this.client.abort()).catch((error) =>
          this.warn(`failed to abort run ${identity.runId}`, error),
        );
      }
    }
    await this.client.stop();
    rmSync(plan.sentinelPath, { force: true });
    await endStrays({ spawnKey: identity.spawnKey });
    ApprovalRouter.getInstance().withdrawOrphans(identity.runId); // its gate has hung up by now
  }

  /** What the session says of itself. Without an answer the conversation can only not be taken up again. */
  private async captureSessionFile(): Promise<void> {
    try {
      const state = await within(OMP_REQUEST_TIMEOUT_MS, 'omp get_state', this.client.getState());
      this.sessionFile = state.sessionFile || null;
      this.remembers = Boolean(state.messageCount);
    } catch (error) {
      this.warn(`could not read the OMP session state for run ${this.identity.runId}`, error);
    }
  }

  private async waitForTools(): Promise<void> {
    const ours = halvoranOmpMcpToolNames();
    const giveUpAt = Date.now() + TOOLS_WAIT_MS;
    while (Date.now() < giveUpAt) {
      const { dumpTools = [] } = await within(
        OMP_REQUEST_TIMEOUT_MS,
        'omp get_state',
        this.client.getState(),
      );
      if (dumpTools.some(({ name }) => ours.includes(name))) return;
      await wait(TOOLS_POLL_MS);
    }
    this.warn(
      `run ${this.identity.runId} begins`,
      new Error("without Halvoran's tools: OMP has not connected them"),
    );
  }

  /** OMP starts a session even when an extension fails to load, and then nothing holds the agent. */
  private async verifyGateSentinel(): Promise<void> {
    const { plan, sentinelWaitMs = OMP_GATE_SENTINEL_WAIT_MS, identity } = this.options;
    const giveUpAt = Date.now() + sentinelWaitMs;
    while (!this.isGateVerified) {
      const sentinel = readGateSentinel(plan.sentinelPath);
      this.isGateVerified = sentinel?.runId === identity.runId && isProcess(sentinel.pid, this.pid);
      if (this.isGateVerified) return;
      if (Date.now() > giveUpAt) {
        await this.client.stop().catch(() => {}); // the refusal below says what matters
        throw new Error(
          `halvoran's OMP gate failed to load: ${describeFault(sentinel, plan.sentinelPath, identity.runId)}. ` +
            'OMP starts a session even when an extension fails to load, so continuing would run an UNGATED agent — refusing an ungated session.',
        );
      }
      await wait(OMP_GATE_SENTINEL_POLL_MS);
    }
  }

  private hear(event: OmpEvent): void {
    if (event.type === 'agent_start') this.isAgentRunning = true;
    if (event.type === 'agent_end' && isTerminalAgentEnd(event)) this.isAgentRunning = false;
    if (event.type === 'message_end') this.questions.noticeMessage(event.message);
    if (event.type === 'extension_ui_request') this.approvals.handleUiRequest(event);
    if (this.turn) this.turn.follow(event);
    else this.options.onUnaskedEvent(event);
  }

  private warn(what: string, error: unknown): void {
    this.options.logger.warn(`[OmpSdkManager] ${what}: ${errorMessage(error)}`);
  }
}

const sentinelSchema = z.object({ loadedAt: z.string(), runId: z.string(), pid: z.number() });
type GateSentinel = z.infer<typeof sentinelSchema>;

/** Undefined also while it is being written. */
function readGateSentinel(path: string): GateSentinel | undefined {
  try {
    return sentinelSchema.safeParse(parsedJson(readFileSync(path, 'utf8'))).data;
  } catch {
    return undefined;
  }
}

/** On Windows a command interpreter stands between us and the agent. */
const isProcess = (pid: number, expected: number | undefined): boolean =>
  pid === expected || process.platform === 'win32';

function describeFault(sentinel: GateSentinel | undefined, path: string, runId: string): string {
  if (!sentinel) return `no sentinel was written to ${path}`;
  return sentinel.runId === runId
    ? `the sentinel at ${path} is that of another process`
    : `the sentinel at ${path} names run ${sentinel.runId}, not ${runId}`;
}
