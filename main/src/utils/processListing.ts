/** Lists the processes of this machine and finds what a process has started. */
import { exec, execFile, execFileSync, execSync } from 'node:child_process';
import { promisify } from 'node:util';
import {
  type PidPpidRow,
  type PsCommandRow,
  type PsGroupRow,
  type PsStatsRow,
  parseEtime,
  parseProcessTable,
  parsePsGroups,
  parsePsOutput,
  parsePsOutputWithCpuMem,
  collectDescendantPids as walkTable,
} from './processes/processTable';
import {
  execWindowsProcessTable,
  WINDOWS_QUERY_LIMITS,
  windowsProcessTableCommand,
} from './processes/winProcessTable';

const LISTING_BUFFER = 16 * 1024 * 1024;

const runFile = promisify(execFile);
const runLine = promisify(exec);

export interface PlatformOption {
  /** That of this machine, unless given. */
  platform?: NodeJS.Platform;
}

export interface WalkOptions<Children> extends PlatformOption {
  /** Answers the direct children of a process. macOS and Linux. */
  posixChildPids?: (pid: number) => Children;
  /** Told of each error that only made the answer shorter. */
  onWalkError?: (error: unknown) => void;
}

export async function listProcessTable({
  platform = process.platform,
}: PlatformOption = {}): Promise<PsCommandRow[]> {
  return parsePsOutput(
    platform === 'win32'
      ? await execWindowsProcessTable('pid-ppid-command')
      : await runPs('pid=,ppid=,command='),
  );
}

export async function listPidPpidTable({
  platform = process.platform,
}: PlatformOption = {}): Promise<PidPpidRow[]> {
  return parseProcessTable(
    platform === 'win32' ? await execWindowsProcessTable('pid-ppid') : await runPs('pid=,ppid='),
  );
}

/** With what each process takes of the machine, and its age. */
export async function listProcessStats({
  platform = process.platform,
}: PlatformOption = {}): Promise<PsStatsRow[]> {
  return parsePsOutputWithCpuMem(
    platform === 'win32'
      ? await execWindowsProcessTable('pid-ppid-cpu-mem-etime-command')
      : await runPs('pid=,ppid=,pcpu=,pmem=,etime=,command='),
  );
}

const AGES_TIMEOUT_MS = 5_000;

/** Seconds since each of these processes started. Leaves out what is not known. Never rejects. */
export async function readProcessAges(pids: readonly number[]): Promise<Map<number, number>> {
  const ages = new Map<number, number>();
  if (pids.length === 0 || process.platform === 'win32') return ages;
  const limits = { timeout: AGES_TIMEOUT_MS, env: psEnv(), encoding: 'utf8' } as const;
  // It fails when none of them exists.
  const { stdout } = await runFile('ps', ['-o', 'pid=,etime=', '-p', pids.join(',')], limits).catch(() => ({
    stdout: '',
  }));
  for (const line of stdout.split('\n')) {
    const [pid = '', etime = ''] = line.trim().split(/\s+/);
    const age = parseEtime(etime);
    if (age !== null) ages.set(Number(pid), age);
  }
  return ages;
}

/** macOS and Linux. Windows has no groups. */
export async function listProcessGroups(): Promise<PsGroupRow[]> {
  // On macOS `ps` does not tell the session. On Linux the name of a terminal may be taken twice, in a container too.
  const session = process.platform === 'darwin' ? 'tty=' : 'sid=';
  return parsePsGroups(await runPs(`pid=,ppid=,pgid=,${session},stat=`));
}

/** Blocks the whole program; on Windows for as long as PowerShell takes to start. */
export function listPidPpidTableSync({ platform = process.platform }: PlatformOption = {}): PidPpidRow[] {
  if (platform !== 'win32') {
    const limits = { maxBuffer: LISTING_BUFFER, env: psEnv() };
    return parseProcessTable(
      execFileSync('ps', ['-axo', 'pid=,ppid='], { ...limits, encoding: 'utf8', windowsHide: true }),
    );
  }
  const { command, args } = windowsProcessTableCommand('pid-ppid');
  return parseProcessTable(execFileSync(command, args, { ...WINDOWS_QUERY_LIMITS, encoding: 'utf8' }));
}

/**
 * Everything the process has started, and what that started: each child before its own children, and those before
 * its next sibling. Never the process itself. Errors only make the answer shorter.
 */
export async function collectDescendantPidsAsync(
  rootPid: number,
  options: WalkOptions<Promise<number[]> | number[]> = {},
): Promise<number[]> {
  const { platform = process.platform, posixChildPids = listChildren, onWalkError = () => {} } = options;
  if (!isPid(rootPid)) return [];
  const orNothing = (error: unknown) => {
    onWalkError(error);
    return [];
  };
  if (platform === 'win32') {
    return listPidPpidTable({ platform }).then((table) => walkTable(rootPid, table), orNothing);
  }
  const walk = walkDown(rootPid);
  let step = walk.next();
  while (!step.done) {
    const parent = step.value;
    step = walk.next(await (async () => posixChildPids(parent))().catch(orNothing));
  }
  return step.value;
}

/** The same for callers that cannot wait. Blocks the whole program. */
export function collectDescendantPids(rootPid: number, options: WalkOptions<number[]> = {}): number[] {
  const { platform = process.platform, posixChildPids = listChildrenSync, onWalkError = () => {} } = options;
  if (!isPid(rootPid)) return [];
  const orNothing = <Item>(list: () => Item[]): Item[] => {
    try {
      return list();
    } catch (error) {
      onWalkError(error);
      return [];
    }
  };
  if (platform === 'win32') {
    return walkTable(
      rootPid,
      orNothing(() => listPidPpidTableSync({ platform })),
    );
  }
  const walk = walkDown(rootPid);
  let step = walk.next();
  while (!step.done) {
    const parent = step.value;
    step = walk.next(orNothing(() => posixChildPids(parent)));
  }
  return step.value;
}

/** Asks for the children of one process after another, and answers all it has seen below the root. */
function* walkDown(rootPid: number): Generator<number, number[], number[]> {
  const seen = new Set([rootPid]);
  function* visit(parent: number): Generator<number, void, number[]> {
    for (const child of yield parent) {
      if (child <= 1 || seen.has(child)) continue;
      seen.add(child);
      yield* visit(child);
    }
  }
  yield* visit(rootPid);
  return [...seen].slice(1);
}

/** The program of a command line; a quoted path stays whole. */
export function firstCommandToken(commandLine: string): string {
  const line = commandLine.trim();
  return /^"([^"]*)"/.exec(line)?.[1] ?? /^\S*/.exec(line)![0];
}

/** Runs a line through the shell and answers what it printed. */
export async function runShellLine(command: string): Promise<string> {
  const { stdout } = await runLine(command, { encoding: 'utf8', windowsHide: true, env: psEnv() });
  return stdout;
}

/** Only such numbers may enter a shell line or be signalled: 0 and below address whole groups, 1 is the system. */
export function isSignalable(pid: number): boolean {
  return Number.isSafeInteger(pid) && pid > 1;
}

function isPid(pid: number): boolean {
  return Number.isSafeInteger(pid) && pid > 0;
}

async function runPs(columns: string): Promise<string> {
  const options = { maxBuffer: LISTING_BUFFER, windowsHide: true, env: psEnv() };
  const { stdout } = await runFile('ps', ['-axo', columns], { ...options, encoding: 'utf8' });
  return stdout;
}

/** `pgrep -P` names the direct children on macOS and Linux alike. */
const childrenQuestion = (pid: number) => `pgrep -P ${pid} 2>/dev/null || true`;

async function listChildren(pid: number): Promise<number[]> {
  return readChildren(pid, await runShellLine(childrenQuestion(pid)));
}

function listChildrenSync(pid: number): number[] {
  return readChildren(pid, execSync(childrenQuestion(pid), { encoding: 'utf8', windowsHide: true }));
}

function readChildren(parent: number, printed: string): number[] {
  const pids = printed.split('\n').map((line) => Number.parseInt(line.trim(), 10));
  return pids.filter((pid) => Number.isInteger(pid) && pid !== parent);
}

/** `ps` cuts its lines at COLUMNS, even when they go into a pipe. */
function psEnv(): NodeJS.ProcessEnv {
  return { ...process.env, COLUMNS: undefined };
}
