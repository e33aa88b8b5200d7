import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { isTerminalStatus } from '../../../shared/workflows/runStateMachine';
import { useAsks } from '../asks/useAsks';
import { RUN_TAB } from './place';

/** Tells whether a run waits for the person: at a gate, for an answer or for leave to do something. */
export function useIsAsking(): (run: WorkflowRunRow) => boolean {
  const { waiting } = useAsks();
  return ({ session_id, status }) =>
    !isTerminalStatus(status) &&
    waiting.some(({ place, tab }) => place.item === session_id && tab === RUN_TAB);
}
