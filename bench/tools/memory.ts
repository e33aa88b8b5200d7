/** Where memory goes: that of a process and of all that it started. */
import { readdirSync, readFileSync } from 'node:fs';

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

/** In MB, without what lies in files: each other browser on the machine would share that, and change the result. */
export function memoryOf(processes: readonly RunningProcess[]): number {
  return processes
    .map(({ pid }) => {
      try {
        const shares = readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8');
        const sizes = [...shares.matchAll(/^Pss_(?:Anon|Shmem):\s+(\d+)/gm)];
        return sizes.reduce((sum, [, size]) => sum + Number(size), 0) / 1024;
      } catch {
        return 0; // it has ended
      }
    })
    .reduce((sum, size) => sum + size, 0);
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
