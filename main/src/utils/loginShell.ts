/** Asks the user's login shell which PATH it sets up. macOS and Linux only. */
import { type SpawnSyncOptions, spawn, spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { basename } from 'node:path';

// The answer stands between two marks, because start-up files print greetings and hints of their own.
const MARK = '__HALVORAN_PATH__';

// An external program prints it: the shells' own commands disagree, and fish keeps PATH as a list.
const PRINT_PATH = `/bin/sh -c 'printf "${MARK}%s${MARK}" "$PATH"'`;

/** The shell the user has chosen, or the usual one of the platform. */
export function userShell(): string {
  const usual = process.platform === 'darwin' ? ['/bin/zsh', '/bin/bash'] : ['/bin/bash'];
  return [process.env.SHELL, ...usual].find((shell) => shell && existsSync(shell)) ?? '/bin/sh';
}

/** Null when the shell gives no answer in time. Blocks the whole program meanwhile. */
export function askLoginShellSync(timeoutMs: number): string | null {
  const shell = userShell();
  const options: SpawnSyncOptions & { detached: boolean } = {
    ...probeOptions(),
    encoding: 'utf8',
    timeout: timeoutMs,
    killSignal: 'SIGKILL', // interactive shells ignore the polite one
  };
  const { pid, stdout, error } = spawnSync(shell, probeArguments(shell), options);
  if (error) endGroup(pid);
  return readAnswer(String(stdout ?? ''));
}

/** The same question without blocking. */
export function askLoginShell(timeoutMs: number): Promise<string | null> {
  const shell = userShell();
  return new Promise((resolve) => {
    const probe = spawn(shell, probeArguments(shell), probeOptions());
    const overdue = setTimeout(() => endGroup(probe.pid), timeoutMs);
    let printed = '';
    probe.stdout?.setEncoding('utf8').on('data', (text: string) => {
      printed += text;
      const answer = readAnswer(printed);
      // What a start-up file left running may hold the stream open for ever.
      if (answer) resolve(answer);
    });
    probe.on('error', () => resolve(null));
    probe.on('exit', () => clearTimeout(overdue));
    probe.on('close', () => resolve(readAnswer(printed)));
  });
}

function probeArguments(shell: string): string[] {
  // A login bash passes over .bashrc, where the PATH of most terminals comes from.
  const readStartFile = basename(shell) === 'bash' ? '[ -r ~/.bashrc ] && . ~/.bashrc\n' : '';
  return ['-l', '-i', '-c', readStartFile + PRINT_PATH];
}

function probeOptions() {
  return {
    // Without our marker: what start-up files leave running, such as a key agent, is the user's.
    env: process.env,
    // A session of its own has no terminal that a start-up file could ask questions on.
    detached: true,
    stdio: ['ignore', 'pipe', 'ignore'] as ['ignore', 'pipe', 'ignore'],
  };
}

function readAnswer(printed: string): string | null {
  const [, answer, rest] = printed.split(MARK);
  return answer && rest !== undefined ? answer : null;
}

function endGroup(pid: number | undefined): void {
  if (!pid) return;
  try {
    process.kill(-pid, 'SIGKILL');
  } catch {
    // It ended by itself.
  }
}
