/** Asks the user's login shell which PATH it sets up. macOS and Linux only. */
import { type ChildProcess, spawn } from 'node:child_process';
import { closeSync, existsSync, fstatSync, mkdtempSync, openSync, readSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

// The answer stands between two marks, because start-up files print greetings and hints of their own.
const MARK = '__HALVORAN_PATH__';

// An external program prints it: the shells' own commands disagree, and fish keeps PATH as a list.
const PRINT_PATH = `/bin/sh -c 'printf "${MARK}%s${MARK}" "$PATH"'`;

/**
 * A login bash passes over .bashrc, where the PATH of most terminals comes from. On many systems the file that it does
 * read reads .bashrc in turn, on some only in a terminal. Version managers take long, so it is not read twice: where it
 * is named, a trap tells of the first command in it. Files that bash reads by itself would come before any trap.
 */
const START_BASH = `
[ -r /etc/profile ] && . /etc/profile
for profile in ~/.bash_profile ~/.bash_login ~/.profile; do [ -r "$profile" ] && break; done
grep -qs '[.]bashrc' "$profile" && set -T &&
trap '[[ "\${BASH_SOURCE[*]} " == */.bashrc\\ * ]] && HAS_READ_BASHRC=1 && trap - DEBUG && set +T' DEBUG
[ -r "$profile" ] && . "$profile"
trap - DEBUG; set +T
[ -z "$HAS_READ_BASHRC" ] && [ -r ~/.bashrc ] && . ~/.bashrc
`;

/** How often somebody looks for the answer. A shell that cleans up at its end has long given it. */
const LOOK_EVERY_MS = 20;
const ENDING_S = 20;
const CLEANING_UP_S = 3;

/** The shell the user has chosen, or the usual one of the platform. */
export function userShell(): string {
  const usual = process.platform === 'darwin' ? ['/bin/zsh', '/bin/bash'] : ['/bin/bash'];
  return [process.env.SHELL, ...usual].find((shell) => shell && existsSync(shell)) ?? '/bin/sh';
}

/** Null when the shell gives no answer in time. */
export async function askLoginShell(timeoutMs: number): Promise<string | null> {
  const shell = userShell();
  const output = openNamelessFile();
  const probe = spawn(shell, probeArguments(shell), {
    // Without our marker: what start-up files leave running, such as a key agent, is the user's.
    env: process.env,
    // A session of its own has no terminal that a start-up file could ask questions on.
    detached: true,
    // Unlike a pipe, a file also takes what start-up files print once this program has ended, and they can finish.
    stdio: ['ignore', output, 'ignore'],
  });
  const ended = new Promise<'ended'>((resolve) => {
    for (const end of ['exit', 'error']) probe.on(end, () => resolve('ended'));
  });
  const watcher = probe.pid ? watchOver(probe) : undefined;
  const limit = wait(timeoutMs, 'overdue' as const, { ref: false });
  let state: 'running' | 'ended' | 'overdue';
  let answer: string | null;
  do {
    state = await Promise.race([ended, limit, wait(LOOK_EVERY_MS, 'running' as const)]);
    answer = readAnswer(readWhole(output));
  } while (state === 'running' && !answer);
  closeSync(output);
  if (state !== 'ended') watcher?.stdin?.end(answer ? '\n' : '');
  if (state === 'ended' || answer) void ended.then(() => watcher && endGroup(watcher));
  return answer;
}

/** Whatever a shell waits for, such as `sleep`, would go on without it. */
function endGroup({ pid }: ChildProcess): void {
  try {
    if (pid) process.kill(-pid);
  } catch {
    // It has ended by itself.
  }
}

function probeArguments(shell: string): string[] {
  const start = ['-l', '-i', '-c'];
  return basename(shell) === 'bash'
    ? ['--noprofile', '--norc', ...start, START_BASH + PRINT_PATH]
    : [...start, PRINT_PATH];
}

function openNamelessFile(): number {
  const folder = mkdtempSync(join(tmpdir(), 'halvoran-'));
  const file = openSync(join(folder, 'output'), 'w+');
  rmSync(folder, { recursive: true });
  return file;
}

/** From its beginning, wherever whoever wrote it stands now. */
function readWhole(file: number): string {
  const content = Buffer.alloc(fstatSync(file).size);
  readSync(file, content, 0, content.length, 0);
  return content.toString('utf8');
}

function readAnswer(printed: string): string | null {
  const [, answer, rest] = printed.split(MARK);
  return answer && rest !== undefined ? answer : null;
}

/**
 * Waits until its standard input ends, which it also does when this program is killed, and then ends the shell as a
 * terminal that closes does. Start-up files hold locks, and take them away when they may clean up. One that has given
 * its answer, for which it gets a line, has time to end by itself.
 */
function watchOver({ pid }: ChildProcess): ChildProcess {
  const group = `-- -${pid}`;
  // One signal alone at first: a second would end the cleaning up.
  const end = `kill -s HUP ${group} && sleep ${CLEANING_UP_S} && kill -s KILL ${group}`;
  const script = `read _ && sleep ${ENDING_S}; ${end}`;
  // Ctrl-C must not reach it, for then the shell would stay.
  return spawn('/bin/sh', ['-c', script], { detached: true, stdio: ['pipe', 'ignore', 'ignore'] });
}
