import type { McpServerHealth, McpServerStatus } from '../../../shared/types/mcpHealth';

export const SOCKET_PATH_LOST_ERROR =
  'Orchestrator socket file is missing or was replaced by another instance — existing connections still work, ' +
  'but no new MCP subprocess can connect. Restart Halvoran.';

/** What the server of the agents' tools knows of itself. */
export interface McpServerLifecycleLike {
  getStatus(): McpServerStatus;
  getRestartAttempts(): number;
  /** Whether the path of its socket no longer leads to it. */
  isSocketPathLost(): boolean;
}

/** Answers how the tool server is doing at this moment. */
export class OrchestratorHealth {
  private lastError: string | undefined;

  constructor(private readonly lifecycle: McpServerLifecycleLike) {}

  setMcpError(message: string): void {
    this.lastError = message;
  }

  getMcpServerStatus(): McpServerHealth {
    const status = this.lifecycle.getStatus();
    const restartAttempts = this.lifecycle.getRestartAttempts();
    if (status === 'running' && this.lifecycle.isSocketPathLost()) {
      return { status: 'failed', restartAttempts, lastError: SOCKET_PATH_LOST_ERROR };
    }
    return { status, restartAttempts, ...(this.lastError !== undefined && { lastError: this.lastError }) };
  }
}
