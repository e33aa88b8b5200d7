/**
 * Ends a process together with everything it started.
 *
 * Children that are ended as a tree start as leaders of a process group of their own on macOS and Linux
 * (`detached: true`), and without one on Windows, where `taskkill` follows the parents.
 */
import { execFile, execFileSync, spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { collectDescendantPidsAsync, isSignalable, runShellLine } from './processListing';

const DEFAULT_GRACE_MS = 5_000;
const DEFAULT_POLL_INTERVAL_MS = 50;
/** A killed process takes a moment to disappear. */
const SETTLE_MS = 1_000;

type SendSignal = (pid: number, signal: NodeJS.Signals) => void;

/** "failed" leaves the caller something to try: the direct child itself. */
export type TreeSignalOutcome = 'signaled' | 'gone' | 'failed';

export interface SignalTreeOptions {
  platform?: NodeJS.Platform;
  sendSignal?: SendSignal;
  killWindows?: (pid: number) => unknown;
  /** "sync" has ended the tree when `signalTree` returns. */
  windowsKill?: 'async' | 'sync';
}

export interface KillTreeOptions {
  platform?: NodeJS.Platform;
  /** What the caller has listed below the root. Never changed. */
  descendantPids?: readonly number[];
  listDescendants?: (rootPid: number) => Promise<number[]>;
  isPidAlive?: (pid: number) => boolean;
  sendSignal?: SendSignal;
  /** Runs one shell line and answers what it printed. */
  execCommand?: (command: string) => Promise<string>;
  killWindows?: (pid: number) => Promise<unknown>;
  /** "fixed" waits the whole grace without looking; otherwise it ends as soon as the tree is gone. */
  graceMode?: 'probe' | 'fixed';
  graceMs?: number;
  pollIntervalMs?: number;
  /**
   * How to find the process group. "root" reaches only a group that the root itself leads: for a process that may
   * share its group with others. "enumerate" also ends the group's members one by one.
   */
  posixGroupMode?: 'lookup' | 'root' | 'enumerate';
}

/** Signals the group that `pid` leads. On Windows the whole tree is ended, whatever the signal. */
export function signalTree(
  pid: number,
  signal: NodeJS.Signals,
  options: SignalTreeOptions = {},
): TreeSignalOutcome {
  const { platform = process.platform, sendSignal = process.kill, windowsKill } = options;
  if (!isSignalable(pid)) return 'failed';
  if (platform === 'win32') {
    const { killWindows = windowsKill === 'sync' ? killPidSync : killWindowsTree } = options;
    void killWindows(pid);
    return 'signaled';
  }
  if (pid === ownGroupId()) return 'failed';
  try {
    sendSignal(-pid, signal);
    return 'signaled';
  } catch (error) {
    return isNoSuchProcess(error) ? 'gone' : 'failed';
  }
}

/** Never rejects: the process may have ended by itself. */
export function killWindowsTree(pid: number): Promise<void> {
  return new Promise((resolve) => {
    execFile('taskkill', taskkillArgs(pid), { windowsHide: true }, () => resolve());
  });
}

/**
 * Asks the tree to end, waits, and ends by force what is left. Resolves to whether it has stopped, as far as can be
 * told; never rejects.
 */
export async function killTree(rootPid: number, options: KillTreeOptions = {}): Promise<boolean> {
  const { platform = process.platform, isPidAlive = isAlive, killWindows = killWindowsTree } = options;
  if (!isSignalable(rootPid)) return false;
  if (platform !== 'win32') return killPosixTree(rootPid, options);
  await killWindows(rootPid);
  return !isPidAlive(rootPid);
}

/** Ends the tree by force, without asking or looking first. */
export async function killTreeImmediate(pid: number): Promise<void> {
  if (!isSignalable(pid)) return;
  if (process.platform === 'win32') return killWindowsTree(pid);
  const descendants = await collectDescendantPidsAsync(pid);
  for (const target of [pid, ...descendants]) quietly(() => process.kill(target, 'SIGKILL'));
  // What was started while the list was made.
  const group = isForeignGroup(pid, pid) ? `kill -9 -${pid}; ` : '';
  await runShellLine(`{ ${group}pkill -9 -P ${[pid, ...descendants].join(',')}; } 2>/dev/null || true`);
}

/** Asks these processes to end, without looking for others, and ends by force what is left. */
export async function endProcesses(pids: readonly number[], graceMs: number): Promise<void> {
  const targets = pids.filter(isSignalable);
  for (const pid of targets) quietly(() => process.kill(pid, 'SIGTERM'));
  const haveEnded = () => !targets.some(isAlive);
  if (await holdsWithin(graceMs, DEFAULT_POLL_INTERVAL_MS, haveEnded)) return;
  for (const pid of targets) quietly(() => process.kill(pid, 'SIGKILL'));
}

async function killPosixTree(rootPid: number, options: KillTreeOptions): Promise<boolean> {
  const {
    listDescendants = collectDescendantPidsAsync,
    isPidAlive = isAlive,
    sendSignal = process.kill,
    execCommand = runShellLine,
    graceMode = 'probe',
    graceMs = DEFAULT_GRACE_MS,
    pollIntervalMs = DEFAULT_POLL_INTERVAL_MS,
    posixGroupMode = 'lookup',
  } = options;
  const attempt = (command: string) => execCommand(command).catch(() => '');
  // Listed before the first signal: the children of a process that has ended can no longer be found.
  const listed = options.descendantPids ?? (await listDescendants(rootPid).catch(() => []));
  const descendants = listed.filter(isSignalable);

  let groupId = rootPid;
  if (posixGroupMode === 'enumerate') {
    const members = await listGroup(rootPid, execCommand);
    groupId = members.groupId;
    descendants.push(...members.pids.filter((pid) => pid !== rootPid && !descendants.includes(pid)));
  }
  quietly(() => sendSignal(rootPid, 'SIGTERM'));
  if (posixGroupMode === 'lookup') {
    const answer = await attempt(`ps -o pgid= -p ${rootPid} 2>/dev/null || echo ""`);
    groupId = readPid(answer) ?? rootPid;
  }
  const hasOwnGroup = isForeignGroup(groupId, rootPid);
  if (hasOwnGroup) await attempt(`kill -TERM -${groupId}`);
  else for (const pid of descendants) await attempt(`kill -TERM ${pid}`);

  const rootAndGroup = hasOwnGroup ? [rootPid, -groupId] : [rootPid];
  const isGone = (pids: readonly number[]) => !pids.some(isPidAlive);
  const endedInTime =
    graceMode === 'fixed'
      ? await wait(graceMs, true)
      : await holdsWithin(graceMs, pollIntervalMs, () => isGone(rootAndGroup));

  // Also when all seems gone: some may have left the group, or outlived the root.
  quietly(() => sendSignal(rootPid, 'SIGKILL'));
  if (hasOwnGroup) await attempt(`kill -9 -${groupId}`);
  for (const pid of descendants) await attempt(`kill -9 ${pid}`);
  await attempt(`pkill -9 -P ${rootPid}`);

  if (graceMode === 'fixed') return true;
  const unconfirmed = endedInTime ? descendants : [rootPid, ...descendants];
  return holdsWithin(SETTLE_MS, pollIntervalMs, () => isGone(unconfirmed));
}

/** The root's process group with its members, or the root's own number and none when it cannot be found. */
async function listGroup(
  rootPid: number,
  execCommand: (command: string) => Promise<string>,
): Promise<{ groupId: number; pids: number[] }> {
  try {
    const groupId = readPid(await execCommand(`ps -o pgid= -p ${rootPid}`));
    if (!groupId) throw new Error(`Process ${rootPid} is in no group`);
    if (!isForeignGroup(groupId, rootPid)) return { groupId, pids: [] };
    // Linux takes the number for a session, which may hold other groups, so the lines say their group.
    const members = `ps -o pid= -g ${groupId} -o pgid= | awk '$2 == ${groupId} { print $1 }'`;
    const printed = await execCommand(members).catch(() => '');
    return { groupId, pids: printed.split('\n').map(Number).filter(isSignalable) };
  } catch (error) {
    console.warn('Could not resolve the process group', error);
    return { groupId: rootPid, pids: [] };
  }
}

/**
 * Whether a group may be signalled as a whole. A child that leads no group shares this program's own, and in a
 * container the lookup may answer 0 or 1, which stand for everything the user runs.
 */
function isForeignGroup(groupId: number, rootPid: number): boolean {
  if (!isSignalable(groupId)) return false;
  const own = ownGroupId();
  return own === undefined ? groupId === rootPid : groupId !== own;
}

let ownGroup: number | undefined;

/** The process group of this program; undefined when it cannot be found out. */
function ownGroupId(): number | undefined {
  try {
    ownGroup ??= readPid(
      execFileSync('ps', ['-o', 'pgid=', '-p', String(process.pid)], { encoding: 'utf8' }),
    );
  } catch {
    // Without `ps` a foreign group cannot be looked up either.
  }
  return ownGroup;
}

function readPid(printed: string): number | undefined {
  const pid = Number.parseInt(printed.trim(), 10);
  return Number.isNaN(pid) ? undefined : pid;
}

async function holdsWithin(limitMs: number, intervalMs: number, holds: () => boolean): Promise<boolean> {
  const deadline = Date.now() + limitMs;
  while (!holds()) {
    if (Date.now() >= deadline) return false;
    await wait(intervalMs);
  }
  return true;
}

export function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
  } catch (error) {
    return !isNoSuchProcess(error); // somebody else's process is alive too
  }
  return !isZombie(pid);
}

/** Where nobody asks how an orphan ended, as in many containers, its entry stays in the process table. */
function isZombie(pid: number): boolean {
  if (process.platform !== 'linux') return false;
  try {
    return /\) Z [^)]*$/.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    return false;
  }
}

function isNoSuchProcess(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'ESRCH';
}

function killPidSync(pid: number): void {
  spawnSync('taskkill', taskkillArgs(pid), { windowsHide: true, stdio: 'ignore' });
}

function taskkillArgs(pid: number): string[] {
  return ['/T', '/F', '/PID', String(pid)];
}

/** For signals to processes that may be gone. */
function quietly(send: () => unknown): void {
  try {
    send();
  } catch {
    // It ended by itself.
  }
}
