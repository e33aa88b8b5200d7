import { setTimeout as wait } from 'node:timers/promises';
import type { McpServerStatus } from '../../../../shared/types/mcpHealth';
import type { LoggerLike } from '../../../../shared/types/seams';
import type { McpServerLifecycleLike } from '../orchestratorHealth';
import type { OrchSocketServer } from './orchSocketServer';

const RESTARTS = 3;
const RESTART_DELAY_MS = 500;

export interface McpServerLifecycleDeps {
  socketServer: Pick<OrchSocketServer, 'start' | 'stop' | 'isEndpointLost'>;
  /** The script that agents start; its path is how their tool servers are recognised among all processes. */
  scriptPath: string;
  logger: LoggerLike;
  restartDelayMs?: number;
}

/** The tool server as everybody else sees it. Agents start a process of it each; all of them speak to one socket. */
export class McpServerLifecycle implements McpServerLifecycleLike {
  private status: McpServerStatus = 'stopped';
  private restartAttempts = 0;

  constructor(private readonly deps: McpServerLifecycleDeps) {}

  /** Tries again for a moment: the program that is started anew may still have to let go of its endpoint. */
  async start(): Promise<void> {
    const { socketServer, logger, restartDelayMs = RESTART_DELAY_MS } = this.deps;
    this.status = 'starting';
    for (;;) {
      try {
        await socketServer.start();
        this.status = 'running';
        return;
      } catch (error) {
        if (this.restartAttempts >= RESTARTS) {
          this.status = 'failed';
          throw error;
        }
        logger.warn('[McpServerLifecycle] the socket could not be opened yet', { error: String(error) });
        this.restartAttempts += 1;
        await wait(restartDelayMs);
      }
    }
  }

  async stop(): Promise<void> {
    await this.deps.socketServer.stop();
    this.status = 'stopped';
  }

  getStatus(): McpServerStatus {
    return this.status;
  }

  getRestartAttempts(): number {
    return this.restartAttempts;
  }

  resolveScriptPath(): string {
    return this.deps.scriptPath;
  }

  isSocketPathLost(): boolean {
    return this.deps.socketServer.isEndpointLost();
  }
}
