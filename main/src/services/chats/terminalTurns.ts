import type { CliTurnEvent } from '../panels/cli/AbstractCliManager';
import type { SessionManager } from '../sessionManager';
import type { SubstrateDispatchFacade } from '../substrateDispatchFacade';

type TerminalTurn = Pick<CliTurnEvent, 'sessionId' | 'runId'>;

/**
 * Lets a session be busy and rest with the turns of the agent in its terminal, which lives on between them and may
 * be typed into at any time. A turn's end may be told twice. `forgetFinished` puts away what the agent has shown of
 * workflows of its own, once the person goes on to something else.
 */
export function followTerminalTurns(
  facade: Pick<SubstrateDispatchFacade, 'on'>,
  sessionManager: Pick<SessionManager, 'getDbSession' | 'updateSession' | 'restSession'>,
  forgetFinished: (sessionId: string) => void = () => {},
): void {
  const statusOf = ({ sessionId, runId }: TerminalTurn) => {
    const session = sessionManager.getDbSession(sessionId);
    // Anything else is the terminal of a workflow run, which has a status of its own.
    return session?.substrate === 'interactive' && session.chat_run_id === runId ? session.status : undefined;
  };
  facade.on('turn-start', (turn) => {
    const status = statusOf(turn);
    if (status && turn.isAsked) forgetFinished(turn.sessionId);
    if (status && status !== 'running') sessionManager.updateSession(turn.sessionId, { status: 'running' });
  });
  facade.on('terminal-question', ({ isOpen, ...turn }) => {
    if (statusOf(turn) !== 'running') return; // as which "waiting" is stored
    sessionManager.updateSession(turn.sessionId, { status: isOpen ? 'waiting' : 'running' });
  });
  facade.on('turn-end', (turn) => {
    if (statusOf(turn) === 'running') sessionManager.restSession(turn.sessionId);
  });
}
