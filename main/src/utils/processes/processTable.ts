/**
 * Reads what `ps` prints, and walks the rows. A line that does not fit is skipped: `ps` may leave out a column
 * it does not know and still report success.
 */

export interface PidPpidRow {
  pid: number;
  ppid: number;
}

export interface PsCommandRow extends PidPpidRow {
  /** The whole command line. */
  command: string;
}

export interface PsGroupRow extends PidPpidRow {
  /** The process that began the group. It may have ended since. */
  pgid: number;
  /** The same for all processes of a terminal, unless they have left it. */
  session: string;
}

/** Null where a figure could not be read; it then counts as unknown, never as 0. */
export interface PsStatsRow extends PsCommandRow {
  pcpu: number | null;
  pmem: number | null;
  /** Since the process started. */
  etimeSeconds: number | null;
}

/** `ps -axo pid=,ppid=` */
export function parseProcessTable(stdout: string): PidPpidRow[] {
  return parseLines(stdout, (line) => {
    const [, pid, ppid] = /^(\d+)\s+(\d+)\s*$/.exec(line) ?? [];
    return { pid: Number(pid), ppid: Number(ppid) };
  });
}

/** `ps -axo pid=,ppid=,command=` */
export function parsePsOutput(stdout: string): PsCommandRow[] {
  return parseLines(stdout, (line) => {
    const [, pid, ppid, command = ''] = /^(\d+)\s+(\d+)\s+(.*)$/s.exec(line) ?? [];
    return { pid: Number(pid), ppid: Number(ppid), command };
  });
}

/** `ps -axo pid=,ppid=,pgid=,sid=,stat=`. Leaves out what has ended and is still listed. */
export function parsePsGroups(stdout: string): PsGroupRow[] {
  return parseLines(stdout, (line) => {
    const [, pid, ppid, pgid, session = ''] = /^(\d+)\s+(\d+)\s+(\d+)\s+(\S+)\s+[^Z]/.exec(line) ?? [];
    return { pid: Number(pid), ppid: Number(ppid), pgid: Number(pgid), session };
  });
}

/** `ps -axo pid=,ppid=,pcpu=,pmem=,etime=,command=` */
export function parsePsOutputWithCpuMem(stdout: string): PsStatsRow[] {
  return parseLines(stdout, (line) => {
    const columns = /^(\d+)\s+(\d+)\s+(\S+)\s+(\S+)\s+(\S+)\s+(.*)$/s.exec(line);
    if (!columns) return null;
    const [, pid, ppid, cpu = '', memory = '', age = '', command = ''] = columns;
    // A word from another column: the line has shifted, and nothing in it can be trusted.
    if (![cpu, memory].every((token) => /^[\d.,-]+$/.test(token)) || !/^[\d:.-]+$/.test(age)) return null;
    return {
      pid: Number(pid),
      ppid: Number(ppid),
      pcpu: parsePercentage(cpu),
      pmem: parsePercentage(memory),
      etimeSeconds: parseEtime(age),
      command,
    };
  });
}

/** Reads `mm:ss`, `hh:mm:ss` or `dd-hh:mm:ss` as seconds. An age is never guessed. */
export function parseEtime(raw: string): number | null {
  const fields = /^(?:(?:(\d+)-)?(\d{1,2}):)?(\d{1,2}):(\d{1,2})$/.exec(raw.trim());
  if (!fields) return null;
  const [days, hours, minutes, seconds] = fields.slice(1).map((field) => Number(field ?? 0));
  if (minutes! >= 60 || seconds! >= 60) return null;
  return days! * 86_400 + hours! * 3_600 + minutes! * 60 + seconds!;
}

/**
 * All that the process started, and what that started, without itself. `collectProcessTree` also takes several
 * roots. A process whose parent has ended hangs on process 1, from which nothing is ever followed.
 */
export function collectDescendantPids(rootPid: number, procs: readonly PidPpidRow[]): number[] {
  return [...collectProcessTree([rootPid], procs)].filter((pid) => pid !== rootPid);
}

/** The roots and all their descendants. A root counts although its own row is gone. */
export function collectProcessTree(rootPids: readonly number[], procs: readonly PidPpidRow[]): Set<number> {
  const children = new Map<number, number[]>();
  for (const { pid, ppid } of procs) {
    if (pid <= 1) continue;
    const siblings = children.get(ppid);
    if (siblings) siblings.push(pid);
    else children.set(ppid, [pid]);
  }
  const tree = new Set(rootPids.filter((pid) => pid > 1));
  // A set hands out what is added while it is walked, each member once, so a loop in the table ends too.
  for (const parent of tree) for (const child of children.get(parent) ?? []) tree.add(child);
  return tree;
}

function parseLines<Row extends PidPpidRow>(stdout: string, parse: (line: string) => Row | null): Row[] {
  const rows: Row[] = [];
  for (const line of stdout.split('\n')) {
    const row = parse(line.trimStart());
    if (row && row.pid > 0) rows.push(row); // also leaves out a pid that is no number
  }
  return rows;
}

function parsePercentage(token: string): number | null {
  return /^\d+(\.\d+)?$/.test(token) ? Number(token) : null;
}
