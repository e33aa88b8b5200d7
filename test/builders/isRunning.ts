import { readFileSync } from 'node:fs';

/** Whether the process still runs. One that has ended may be listed for seconds, until somebody asks how it ended. */
export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return process.platform !== 'linux' || !/\) [ZX] /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    return false;
  }
}
