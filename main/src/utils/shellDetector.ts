import { existsSync, statSync } from 'node:fs';
import { basename, win32 } from 'node:path';
import { isExecutableFile } from './executables';
import { userShell } from './loginShell';
import { powerShellArgs, quoteForPowerShell, systemPowerShell, windowsSystemFile } from './powerShell';
import { escapeShellArg } from './shellEscape';

/**
 * Stands after each line in place of POSIX `&&`. `$LASTEXITCODE` is unset until a program has run, so a failed
 * PowerShell command alone would otherwise end with 0.
 */
export const PS_STOP_ON_ERROR = 'if (-not $?) { if ($LASTEXITCODE) { exit $LASTEXITCODE } else { exit 1 } }';

const INTERACTIVE_ARGS: Record<string, string[]> = {
  bash: ['-i'],
  sh: ['-i'],
  zsh: ['-i'],
  fish: ['-i'],
  pwsh: ['-NoLogo'],
  powershell: ['-NoLogo'],
};

export interface ShellInfo {
  path: string;
  name: string;
  /** For an interactive session. */
  args: string[];
}

export interface ShellCommand {
  shell: string;
  args: string[];
}

/** What the search for a Windows shell asks of the machine. */
export interface WindowsShellMachine {
  env: Readonly<Record<string, string | undefined>>;
  exists: (path: string) => boolean;
  isRunnable: (path: string) => boolean;
}

const thisMachine: WindowsShellMachine = {
  env: process.env,
  exists: existsSync,
  // The store puts empty files on the PATH that pass for programs and fail every start.
  isRunnable: (path) => isExecutableFile(path) && statSync(path, { throwIfNoEntry: false })?.size !== 0,
};

/** Which shell terminals open, and how a command line runs where a shell cannot be avoided. */
export class ShellDetector {
  static getDefaultShell(): ShellInfo {
    if (process.platform === 'win32') return ShellDetector.detectWindowsShell();
    const path = userShell();
    return shellAt(path, basename(path));
  }

  static detectWindowsShell({ env, exists, isRunnable } = thisMachine): ShellInfo {
    const installed = win32.join(env.ProgramFiles ?? 'C:\\Program Files', 'PowerShell\\7\\pwsh.exe');
    if (exists(installed)) return shellAt(installed, 'pwsh');
    const folders = (env.PATH ?? '').split(';').filter(Boolean);
    const inPath = folders.map((folder) => win32.join(folder, 'pwsh.exe')).find(isRunnable);
    if (inPath) return shellAt(inPath, 'pwsh');
    if (exists(systemPowerShell())) return shellAt(systemPowerShell(), 'powershell');
    return shellAt(windowsSystemFile('cmd.exe'), 'cmd');
  }

  static getShellArgs(name: string): string[] {
    return [...(INTERACTIVE_ARGS[name] ?? [])];
  }

  /** `cmd.exe` serves terminals only: it understands neither our arguments nor our scripts. */
  static commandShellPath(shell: ShellInfo): string {
    return shell.name === 'cmd' ? systemPowerShell() : shell.path;
  }

  static getShellCommandArgs(command: string): ShellCommand {
    const shell = ShellDetector.getDefaultShell();
    if (process.platform !== 'win32') return { shell: shell.path, args: ['-c', command] };
    return { shell: ShellDetector.commandShellPath(shell), args: powerShellArgs(command) };
  }

  /** A script that sets the variables and runs the lines until one fails. */
  static buildCommandString(
    variables: Readonly<Record<string, string>>,
    lines: readonly string[],
    platform: NodeJS.Platform = process.platform,
  ): string {
    const entries = Object.entries(variables);
    if (platform === 'win32') {
      const assignments = entries.map(([name, value]) => `$env:${name} = ${quoteForPowerShell(value)}`);
      return [...assignments, ...lines.flatMap((line) => [line, PS_STOP_ON_ERROR])].join('\n');
    }
    const exports = entries.map(([name, value]) => `export ${name}=${escapeShellArg(value)}`);
    return [...exports, ...lines].join(' && ');
  }
}

function shellAt(path: string, name: string): ShellInfo {
  return { path, name, args: ShellDetector.getShellArgs(name) };
}
