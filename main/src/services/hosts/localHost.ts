import { type FileHandle, mkdir, open, stat, writeFile } from 'node:fs/promises';
import { homedir, machine, release, type } from 'node:os';
import { join } from 'node:path';
import {
  LOCAL_HOST_ID,
  PREFLIGHT_CHECK_IDS,
  type PreflightCheck,
  type PreflightCheckId,
  type PreflightResult,
} from '../../../../shared/types/hosts';
import { redactSecrets } from '../../../../shared/utils/redaction';
import { computeDetectedTier } from '../../orchestrator/hosts/tierRule';
import {
  type ClaudeBinaryProbe,
  type ClaudeCredentialProbe,
  detectClaudeBinary,
  detectClaudeCredentials,
} from '../../utils/claudeDetection';
import { RunFailure, runToolCapture } from '../../utils/commandRunner';
import { resolveGitCommand } from '../../utils/gitExecutable';
import { shellPathKnown } from '../../utils/shellPath';
import { resolveCodexExecutablePath } from '../panels/codex';
import {
  DEFAULT_EXEC_TIMEOUT_MS,
  type ExecutionHost,
  type HostExecOptions,
  type HostFiles,
  type HostPath,
  pathOn,
} from './executionHost';
import { checkArch, checkGit, finding, type PreflightFinding, skippedFinding } from './preflightChecks';
import type { ExecResult } from './spawnCapture';
import type { OnCheck } from './sshPreflight';

export interface LocalHostDeps {
  appVersion: string;
  /** "git version 2.39.5", or null without a git that runs. */
  gitVersion?: () => Promise<string | null>;
  detectClaudeBinary?: () => Promise<ClaudeBinaryProbe>;
  detectClaudeCredentials?: () => Promise<ClaudeCredentialProbe>;
  /** Throws when there is none that we can speak with. */
  resolveCodex?: () => { executablePath: string; version: string };
  codexAuthPresent?: () => Promise<boolean>;
  now?: () => number;
}

export const GIT_VERSION_TIMEOUT_MS = 5_000;

/** This computer. */
export class LocalHost implements ExecutionHost {
  readonly info = { id: LOCAL_HOST_ID, kind: 'local', label: 'This computer' } as const;
  private readonly deps: Required<LocalHostDeps>;

  constructor(deps: LocalHostDeps) {
    this.deps = {
      gitVersion: defaultGitVersion,
      detectClaudeBinary,
      detectClaudeCredentials,
      resolveCodex: resolveCodexExecutablePath,
      codexAuthPresent: defaultCodexAuthPresent,
      now: Date.now,
      ...deps,
    };
  }

  async preflight(mode: string, onCheck?: OnCheck, signal?: AbortSignal): Promise<PreflightResult> {
    const { now, appVersion } = this.deps;
    const startedAt = now();
    const [osVersion, gitVersion, claude, hasCodex] = await Promise.all([
      localOsVersion(),
      this.deps.gitVersion(),
      this.findClaude(),
      this.isCodexReady(),
    ]);
    const unameS = type();
    const answered: Partial<Record<PreflightCheckId, PreflightFinding>> = {
      arch: checkArch({ unameM: machine() }),
      'os-version': finding('os-version', { status: 'pass', detail: osVersion }),
      git: checkGit({ unameS, gitVersion, xcodeClt: null }),
      'claude-auth': claude.row,
    };
    const results = PREFLIGHT_CHECK_IDS.map((id): PreflightCheck => {
      const found = signal?.aborted
        ? skippedFinding(id, 'Cancelled')
        : (answered[id] ?? skippedFinding(id, 'Only checked on other machines'));
      const check = { ...found, durationMs: Math.max(0, now() - startedAt) };
      onCheck?.(check);
      return check;
    });
    const runtimes = {
      claudeSdk: claude.isInstalled,
      codexSdk: hasCodex,
      claudeCli: claude.isInstalled,
      codexCli: hasCodex,
    };
    return {
      hostId: LOCAL_HOST_ID,
      mode,
      startedAt: new Date(startedAt).toISOString(),
      finishedAt: new Date(now()).toISOString(),
      results,
      reachable: true,
      probeComplete: true,
      detectedTier: computeDetectedTier(
        results.filter(({ status }) => status !== 'skipped'), // nobody asked, so nothing is missing
        runtimes,
      ),
      runtimes,
      arch: machine(),
      osVersion,
      toolchainHash: null,
      appVersion,
    };
  }

  async exec(
    [program, ...args]: readonly [string, ...string[]],
    options?: HostExecOptions,
  ): Promise<ExecResult> {
    return this.run(program, homedir(), args, options);
  }

  async git(folder: HostPath, args: readonly string[], options?: HostExecOptions): Promise<ExecResult> {
    await shellPathKnown();
    return this.run(resolveGitCommand(), localPath(folder), args, options);
  }

  readonly fs: HostFiles = {
    mkdirp: async (folder) => {
      await mkdir(localPath(folder), { recursive: true });
    },
    exists: (file) =>
      stat(localPath(file)).then(
        () => true,
        () => false,
      ),
    writeFile: async (file, text, mode) => {
      await writeFile(localPath(file), text, { mode });
      await withFile(file, (opened) => opened.chmod(mode)); // an older file keeps its own otherwise
    },
    readFile: (file, limitBytes) =>
      withFile(file, async (opened) => {
        if (limitBytes === undefined) return opened.readFile('utf8');
        const { buffer, bytesRead } = await opened.read(Buffer.alloc(limitBytes), 0, limitBytes, 0);
        return buffer.toString('utf8', 0, bytesRead);
      }),
  };

  private async run(
    program: string,
    folder: string,
    args: readonly string[],
    { timeoutMs = DEFAULT_EXEC_TIMEOUT_MS, signal }: HostExecOptions = {},
  ): Promise<ExecResult> {
    try {
      const output = await runToolCapture(program, folder, args, { timeout: timeoutMs, signal });
      return { code: 0, ...output, timedOut: false };
    } catch (error) {
      return execErrorToResult(error);
    }
  }

  private async findClaude(): Promise<{ isInstalled: boolean; row: PreflightFinding }> {
    const [binary, login] = await Promise.all([
      this.deps.detectClaudeBinary(),
      this.deps.detectClaudeCredentials(),
    ]);
    const verdict = login.found
      ? { status: 'pass' as const, detail: login.account ?? 'Signed in' }
      : { status: 'warn' as const, detail: 'Nobody is signed in to Claude here', fix: 'claude auth login' };
    return { isInstalled: binary.found, row: finding('claude-auth', verdict) };
  }

  private async isCodexReady(): Promise<boolean> {
    await shellPathKnown();
    try {
      this.deps.resolveCodex();
      return await this.deps.codexAuthPresent();
    } catch {
      return false; // none, or one of another version
    }
  }
}

/** A command that ended badly, or never began, as a result. */
export function execErrorToResult(error: unknown): ExecResult {
  const failure = error instanceof RunFailure ? error : undefined;
  const message = error instanceof Error ? error.message : String(error);
  return {
    code: typeof failure?.code === 'number' ? failure.code : null,
    stdout: failure?.stdout ?? '',
    stderr: redactSecrets(failure?.stderr || message),
    timedOut: failure?.killed === true && failure.signal === 'SIGTERM',
  };
}

export async function defaultGitVersion(run: typeof runToolCapture = runToolCapture): Promise<string | null> {
  await shellPathKnown();
  try {
    const options = { timeout: GIT_VERSION_TIMEOUT_MS };
    const { stdout } = await run(resolveGitCommand(), homedir(), ['--version'], options);
    const [, version] = /git version\s+(\S+)/.exec(stdout) ?? [];
    return version ? `git version ${version}` : null;
  } catch {
    return null; // none that runs
  }
}

export async function defaultCodexAuthPresent(): Promise<boolean> {
  try {
    const login = await stat(join(process.env.CODEX_HOME || join(homedir(), '.codex'), 'auth.json'));
    return login.isFile() && login.size > 0;
  } catch {
    return false; // nobody is signed in, or it cannot be told
  }
}

async function localOsVersion(): Promise<string> {
  const told =
    process.platform === 'darwin' &&
    (await runToolCapture('sw_vers', homedir(), ['-productVersion'], { timeout: 5_000 }).catch(() => null));
  const version = told && told.stdout.trim();
  return version ? `macOS ${version}` : `${type()} ${release()}`;
}

function localPath(file: HostPath): string {
  const path = pathOn(LOCAL_HOST_ID, file);
  return path === '~' || path.startsWith('~/') ? join(homedir(), path.slice(1)) : path;
}

async function withFile<Result>(
  file: HostPath,
  work: (opened: FileHandle) => Promise<Result>,
): Promise<Result> {
  const opened = await open(localPath(file), 'r');
  try {
    return await work(opened);
  } finally {
    await opened.close();
  }
}
