/** Whether `claude` is installed and the user is signed in to it. Neither question fails, nor reads a secret. */
import { execFile } from 'node:child_process';
import { readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join } from 'node:path';
import { runToolCapture } from './commandRunner';
import { isExecutableFile } from './executables';
import { findExecutableInPath, shellPathKnown } from './shellPath';
import type { WindowsInvocation } from './windowsCommandLine';
import { isWindowsShellShim, planWindowsShimVersionProbes } from './windowsShim';

const VERSION_TIMEOUT_MS = 5_000;
const KEYCHAIN_TIMEOUT_MS = 3_000;
const KEYCHAIN_SERVICE = 'Claude Code-credentials';

export interface ClaudeBinaryProbe {
  found: boolean;
  path: string | null;
  /** Null also for a tool that was found and does not run. */
  version: string | null;
}

export interface ClaudeCredentialProbe {
  found: boolean;
  source: 'keychain' | 'credentialsFile' | 'claudeConfig' | 'env' | null;
  /** The address or name of the account, for people to read. */
  account: string | null;
}

/** What the search for a sign-in asks of the machine. */
export interface ClaudeCredentialMachine {
  platform: NodeJS.Platform;
  homeDir: () => string;
  env: Readonly<Record<string, string | undefined>>;
  /** Runs a program and answers whether it ended with 0. Its output is not read. */
  succeeds: (program: string, args: string[]) => Promise<boolean>;
}

const NO_CREDENTIALS: ClaudeCredentialProbe = { found: false, source: null, account: null };

const thisMachine: ClaudeCredentialMachine = {
  platform: process.platform,
  homeDir: homedir,
  env: process.env,
  succeeds: (program, args) =>
    new Promise((resolve) => {
      execFile(program, args, { timeout: KEYCHAIN_TIMEOUT_MS, windowsHide: true }, (error) =>
        resolve(!error),
      );
    }),
};

/** A configured path counts alone; without one, `claude` is looked up on the login shell's PATH. */
export async function detectClaudeBinary(configuredPath?: string): Promise<ClaudeBinaryProbe> {
  await shellPathKnown();
  const wanted = configuredPath || 'claude';
  const path = isAbsolute(wanted) ? wanted : findExecutableInPath(wanted);
  if (!path || !isExecutableFile(path)) return { found: false, path: null, version: null };
  return { found: true, path, version: await readVersion(path) };
}

/** The first sign of a login wins. Only its presence is looked at. */
export async function detectClaudeCredentials(
  replaced: Partial<ClaudeCredentialMachine> = {},
): Promise<ClaudeCredentialProbe> {
  const machine = { ...thisMachine, ...replaced };
  try {
    const homeDir = machine.homeDir();
    const login = probeClaudeConfig(homeDir);
    const account = login?.account ?? null;
    if (await probeKeychain(machine)) return { found: true, source: 'keychain', account };
    if (hasContent(join(homeDir, '.claude/.credentials.json'))) {
      return { found: true, source: 'credentialsFile', account };
    }
    if (login) return login;
    return machine.env.ANTHROPIC_API_KEY ? { found: true, source: 'env', account: null } : NO_CREDENTIALS;
  } catch {
    return NO_CREDENTIALS; // a login that cannot be shown is none
  }
}

/** Whether the macOS keychain has an entry of the tool. The entry's secret is never asked for. */
export async function probeKeychain({
  platform,
  succeeds,
}: Pick<ClaudeCredentialMachine, 'platform' | 'succeeds'> = thisMachine): Promise<boolean> {
  if (platform !== 'darwin') return false;
  try {
    return await succeeds('/usr/bin/security', ['find-generic-password', '-s', KEYCHAIN_SERVICE]);
  } catch {
    return false;
  }
}

/** The login that the tool's own settings file mentions, or null. Reads nothing but names. */
export function probeClaudeConfig(homeDir: string): ClaudeCredentialProbe | null {
  let config: { oauthAccount?: Record<string, unknown> | null; userID?: unknown } | null;
  try {
    config = JSON.parse(readFileSync(join(homeDir, '.claude.json'), 'utf8'));
  } catch {
    return null;
  }
  const { emailAddress, displayName, accountUuid } = config?.oauthAccount ?? {};
  // Files of people who have signed out keep these fields, empty.
  if (![emailAddress, displayName, accountUuid, config?.userID].some(isText)) return null;
  const account = [emailAddress, displayName].find(isText) ?? null;
  return { found: true, source: 'claudeConfig', account };
}

async function readVersion(path: string): Promise<string | null> {
  const direct: WindowsInvocation = { command: path, args: ['--version'], windowsVerbatimArguments: false };
  for (const probe of isWindowsShellShim(path) ? planWindowsShimVersionProbes(path) : [direct]) {
    const { command, args, windowsVerbatimArguments } = probe;
    const options = { timeout: VERSION_TIMEOUT_MS, windowsVerbatimArguments };
    const output = await runToolCapture(command, dirname(path), args, options).catch(() => null);
    if (output) return /\d+(\.\d+)+\S*/.exec(output.stdout)?.[0] ?? null;
  }
  return null;
}

function hasContent(path: string): boolean {
  return (statSync(path, { throwIfNoEntry: false })?.size ?? 0) > 0;
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
