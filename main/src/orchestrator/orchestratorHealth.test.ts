import { expect, test } from 'vitest';
import { type McpServerStatus, toUiStatus } from '../../../shared/types/mcpHealth';
import { OrchestratorHealth, SOCKET_PATH_LOST_ERROR } from './orchestratorHealth';

function health(server: { status: McpServerStatus; isLost?: boolean }) {
  return new OrchestratorHealth({
    getStatus: () => server.status,
    getRestartAttempts: () => 2,
    isSocketPathLost: () => server.isLost ?? false,
  });
}

test('the answer follows the server and keeps the latest error', () => {
  const server: { status: McpServerStatus } = { status: 'starting' };
  const orchestrator = health(server);
  expect(orchestrator.getMcpServerStatus()).toEqual({ status: 'starting', restartAttempts: 2 });
  server.status = 'stopped';
  orchestrator.setMcpError('first');
  orchestrator.setMcpError('port in use');
  expect(orchestrator.getMcpServerStatus()).toEqual({
    status: 'stopped',
    restartAttempts: 2,
    lastError: 'port in use',
  });
});

test('a running server whose socket nobody finds shows as an error', () => {
  const lost = health({ status: 'running', isLost: true }).getMcpServerStatus();
  expect([toUiStatus(lost.status), lost.lastError]).toEqual(['error', SOCKET_PATH_LOST_ERROR]);
  expect(health({ status: 'starting', isLost: true }).getMcpServerStatus().status).toBe('starting');
});
