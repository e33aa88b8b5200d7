/** Where memory goes: that of a process and of all that it started. */
import { closeSync, openSync, readdirSync, readFileSync, readSync } from 'node:fs';

const PAGE_BYTES = 4096;
const ENTRY_BYTES = 8;
/** In the highest byte of a page's entry. */
const IS_PRESENT_FILE_PAGE = 0b1010_0000;

export interface RunningProcess {
  pid: number;
  parent: number;
  command: string;
}

/** Everything that this process has started, and what that has started. */
export function startedProcesses(): RunningProcess[] {
  const all = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((pid) => readProcess(Number(pid)));
  const family = new Set([process.pid]);
  for (let size = 0; size !== family.size; ) {
    size = family.size;
    for (const { pid, parent } of all) if (family.has(parent)) family.add(pid);
  }
  family.delete(process.pid);
  return all.filter(({ pid }) => family.has(pid));
}

/** In MB. */
export interface Memory {
  /** What the processes have written themselves. */
  own: number;
  /** Files that they have mapped, such as their executables. Each page counts once, whoever else uses it. */
  files: number;
}

export function memoryOf(processes: readonly RunningProcess[]): Memory {
  const filePages = new Set<string>();
  let own = 0;
  for (const { pid } of processes) {
    try {
      own += readOwnMemory(pid);
      for (const page of readFilePages(pid)) filePages.add(page);
    } catch {
      // It has ended.
    }
  }
  return { own, files: (filePages.size * PAGE_BYTES) / 2 ** 20 };
}

export function grownBy(before: Memory, after: Memory): Memory {
  return { own: after.own - before.own, files: after.files - before.files };
}

function readOwnMemory(pid: number): number {
  const shares = readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8');
  const sizes = [...shares.matchAll(/^Pss_(?:Anon|Shmem):\s+(\d+)/gm)];
  return sizes.reduce((sum, [, size]) => sum + Number(size), 0) / 1024;
}

/** The pages that a process has in memory of files on disk. What it has changed in them is its own. */
function* readFilePages(pid: number): Iterable<string> {
  const map = openSync(`/proc/${pid}/pagemap`, 'r');
  try {
    const ranges = readFileSync(`/proc/${pid}/maps`, 'utf8').matchAll(
      /^(\w+)-(\w+) \S+ (\w+) (\S+ [1-9]\d*)\b(?! +(?:\/memfd:|\/dev\/|\/SYSV))/gm,
    );
    for (const [, start = '', end = '', offset = '', file] of ranges) {
      const first = pageAt(start);
      const count = pageAt(end) - first;
      const firstInFile = pageAt(offset);
      const entries = Buffer.alloc(count * ENTRY_BYTES);
      readSync(map, entries, 0, entries.length, first * ENTRY_BYTES);
      for (let page = 0; page < count; page++) {
        const isOfFile =
          (entries.readUInt8((page + 1) * ENTRY_BYTES - 1) & IS_PRESENT_FILE_PAGE) === IS_PRESENT_FILE_PAGE;
        if (isOfFile) yield `${file} ${firstInFile + page}`;
      }
    }
  } finally {
    closeSync(map);
  }
}

/** The number of the page that begins at an address, written in hexadecimal. */
function pageAt(address: string): number {
  return Number.parseInt(address, 16) / PAGE_BYTES;
}

function readProcess(pid: number): RunningProcess[] {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8').replace(/^.*\) /, '');
    const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').trim();
    return [{ pid, parent: Number(stat.split(' ')[1]), command }];
  } catch {
    return []; // it has ended
  }
}
