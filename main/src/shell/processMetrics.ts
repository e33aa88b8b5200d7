import { execFile } from 'node:child_process';
import { cpus } from 'node:os';
import type { DevToolsSession } from './devToolsPipe';

/** One process of the program or of its browser. */
export interface ProcessMetric {
  pid: number;
  type: string;
  /** Share of the whole machine since the last reading, 0 to 100. */
  cpuPercent: number;
  workingSetKb: number;
}

/** Reads what the program's own processes use. The first reading counts from a process's start. */
export class ProcessMeter {
  private readonly lastReadings = new Map<number, { cpuSeconds: number; at: number }>();

  async read(browser: DevToolsSession): Promise<ProcessMetric[]> {
    const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
    const { user, system } = process.cpuUsage();
    const processes = [{ type: 'main', id: process.pid, cpuTime: (user + system) / 1e6 }, ...processInfo];
    const memory = await readWorkingSets(processes.map(({ id }) => id));
    for (const pid of this.lastReadings.keys()) {
      if (!processes.some(({ id }) => id === pid)) this.lastReadings.delete(pid);
    }
    return processes.map(({ type, id, cpuTime }) => ({
      pid: id,
      type,
      cpuPercent: this.shareSinceLastReading(id, cpuTime),
      workingSetKb: memory.get(id) ?? 0,
    }));
  }

  private shareSinceLastReading(pid: number, cpuSeconds: number): number {
    const at = performance.now() / 1000;
    const last = this.lastReadings.get(pid) ?? { cpuSeconds: 0, at: 0 };
    this.lastReadings.set(pid, { cpuSeconds, at });
    return (100 * (cpuSeconds - last.cpuSeconds)) / ((at - last.at) * cpus().length);
  }
}

/** In kilobytes, by process id. A process that has just ended is left out. */
function readWorkingSets(pids: number[]): Promise<Map<number, number>> {
  const [command, args, line] =
    process.platform === 'win32'
      ? // "name","pid","session","number","12,345 K"
        (['tasklist', ['/fo', 'csv', '/nh'], /^"[^"]*","(\d+)",.*"([\d.,\s]+) K"/] as const)
      : (['ps', ['-o', 'pid=,rss=', '-p', pids.join()], /^\s*(\d+)\s+(\d+)/] as const);
  return new Promise((resolve) => {
    execFile(command, args, { windowsHide: true }, (_, stdout) => {
      const rows = stdout.split('\n').flatMap((text) => {
        const [, pid, kilobytes = ''] = line.exec(text) ?? [];
        return pid ? [[Number(pid), Number(kilobytes.replace(/\D/g, ''))] as const] : [];
      });
      resolve(new Map(rows));
    });
  });
}
