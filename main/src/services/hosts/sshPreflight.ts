import {
  PREFLIGHT_CHECK_IDS,
  type PreflightCheck,
  type PreflightCheckId,
  type PreflightResult,
} from '../../../../shared/types/hosts';
import type { LoggerLike } from '../../../../shared/types/seams';
import { computeDetectedTier } from '../../orchestrator/hosts/tierRule';
import {
  checkArch,
  checkClaudeAuth,
  checkDiskFree,
  checkGit,
  checkNode22,
  checkOsVersion,
  checkRepoRootTcc,
  checkSleepSettings,
  finding,
  type PreflightFinding,
  runtimesFrom,
  skippedFinding,
} from './preflightChecks';
import { buildProbeScript, type ProbeRecord, parseProbeOutput } from './remoteProbe';
import { classifySshFailure } from './sshFailure';
import type { SshTransport } from './sshTransport';

export interface PreflightContext {
  hostId: string;
  sshTarget: string;
  remoteRoot: string;
  appVersion: string;
  transport: Pick<SshTransport, 'exec' | 'runScript' | 'closeMaster'>;
  /** Milliseconds since the epoch. */
  now: () => number;
  /** Milliseconds that never jump. */
  clock: () => number;
  logger?: LoggerLike;
}

export type OnCheck = (check: PreflightCheck) => void;

const REACH_TIMEOUT_MS = 15_000;
const PROBE_TIMEOUT_MS = 30_000;

/**
 * Checks one machine in two round trips and hands over each row as soon as it exists. Whatever the machine or ssh
 * does ends as a row; nothing rejects.
 */
export async function runSshPreflight(
  context: PreflightContext,
  mode: string,
  onCheck?: OnCheck,
  signal?: AbortSignal,
): Promise<PreflightResult> {
  const { hostId, sshTarget, remoteRoot, appVersion, transport, now, clock, logger } = context;
  const startedAt = new Date(now()).toISOString();
  const results: PreflightCheck[] = [];
  let stepStart = clock();
  const emit = (found: PreflightFinding) => {
    const check = { ...found, durationMs: Math.max(0, Math.round(clock() - stepStart)) };
    results.push(check);
    try {
      onCheck?.(check);
    } catch (error) {
      const name = error instanceof Error ? error.name : 'unknown';
      logger?.warn('[hosts] preflight onCheck listener threw', { error: name });
    }
  };

  const greeting = await transport.exec(sshTarget, ['true'], { timeoutMs: REACH_TIMEOUT_MS, signal });
  const isCancelled = () => signal?.aborted === true;
  const reachable = greeting.code === 0 && !isCancelled();
  if (reachable) {
    emit(finding('ssh-reachable', { status: 'pass', detail: `Connected to ${sshTarget}` }));
  } else if (!isCancelled()) {
    // The machine may have slept and know nothing of the connection any more. The next check makes a new one.
    if (greeting.timedOut) transport.closeMaster(sshTarget);
    const { detail, fix } = classifySshFailure(greeting.stderr, greeting.timedOut, sshTarget);
    emit(finding('ssh-reachable', { status: 'fail', detail, fix }));
  }

  let probe: ProbeRecord | null = null;
  if (reachable) {
    stepStart = clock();
    const options = { timeoutMs: PROBE_TIMEOUT_MS, signal };
    const answer = await transport.runScript(sshTarget, buildProbeScript(remoteRoot), options);
    probe = parseProbeOutput(answer.stdout);
  }
  if (probe?.complete && !isCancelled()) {
    for (const found of judgeProbe(probe, remoteRoot)) emit(found);
  } else {
    const reason = isCancelled() ? 'Cancelled' : reachable ? 'The check did not finish' : 'Not reached';
    for (const id of PREFLIGHT_CHECK_IDS.slice(results.length)) emit(skippedFinding(id, reason));
  }

  const runtimes = runtimesFrom(probe);
  return {
    hostId,
    mode,
    startedAt,
    finishedAt: new Date(now()).toISOString(),
    results,
    reachable,
    probeComplete: probe?.complete === true,
    detectedTier: computeDetectedTier(results, runtimes),
    runtimes,
    arch: probe?.unameM ?? null,
    osVersion: probe ? describeSystem(probe) : null,
    toolchainHash: null, // ours are not installed on other machines
    appVersion,
  };
}

/** In the order of `PREFLIGHT_CHECK_IDS`. */
function judgeProbe(probe: ProbeRecord, remoteRoot: string): PreflightFinding[] {
  const toolchain: PreflightCheckId = 'sdk-binary-hash';
  return [
    checkArch(probe),
    checkOsVersion(probe),
    checkGit(probe),
    checkNode22(probe),
    checkClaudeAuth(probe, remoteRoot),
    checkSleepSettings(probe),
    checkRepoRootTcc(remoteRoot, probe.home),
    checkDiskFree(probe),
    skippedFinding(toolchain, 'Agents run there through their command-line tools'),
  ];
}

function describeSystem({ unameS, osVersion }: ProbeRecord): string | null {
  return unameS === 'Darwin' && osVersion ? `macOS ${osVersion}` : (osVersion ?? unameS);
}
