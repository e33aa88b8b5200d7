/**
 * The PATH that the user's own shell would have, for every process the program starts. A program started from
 * the desktop inherits a short one that lacks package managers and version managers.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { win32 } from 'node:path';
import { findOnPath } from './executables';
import { askLoginShell, askLoginShellSync } from './loginShell';
import { usualToolFolders } from './toolFolders';

const isWindows = process.platform === 'win32';
const BLOCKING_TIMEOUT_MS = 5_000;
const BACKGROUND_TIMEOUT_MS = 20_000;
const RETRY_AFTER_MS = 60_000;

interface KnownPath {
  path: string;
  /** When to ask again, in milliseconds since the epoch. Infinity once the shell has answered. */
  askAgainAt: number;
}

let readAdditionalPaths: () => readonly string[] = () => [];
let known: KnownPath | undefined;
let timesCleared = 0;

/** Where the folders come from that the user adds to every PATH. Read again after `clearShellPathCache`. */
export function setAdditionalPathsSource(read: () => readonly string[]): void {
  readAdditionalPaths = read;
}

/**
 * Never fails. The first call may block for seconds, so start-up awaits `loadShellPath` before anything needs it.
 */
export function getShellPath(): string {
  known ??= isWindows ? assembleOnWindows() : assemble(askLoginShellSync(BLOCKING_TIMEOUT_MS));
  if (Date.now() >= known.askAgainAt) {
    known.askAgainAt = Date.now() + RETRY_AFTER_MS;
    void loadShellPath();
  }
  return known.path;
}

/** Asks the login shell without blocking and keeps its answer. Never rejects. */
export async function loadShellPath(): Promise<void> {
  if (isWindows) return void getShellPath();
  const clearedBefore = timesCleared;
  const answer = await askLoginShell(BACKGROUND_TIMEOUT_MS);
  const isStale = timesCleared !== clearedBefore;
  if (!isStale && (answer || !known)) known = assemble(answer);
}

export function clearShellPathCache(): void {
  known = undefined;
  timesCleared += 1;
  console.log('[ShellPath] PATH cache cleared - will be rebuilt on next access');
}

export function findExecutableInPath(name: string): string | null {
  return findOnPath(name, getShellPath());
}

function assemble(answer: string | null): KnownPath {
  if (!answer) console.warn('[ShellPath] The login shell did not tell its PATH; using the inherited one');
  const entries = distinct([
    ...(answer ?? process.env.PATH ?? '').split(':'),
    ...usualToolFolders(),
    ...readAdditionalPaths().map(expandHome),
    // What works in the terminal that started the program works here, too.
    ...(process.env.PATH ?? '').split(':'),
  ]);
  return { path: entries.join(':'), askAgainAt: answer ? Infinity : Date.now() + RETRY_AFTER_MS };
}

function assembleOnWindows(): KnownPath {
  const entries = windowsPathEntries(process.env, readAdditionalPaths(), existsSync);
  console.log(`[ShellPath] Windows PATH assembled (${entries.length} entries)`);
  return { path: entries.join(';'), askAgainAt: Infinity };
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
