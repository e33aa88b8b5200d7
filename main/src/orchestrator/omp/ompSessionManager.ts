import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import type { OmpCommandAdapter, OmpCommandResult } from '../../../../shared/types/ompCommand';
import type { LoggerLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';

export const OMP_DEFAULT_POLL_MS = 3_000;

/** How a worker ends, with the exit code that says so. */
const EXIT_CODES: Record<string, number> = {
  done: 0,
  failed: 1,
  dead: 1,
  killed: 1,
  /** The fleet knows it no more. */
  evicted: 2,
};
export const OMP_TERMINAL_STATES: ReadonlySet<string> = new Set(Object.keys(EXIT_CODES));

interface Place {
  panelId: string;
  sessionId: string;
}

export interface OmpSessionEvents {
  output: [Place & { type: 'stdout'; data: string; timestamp: Date }];
  /** Without an exit code after a stop. */
  exit: [Place & { exitCode: number | null; signal: null }];
  /** A command has failed. The worker may go on all the same. */
  error: [Place & { error: string }];
}

interface FleetPanel extends Place {
  workerId: string;
  /** Set before its end is awaited: nothing is told of it afterwards. */
  isTerminal: boolean;
  isPolling: boolean;
  /** What the worker's recent output was when it was last read. */
  emitted: string;
  timer: NodeJS.Timeout;
}

/** Chats whose agent is a worker of OMP's fleet. It lives there, and is told and asked by commands alone. */
export class OmpSessionManager extends EventEmitter<OmpSessionEvents> {
  private readonly panels = new Map<string, FleetPanel>();
  private readonly pollMs: number;

  constructor(
    private readonly adapter: OmpCommandAdapter,
    private readonly logger?: LoggerLike,
    { pollMs = OMP_DEFAULT_POLL_MS }: { pollMs?: number } = {},
  ) {
    super();
    if (!adapter?.spawn) throw new Error('OmpSessionManager requires a resolved OmpCommandAdapter');
    this.pollMs = pollMs;
    // An event of this name that nobody listens to would end the program.
    this.on('error', ({ panelId, error }) =>
      this.logger?.warn(`[OmpSessionManager] panel ${panelId}: ${error}`),
    );
  }

  /** Rejects when the fleet starts no worker. */
  async spawn(panelId: string, sessionId: string, prompt: string, options: { model: string; cwd?: string }) {
    const answer = await this.adapter.spawn({ ...options, task: prompt, operationId: randomUUID() });
    if (!answer.ok) throw new Error(`The fleet started no worker: ${answer.detail}`);
    const workerId = tokenIn(answer.detail, 'worker');
    if (!workerId) throw new Error('The fleet did not say which worker it has started.');
    const timer = setInterval(() => void this.tick(panelId), this.pollMs);
    timer.unref();
    this.panels.set(panelId, {
      ...{ panelId, sessionId, workerId, timer },
      ...{ isTerminal: false, isPolling: false, emitted: '' },
    });
  }

  /** False when there is no such worker, or it did not get the words. */
  async sendInput(panelId: string, text: string): Promise<boolean> {
    const panel = this.livePanel(panelId);
    if (!panel) return false;
    const { sessionId, workerId } = panel;
    const sent = await this.adapter.send({ workerId, text, operationId: randomUUID() });
    if (sent.ok) return true;
    const context = { sessionId, workerId, error: sent.error, detail: sent.detail };
    this.logger?.error(`[OmpSessionManager] fleet_send failed for panel ${panelId}`, context);
    this.tellFailure(panel, 'send', sent.detail);
    return false;
  }

  isPanelRunning(panelId: string): boolean {
    return this.livePanel(panelId) !== undefined;
  }

  async stopPanel(panelId: string): Promise<void> {
    const panel = this.livePanel(panelId);
    if (!panel) return;
    await this.stop(panel, `for panel ${panelId} (terminating locally)`);
    this.logger?.info(`[OmpSessionManager] stopped panel ${panelId}`);
  }

  async stopAll(): Promise<void> {
    const live = [...this.panels.values()].filter(({ isTerminal }) => !isTerminal);
    await Promise.all(live.map((panel) => this.stop(panel, `during stopAll for panel ${panel.panelId}`)));
  }

  /** Looks once how the worker is. Skipped while the last look goes on, which would see the same. */
  async tick(panelId: string): Promise<void> {
    const panel = this.livePanel(panelId);
    if (!panel || panel.isPolling) return;
    panel.isPolling = true;
    try {
      await this.poll(panel);
    } finally {
      panel.isPolling = false;
    }
  }

  private async poll(panel: FleetPanel): Promise<void> {
    const answer = await this.ask(panel, 'state');
    if (!answer) return;
    const state = tokenIn(answer, 'state');
    if (!state) return this.finish(panel, 'failed');
    const isOver = OMP_TERMINAL_STATES.has(state);
    if (!isOver && /not found/i.test(answer)) return this.finish(panel, 'evicted');
    // Its last words, too: they are the answer that the person waits for.
    await this.drain(panel);
    if (isOver) this.finish(panel, state);
  }

  private async drain(panel: FleetPanel): Promise<void> {
    const answer = await this.ask(panel, 'read');
    if (answer === undefined) return;
    const recent = answer === '(empty)' ? '' : answer;
    const data = newPartOf(panel.emitted, recent);
    panel.emitted = recent;
    if (!data || panel.isTerminal) return;
    const { panelId, sessionId } = panel;
    this.emit('output', { panelId, sessionId, type: 'stdout', data, timestamp: new Date() });
  }

  /** Undefined when the fleet did not answer, which may pass. */
  private async ask(panel: FleetPanel, verb: 'state' | 'read'): Promise<string | undefined> {
    const { workerId } = panel;
    let answer: OmpCommandResult;
    try {
      answer = await this.adapter[verb]({ workerId, operationId: randomUUID() });
    } catch (error) {
      this.tellFailure(panel, verb, errorMessage(error));
      return undefined;
    }
    if (answer.ok) return answer.detail;
    this.tellFailure(panel, verb, answer.detail);
    return undefined;
  }

  private async stop(panel: FleetPanel, context: string): Promise<void> {
    const { sessionId, workerId } = panel;
    this.close(panel);
    const killed = await this.adapter.kill({ workerId, operationId: randomUUID() });
    if (!killed.ok) {
      const detail = { sessionId, workerId, detail: killed.detail };
      this.logger?.warn(`[OmpSessionManager] fleet_kill failed ${context}`, detail);
    }
    this.tellExit(panel, null);
  }

  private finish(panel: FleetPanel, state: string): void {
    if (panel.isTerminal) return; // somebody has stopped it meanwhile
    this.close(panel);
    this.tellExit(panel, EXIT_CODES[state] ?? 1);
    const { workerId, panelId } = panel;
    this.logger?.info(`[OmpSessionManager] worker ${workerId} terminal (${state}) for panel ${panelId}`);
  }

  private close(panel: FleetPanel): void {
    clearInterval(panel.timer);
    panel.isTerminal = true;
  }

  private tellExit({ panelId, sessionId }: FleetPanel, exitCode: number | null): void {
    this.emit('exit', { panelId, sessionId, exitCode, signal: null });
  }

  private tellFailure(panel: FleetPanel, verb: string, reason: string): void {
    const { panelId, sessionId, isTerminal } = panel;
    if (!isTerminal) this.emit('error', { panelId, sessionId, error: `fleet_${verb} failed: ${reason}` });
  }

  private livePanel(panelId: string): FleetPanel | undefined {
    const panel = this.panels.get(panelId);
    return panel?.isTerminal ? undefined : panel;
  }
}

/** The value of "name=value" among the words. */
function tokenIn(detail: string, name: string): string | undefined {
  return new RegExp(`(?:^|\\s)${name}=(\\S+)`).exec(detail)?.[1];
}

/** What a window that slides along the output shows beyond its last position. */
export function newPartOf(before: string, now: string): string {
  const shown = before.split('\n');
  const lines = now.split('\n');
  for (let start = before ? 0 : shown.length; start < shown.length; start++) {
    const kept = shown.slice(start);
    const isKept = kept.every((line, index) =>
      // The last line may have grown.
      index === kept.length - 1 ? lines[index]?.startsWith(line) : lines[index] === line,
    );
    if (isKept) {
      const grown = lines[kept.length - 1]!.slice(kept.at(-1)!.length);
      const fresh = lines.slice(kept.length);
      return [...(grown ? [grown] : []), ...fresh].join('\n');
    }
  }
  return now;
}
