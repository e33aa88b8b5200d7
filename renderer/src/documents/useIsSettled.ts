import { isTerminalStatus } from '../../../shared/workflows/runStateMachine';
import { useRun } from '../runs/runsData';
import { useSessions } from '../sessions/sessionStore';

/** Nobody would read a note on its texts any more: the run is over, or is the mere frame of a chat. */
export function useIsSettled(runId: string): boolean {
  const { data: run } = useRun(runId);
  const isOfChat = useSessions()?.some(({ chatRunId }) => chatRunId === runId) ?? false;
  return isOfChat || (run !== undefined && isTerminalStatus(run.status));
}
