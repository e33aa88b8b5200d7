import type { AgentProvider } from '../../../../shared/agents';
import { classifyErrorPattern } from '../../orchestrator/programmatic/systemicErrors';
import { emitSeamError } from '../../orchestrator/telemetrySink';
import type { SessionManager } from '../../services/sessionManager';
import { errorMessage } from '../../utils/errorMessage';

/** Shows in the session why its terminal agent is not there. The next message tries again. */
export function reportEagerSpawnFailure(
  error: unknown,
  tool: AgentProvider,
  sessionId: string,
  sessionManager: Pick<SessionManager, 'addSessionError' | 'getDbSession'>,
): void {
  const reason = errorMessage(error);
  const errorClass = classifyErrorPattern(reason);
  // The text itself may hold paths, so it stays on this computer.
  const tags = { errorClass, tool, substrate: 'interactive' };
  emitSeamError('eager-terminal-start', new Error("An agent's terminal did not start"), tags);
  // A manager that finds no agent to start has said so already.
  if (sessionManager.getDbSession(sessionId)?.status === 'failed') return;
  const { headline, details } = eagerSpawnFailureCopy(errorClass, tool, reason);
  sessionManager.addSessionError(sessionId, headline, details);
}

function eagerSpawnFailureCopy(
  errorClass: string,
  tool: AgentProvider,
  reason: string,
): { headline: string; details: string } {
  if (errorClass === 'binary-missing') {
    const advice = `Install ${tool}, put it on your PATH, or name its place in Settings.`;
    return { headline: `${tool} not found`, details: `${advice}\n${reason}` };
  }
  return { headline: `${tool} failed to start`, details: `Send a message to try again.\n${reason}` };
}
