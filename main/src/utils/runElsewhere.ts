/**
 * Lets a small process start the tools that this one wants to run. To start a child the system copies the tables of
 * all memory that the parent uses: here that is much, and everything else would stand still for it each time.
 */
import { type ChildProcess, fork } from 'node:child_process';
import type { RunEnd, ToolRun } from './captureRun';
import { hostApplication } from './hostApplication';
import { killTree } from './processTree';
import { withoutSpawnMarker } from './spawnMarker';

/** Without a run, the one of this id is to end. */
export interface RunRequest {
  id: number;
  run?: ToolRun;
}

export interface RunAnswer {
  id: number;
  end: RunEnd;
}

type Settle = (end: RunEnd) => void;

export class ToolRunner {
  private readonly waiting = new Map<number, Settle>();
  private readonly child: ChildProcess;
  private lastId = 0;

  /** `script` is the built toolRunner.ts. */
  constructor(script: string) {
    this.child = fork(script, {
      env: { ...withoutSpawnMarker(process.env), ...hostApplication()?.runAsScriptEnv },
      execArgv: [],
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      // Ctrl-C in a terminal must not cut git off in the middle of a merge, and what runs there can be ended together.
      detached: process.platform !== 'win32',
    });
    this.child.on('message', ({ id, end }: RunAnswer) => this.settle(id, end));
    const end = () => void this.end();
    this.child.on('error', end).on('disconnect', end);
    this.child.unref();
    this.child.channel?.unref();
  }

  get isAlive(): boolean {
    return this.child.connected;
  }

  get pid(): number {
    return this.child.pid ?? process.pid;
  }

  run(run: ToolRun, signal?: AbortSignal): Promise<RunEnd> {
    const id = ++this.lastId;
    return new Promise((resolve, reject) => {
      const abort = () => {
        this.child.send({ id } satisfies RunRequest);
        this.forget(id);
        reject(new DOMException('The operation was aborted', 'AbortError'));
      };
      if (signal?.aborted) return abort();
      signal?.addEventListener('abort', abort, { once: true });
      this.waiting.set(id, (end) => {
        signal?.removeEventListener('abort', abort);
        resolve(end);
      });
      this.child.channel?.ref();
      this.child.send({ id, run } satisfies RunRequest);
    });
  }

  private settle(id: number, end: RunEnd): void {
    const settle = this.waiting.get(id);
    this.forget(id);
    settle?.(end);
  }

  private forget(id: number): void {
    this.waiting.delete(id);
    if (this.waiting.size === 0) this.child.channel?.unref();
  }

  /** Nobody hears of what is under way any more, so it ends before it counts as failed. */
  private async end(): Promise<void> {
    const lost = [...this.waiting.keys()];
    if (lost.length > 0 && this.child.pid) await killTree(this.child.pid, { posixGroupMode: 'root' });
    const cause = new Error('The process that ran it has ended.');
    for (const id of lost) {
      this.settle(id, { stdout: '', stderr: '', isDone: false, killed: true, cause });
    }
  }
}
