/**
 * The PATH that the user's own shell would have, for every process the program starts. A program started from
 * the desktop inherits a short one that lacks package managers and version managers.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { win32 } from 'node:path';
import { findOnPath } from './executables';
import { askLoginShell } from './loginShell';
import { usualToolFolders } from './toolFolders';

const isWindows = process.platform === 'win32';
const LONGEST_WAIT_MS = 20_000;
const RETRY_AFTER_MS = 60_000;

let readAdditionalPaths: () => readonly string[] = () => [];
/** The login shell's last answer. */
let ofLoginShell: string | undefined;
/** Ends with the first answer, or without one, since the cache was last cleared. */
let known: Promise<void> | undefined;
let path: string | undefined;
/** Milliseconds since the epoch. Only a shell that did not answer is asked again. */
let askAgainAt = Infinity;
let timesCleared = 0;

/** Where the folders come from that the user adds to every PATH. Read again after `clearShellPathCache`. */
export function setAdditionalPathsSource(read: () => readonly string[]): void {
  readAdditionalPaths = read;
}

/**
 * Ends once the login shell has told its PATH, or has taken too long for it. Never rejects. Whatever starts a program of
 * the user, or looks for one, awaits it first; the window never does.
 */
export function shellPathKnown(): Promise<void> {
  known ??= isWindows ? Promise.resolve() : askForPath();
  return known;
}

/** Never fails and never waits. Until `shellPathKnown` has ended, folders that only the login shell knows are missing. */
export function getShellPath(): string {
  void shellPathKnown();
  if (Date.now() >= askAgainAt) void askForPath();
  path ??= isWindows ? assembleOnWindows() : assemble();
  return path;
}

async function askForPath(): Promise<void> {
  const clearedBefore = timesCleared;
  askAgainAt = Infinity;
  const answer = await askLoginShell(LONGEST_WAIT_MS).catch(() => null);
  if (timesCleared !== clearedBefore) return shellPathKnown();
  if (answer) {
    ofLoginShell = answer;
    path = undefined;
  } else {
    askAgainAt = Date.now() + RETRY_AFTER_MS;
    const instead = ofLoginShell ? 'what it told before' : 'the inherited one';
    console.warn(`[ShellPath] The login shell did not tell its PATH; using ${instead}`);
  }
}

export function clearShellPathCache(): void {
  known = undefined;
  path = undefined;
  timesCleared += 1;
  console.log('[ShellPath] PATH cache cleared - will be rebuilt on next access');
}

export function findExecutableInPath(name: string): string | null {
  return findOnPath(name, getShellPath());
}

function assemble(): string {
  const inherited = (process.env.PATH ?? '').split(':');
  return distinct([
    ...(ofLoginShell?.split(':') ?? inherited),
    ...usualToolFolders(),
    ...readAdditionalPaths().map(expandHome),
    ...inherited, // what works in the terminal that started the program works here, too
  ]).join(':');
}

function assembleOnWindows(): string {
  const entries = windowsPathEntries(process.env, readAdditionalPaths(), existsSync);
  console.log(`[ShellPath] Windows PATH assembled (${entries.length} entries)`);
  return entries.join(';');
}

/** Programs inherit the user's PATH on Windows; only the folder of npm's global commands is often missing. */
export function windowsPathEntries(
  env: Readonly<Record<string, string | undefined>>,
  additionalPaths: readonly string[],
  exists: (path: string) => boolean,
): string[] {
  const npmCommands = win32.join(env.APPDATA ?? win32.join(homedir(), 'AppData\\Roaming'), 'npm');
  return distinct([
    ...(env.PATH ?? '').split(';'),
    ...(exists(npmCommands) ? [npmCommands] : []),
    ...additionalPaths.map(expandHome),
  ]);
}

function expandHome(folder: string): string {
  return folder.startsWith('~') ? homedir() + folder.slice(1) : folder;
}

function distinct(entries: readonly string[]): string[] {
  return [...new Set(entries)].filter(Boolean);
}
