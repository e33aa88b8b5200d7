/** How the system's tool server, which agents call back on, is doing. */

export type McpServerStatus = 'starting' | 'running' | 'failed' | 'stopped';

export interface McpServerHealth {
  status: McpServerStatus;
  restartAttempts: number;
  /** Absent until something went wrong. */
  lastError?: string;
}

/** What everybody is told until the server's health can be asked. */
export const HEALTH_STARTING: Readonly<McpServerHealth> = Object.freeze({
  status: 'starting',
  restartAttempts: 0,
});

export type McpUiStatus = 'healthy' | 'starting' | 'error';

const UI_STATUS: Record<McpServerStatus, McpUiStatus> = {
  running: 'healthy',
  starting: 'starting',
  failed: 'error',
  stopped: 'error',
};

export function toUiStatus(raw: McpServerStatus): McpUiStatus {
  return UI_STATUS[raw];
}
