import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';
import { assertExecutableFile } from './executables';
import { getShellPath } from './shellPath';

/** Everything the search asks of the machine. */
export interface GitFinderMachine {
  platform: NodeJS.Platform;
  /** That of the searched platform, not of the one this runs on. */
  pathDelimiter: string;
  existsSync: (path: string) => boolean;
  /** Throws when the file cannot be run. */
  accessSync: (path: string) => void;
  /** The login shell's PATH, or null when it cannot be had. */
  shellPath: () => string | null;
  /** The first line of `where git` or `which git`, or null. */
  whereGit: () => string | null;
  homeDir: () => string;
  env: (name: string) => string | undefined;
}

let found: { command: string; onPath: string } | undefined;

/** The git to run: a full path, or "git" for the operating system to look up. Searched for once on each PATH. */
export function resolveGitCommand(): string {
  const onPath = getShellPath();
  if (found?.onPath !== onPath) found = { command: searchForGit(), onPath };
  return found.command;
}

export function clearGitExecutableCache(): void {
  found = undefined;
}

export function searchForGit(replaced: Partial<GitFinderMachine> = {}): string {
  const machine = { ...thisMachine(replaced.platform ?? process.platform), ...replaced };
  const isUsable = (path: string) => machine.existsSync(path) && isRunnable(machine, path);

  const inPath = pathCandidates(machine).find(isUsable);
  if (inPath) {
    console.log(`[GitExeFinder] Found git in PATH: ${inPath}`);
    return inPath;
  }
  if (machine.platform === 'win32') {
    const installed = windowsInstallations(machine).find(isUsable);
    if (installed) {
      console.log(`[GitExeFinder] Found git at: ${installed}`);
      return installed;
    }
    const named = machine.whereGit();
    if (named && machine.existsSync(named)) {
      console.log(`[GitExeFinder] Found git using where: ${named}`);
      return named;
    }
  }
  console.warn('[GitExeFinder] Could not find git executable, falling back to "git"');
  return 'git';
}

function pathCandidates({ platform, pathDelimiter, shellPath, env }: GitFinderMachine): string[] {
  const folders = (shellPath() ?? env('PATH') ?? '').split(pathDelimiter).filter(Boolean);
  return folders.map((folder) =>
    platform === 'win32' ? win32.join(folder, 'git.exe') : posix.join(folder, 'git'),
  );
}

/** The copy in `cmd` is the one that runs without git's own folders on the PATH. */
function windowsInstallations({ env, homeDir }: GitFinderMachine): string[] {
  return [
    win32.join(env('ProgramFiles') ?? 'C:\\Program Files', 'Git\\cmd\\git.exe'),
    win32.join(env('ProgramFiles(x86)') ?? 'C:\\Program Files (x86)', 'Git\\cmd\\git.exe'),
    win32.join(env('LocalAppData') ?? win32.join(homeDir(), 'AppData\\Local'), 'Programs\\Git\\cmd\\git.exe'),
    win32.join(env('USERPROFILE') ?? homeDir(), 'scoop\\apps\\git\\current\\cmd\\git.exe'),
  ];
}

function isRunnable(machine: GitFinderMachine, path: string): boolean {
  try {
    machine.accessSync(path);
    return true;
  } catch {
    return false;
  }
}

function thisMachine(platform: NodeJS.Platform): GitFinderMachine {
  return {
    platform,
    pathDelimiter: platform === 'win32' ? ';' : ':',
    existsSync,
    accessSync: assertExecutableFile,
    shellPath() {
      try {
        return getShellPath();
      } catch (error) {
        console.warn('[GitExeFinder] shell PATH resolution failed; using the inherited PATH:', error);
        return null;
      }
    },
    whereGit() {
      try {
        const lookup = platform === 'win32' ? 'where' : 'which';
        const answer = execFileSync(lookup, ['git'], {
          encoding: 'utf8',
          stdio: ['ignore', 'pipe', 'ignore'],
          windowsHide: true,
        });
        return answer.split(/\r?\n/)[0] || null;
      } catch {
        return null; // not found
      }
    },
    homeDir: homedir,
    env: (name) => process.env[name],
  };
}
