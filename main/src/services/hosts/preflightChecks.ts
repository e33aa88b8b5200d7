/** What each fact about a machine means for work on it. */
import type { PreflightCheck, PreflightCheckId, PreflightRuntimes } from '../../../../shared/types/hosts';
import { CLAUDE_TOKEN_PREFIX, type ProbeRecord } from './remoteProbe';

/** A row before it is known how long it took. */
export type PreflightFinding = Omit<PreflightCheck, 'durationMs'>;
type Verdict = Pick<PreflightCheck, 'status' | 'detail'> & { fix?: string };

export const DISK_FAIL_BELOW_KB = 2 * 1024 * 1024;
export const DISK_WARN_BELOW_KB = 10 * 1024 * 1024;
const OLDEST_MACOS = 13;
const OLDEST_NODE = 22;
const ARCHITECTURES: readonly string[] = ['arm64', 'aarch64', 'x86_64'];

/** Below the home folder. macOS keeps processes without a window out of them. */
export const TCC_DIRS = ['Desktop', 'Documents', 'Downloads', 'Library/Mobile Documents'] as const;

const CHECKS: Record<PreflightCheckId, Pick<PreflightCheck, 'label' | 'tierImpact'>> = {
  'ssh-reachable': { label: 'Reached', tierImpact: 'blocks-cli' },
  arch: { label: 'Processor', tierImpact: 'blocks-cli' },
  'os-version': { label: 'System', tierImpact: 'none' },
  git: { label: 'git', tierImpact: 'blocks-cli' },
  node22: { label: 'Node 22', tierImpact: 'blocks-full' },
  'claude-auth': { label: 'Claude key', tierImpact: 'none' },
  'sleep-settings': { label: 'Stays awake', tierImpact: 'none' },
  'repo-root-tcc': { label: 'Folder', tierImpact: 'blocks-cli' },
  'disk-free': { label: 'Disk', tierImpact: 'none' },
  'sdk-binary-hash': { label: 'Agent tools', tierImpact: 'blocks-full' },
};

export function finding(id: PreflightCheckId, verdict: Verdict): PreflightFinding {
  const { label, tierImpact } = CHECKS[id];
  return { id, label, tierImpact, ...verdict };
}

export function skippedFinding(id: PreflightCheckId, detail: string): PreflightFinding {
  return finding(id, { status: 'skipped', detail });
}

export function checkArch({ unameM }: Pick<ProbeRecord, 'unameM'>): PreflightFinding {
  if (!unameM) return finding('arch', { status: 'fail', detail: 'Could not read the architecture' });
  if (ARCHITECTURES.includes(unameM)) return finding('arch', { status: 'pass', detail: unameM });
  return finding('arch', {
    status: 'fail',
    detail: `${unameM} is not supported (arm64 or x86_64 only)`,
  });
}

export function checkOsVersion({
  unameS,
  osVersion,
}: Pick<ProbeRecord, 'unameS' | 'osVersion'>): PreflightFinding {
  const verdict = (status: 'pass' | 'warn', detail: string, fix?: string) =>
    finding('os-version', fix ? { status, detail, fix } : { status, detail });
  if (unameS === 'Linux') return verdict('pass', osVersion ?? 'Linux');
  if (!unameS) return verdict('warn', 'Could not read the operating system');
  if (unameS !== 'Darwin') return verdict('warn', `Untested system: ${unameS}`);
  const version = majorVersion(osVersion);
  if (version === null) return verdict('warn', 'Could not read the macOS version');
  if (version >= OLDEST_MACOS) return verdict('pass', `macOS ${osVersion}`);
  return verdict(
    'warn',
    `macOS ${osVersion} is older than macOS ${OLDEST_MACOS}`,
    `Update macOS to ${OLDEST_MACOS} or newer`,
  );
}

export function checkGit({
  unameS,
  gitVersion,
  xcodeClt,
}: Pick<ProbeRecord, 'unameS' | 'gitVersion' | 'xcodeClt'>): PreflightFinding {
  if (gitVersion) return finding('git', { status: 'pass', detail: gitVersion });
  const isMac = unameS === 'Darwin';
  return finding('git', {
    status: 'fail',
    detail: isMac && xcodeClt === false ? 'Xcode Command Line Tools are not installed' : 'git was not found',
    fix: isMac ? 'xcode-select --install' : 'Install git with your package manager',
  });
}

export function checkNode22({
  unameS,
  nodePath,
  nodeVersion,
}: Pick<ProbeRecord, 'unameS' | 'nodePath' | 'nodeVersion'>): PreflightFinding {
  if ((majorVersion(nodeVersion) ?? 0) >= OLDEST_NODE) {
    return finding('node22', { status: 'pass', detail: `${nodeVersion} (${nodePath ?? 'node'})` });
  }
  return finding('node22', {
    status: 'fail',
    detail: nodeVersion ? `${nodeVersion} is older than Node.js ${OLDEST_NODE}` : 'Node.js was not found',
    fix:
      unameS === 'Darwin'
        ? 'brew install node@22'
        : 'Install Node.js 22 or newer (https://nodejs.org/en/download)',
  });
}

/** `remoteRoot` as it is configured, so that what mends it can be pasted on the machine. */
export function checkClaudeAuth(
  { envExists, envMode, envLines, envWellformed }: Partial<ProbeRecord>,
  remoteRoot: string,
): PreflightFinding {
  const envPath = `${remoteRoot.replace(/\/+$/, '')}/env`;
  const warning = (detail: string, fix: string) => finding('claude-auth', { status: 'warn', detail, fix });
  if (!envExists) {
    return warning(
      'No Claude token on this machine yet',
      `claude setup-token   # then write CLAUDE_CODE_OAUTH_TOKEN=<token> to ${envPath} and run: chmod 600 ${envPath}`,
    );
  }
  if (envMode !== '600') {
    return warning(
      `The token file is readable by others (mode ${envMode ?? 'unknown'})`,
      `chmod 600 ${envPath}`,
    );
  }
  if (envLines !== 1 || envWellformed !== 1) {
    const line = `exactly one CLAUDE_CODE_OAUTH_TOKEN=${CLAUDE_TOKEN_PREFIX}… line`;
    return warning(`expected ${line}`, `Edit ${envPath} so it holds ${line}`);
  }
  return finding('claude-auth', {
    status: 'pass',
    detail: 'Token present; validated when remote flows arrive',
  });
}

export function checkSleepSettings({
  unameS,
  sleepValue,
  sleepPrevented,
}: Pick<ProbeRecord, 'unameS' | 'sleepValue' | 'sleepPrevented'>): PreflightFinding {
  if (unameS !== 'Darwin') return skippedFinding('sleep-settings', 'Only checked on macOS');
  if (sleepPrevented) return finding('sleep-settings', { status: 'pass', detail: 'Sleep is prevented' });
  if (sleepValue === '0') return finding('sleep-settings', { status: 'pass', detail: 'Sleep is off' });
  return finding('sleep-settings', {
    status: 'warn',
    detail: sleepValue
      ? `The machine sleeps after ${sleepValue} min idle`
      : 'Could not read the sleep setting',
    fix: 'sudo pmset -a sleep 0',
  });
}

export function checkRepoRootTcc(remoteRoot: string, home: string | null): PreflightFinding {
  const place = relativeToHome(remoteRoot, home);
  const closed = TCC_DIRS.find((folder) => place === folder || place?.startsWith(`${folder}/`));
  if (!closed) return finding('repo-root-tcc', { status: 'pass', detail: remoteRoot });
  return finding('repo-root-tcc', {
    status: 'fail',
    detail: `${remoteRoot} is inside ~/${closed}, which macOS privacy protection blocks for background work`,
    fix: 'Use a workspace folder outside Desktop, Documents, Downloads and iCloud Drive',
  });
}

export function checkDiskFree({ diskFreeKb }: Pick<ProbeRecord, 'diskFreeKb'>): PreflightFinding {
  if (diskFreeKb === null) {
    return finding('disk-free', { status: 'warn', detail: 'Could not read free disk space' });
  }
  const detail = `${(diskFreeKb / (1024 * 1024)).toFixed(1)} GiB free`;
  if (diskFreeKb < DISK_FAIL_BELOW_KB) {
    const fix = 'Free up disk space (at least 2 GiB)';
    return { ...finding('disk-free', { status: 'fail', detail, fix }), tierImpact: 'blocks-full' };
  }
  if (diskFreeKb < DISK_WARN_BELOW_KB) {
    const fix = 'Free up disk space (10 GiB or more recommended)';
    return finding('disk-free', { status: 'warn', detail, fix });
  }
  return finding('disk-free', { status: 'pass', detail });
}

/** The path below the home folder, "" for the folder itself, or null outside of it. */
export function relativeToHome(root: string, home: string | null): string | null {
  if (root === '~') return '';
  if (root.startsWith('~/')) return root.slice(2);
  const folder = home?.replace(/\/+$/, '');
  if (folder === undefined) return null;
  if (root === folder) return '';
  return root.startsWith(`${folder}/`) ? root.slice(folder.length + 1) : null;
}

export function majorVersion(version: string | null): number | null {
  const [, digits] = /^v?(\d+)/.exec(version ?? '') ?? [];
  return digits === undefined ? null : Number(digits);
}

/** Over ssh there are only command-line tools so far. */
export function runtimesFrom(probe: ProbeRecord | null): PreflightRuntimes {
  return {
    claudeSdk: false,
    codexSdk: false,
    claudeCli: Boolean(probe?.claudePath),
    codexCli: Boolean(probe?.codexPath),
  };
}
