import { type ChildProcessWithoutNullStreams, spawn as startProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import type { PermissionMode } from '../../../../../shared/types/permissionMode';
import { parsedJson } from '../../../../../shared/utils/parsedJson';
import { ApprovalRouter } from '../../../orchestrator/approvalRouter';
import { orchTokenEnv } from '../../../orchestrator/orchTokenRegistry';
import { loadMergedPermissionRules } from '../../../orchestrator/permissionRules';
import { locateHalvoranDirectory } from '../../../utils/halvoranDirectory';
import { LineReader } from '../../../utils/lineReader';
import { killTree } from '../../../utils/processTree';
import { type Environment, stampSpawnMarker } from '../../../utils/spawnMarker';
import { endStrays } from '../../../utils/strayProcesses';
import { TextTail } from '../../../utils/textTail';
import { resolveAgentModelAlias } from '../agentModelContext';
import type { CliSpawnOptions } from '../cli/AbstractCliManager';
import { assertRequiredFlags } from '../cli/requiredFlags';
import type { TurnLaneChild } from '../cli/turnLaneManager';
import type { ChildIdentity } from '../cli/warmChildren';
import { FLOODED, FloodWatch, readInTurns } from '../floodWatch';
import type { ToolServerAddress } from '../laneSeams';
import type { OmpGateConfig } from '../omp/gate/gatePolicy';
import { ENV_GATE_CONFIG, ENV_ORCH_SOCKET, ENV_RUN_ID } from '../omp/gate/gateRuntime';
import { isOmpPiece, normalizeOmpEvent, type OmpEvent } from '../omp/rpc';

/** Without them pi runs what it finds in the project, before there is a gate. */
export const PI_REQUIRED_SPAWN_FLAGS = ['--no-extensions', '--no-skills'] as const;

/** pi sets its gate no time limit, so people answer when they can. */
const DECISION_BUDGET_MS = 7 * 24 * 60 * 60_000;
const KEPT_STDERR_CHARACTERS = 2_000;
/** Said at the start of each new conversation, and by our gate. */
const ASIDE = /^(Warning: No project session found|\[halvoran gate )/;

export interface PiSpawn {
  identity: ChildIdentity;
  options: CliSpawnOptions;
  mode: PermissionMode;
  instructions?: string;
  toolServer: ToolServerAddress;
  /** Whether the user trusts the settings that the repository brings for agents. */
  isTrusted: boolean;
  executablePath: string;
  gatePath: string;
  environment: Environment;
  /** By which pi finds what was said before. */
  conversationId: string;
}

/**
 * The same for a panel in every run of the program, so that its conversation goes on. A step of a workflow begins one of
 * its own: whoever reviews must not remember having written.
 */
export function piSessionId(
  { sessionId, spawnKey }: ChildIdentity,
  { agentInvocationStepId: step }: Pick<CliSpawnOptions, 'agentInvocationStepId'>,
): string {
  const parts = ['halvoran', sessionId, spawnKey, ...(step ? [step, randomUUID()] : [])];
  return parts.join('-').replace(/[^\w.-]/g, '-'); // pi refuses everything else
}

export function buildPiArguments({
  conversationId,
  options,
  instructions,
  isTrusted,
  gatePath,
}: PiSpawn): string[] {
  const model = resolveAgentModelAlias('pi', options.model);
  return [
    ...['--mode', 'json', '--session-id', conversationId],
    ...PI_REQUIRED_SPAWN_FLAGS,
    ...['-e', gatePath, isTrusted ? '--approve' : '--no-approve'],
    ...(model ? ['--model', model] : []),
    ...(instructions ? ['--append-system-prompt', instructions] : []),
  ];
}

export function assertPiRequiredSpawnFlags(args: readonly string[]): void {
  assertRequiredFlags(
    args,
    PI_REQUIRED_SPAWN_FLAGS,
    '[PI] refusing to spawn: buildCommandArgs',
    'Discovery lockdown (--no-extensions --no-skills) is a security invariant',
  );
}

function buildEnvironment({
  identity,
  options,
  mode,
  toolServer,
  environment,
}: PiSpawn): Record<string, string> {
  const { runId, worktreePath, spawnKey } = identity;
  const gate: OmpGateConfig = {
    permissionMode: mode,
    disallowedTools: (options.disallowedTools ?? []).map((name) => name.toLowerCase()),
    denyTaskTool: true, // it has none
    halvoranMcpToolNames: [],
    autoAllowTools: ['read', 'grep', 'find', 'ls'],
    editTools: ['edit', 'write'],
    rules: loadMergedPermissionRules(worktreePath),
    dataFolder: locateHalvoranDirectory(),
    humanDecisionBudgetMs: DECISION_BUDGET_MS,
  };
  const ours = {
    [ENV_RUN_ID]: runId,
    [ENV_ORCH_SOCKET]: toolServer.orchSocketPath,
    ...orchTokenEnv(runId),
    [ENV_GATE_CONFIG]: JSON.stringify(gate),
  };
  return stampSpawnMarker({ ...environment, ...ours, ...options.laneEnv }, worktreePath, spawnKey);
}

/** A pi that takes one prompt, says what it does and ends. Its conversation stays on the disk. */
export class PiProcess implements TurnLaneChild {
  readonly identity: ChildIdentity;
  readonly fingerprint = '';
  readonly conversationId: string;
  private readonly standardError = new TextTail(KEPT_STDERR_CHARACTERS);
  private child: ChildProcessWithoutNullStreams | undefined;

  constructor(private readonly spawn: PiSpawn) {
    this.identity = spawn.identity;
    this.conversationId = spawn.conversationId;
  }

  get pid(): number | undefined {
    return this.isAtWork ? this.child?.pid : undefined;
  }

  get isAtWork(): boolean {
    return this.child !== undefined && this.child.exitCode === null && this.child.signalCode === null;
  }

  /** Resolves with the exit code once everything was read. */
  run(message: string, onEvent: (event: OmpEvent) => void): Promise<number | null> {
    const args = buildPiArguments(this.spawn);
    assertPiRequiredSpawnFlags(args);
    const child = startProcess(this.spawn.executablePath, args, {
      cwd: this.identity.worktreePath,
      env: buildEnvironment(this.spawn),
      stdio: ['pipe', 'pipe', 'pipe'],
      windowsHide: true,
      detached: process.platform !== 'win32', // leads a process group, by which everything it starts is ended
    });
    this.child = child;
    child.stderr.setEncoding('utf8').on('data', (text: string) => this.standardError.append(text));
    child.stdin.on('error', () => {}); // it has ended, and its exit says why
    child.stdin.end(message); // as an argument "@name" would mean a file
    return new Promise((resolve, reject) => {
      child.once('error', reject);
      child.once('close', (code, signal) =>
        signal ? reject(new Error(`pi was ended by ${signal}`)) : resolve(code),
      );
      const lines = new LineReader();
      const flood = new FloodWatch();
      readInTurns(child.stdout, (bytes) => {
        for (const line of lines.read(bytes)) {
          const frame = parsedJson(line);
          if (frame === undefined) continue;
          const event = normalizeOmpEvent(frame);
          if (!isOmpPiece(event) && flood.isReached()) {
            reject(new Error(FLOODED)); // whoever hears it ends the process
            child.stdout.destroy();
            return;
          }
          onEvent(event);
        }
      });
    });
  }

  /** Why it could not start stands there alone. */
  lastWords(): string {
    const lines = this.standardError.toString().split('\n');
    return lines
      .filter((line) => !ASIDE.test(line))
      .join('\n')
      .trim();
  }

  async end(): Promise<void> {
    if (this.pid) await killTree(this.pid);
    await endStrays({ spawnKey: this.identity.spawnKey });
    ApprovalRouter.getInstance().withdrawOrphans(this.identity.runId); // its gate has hung up by now
  }
}
