import { useEffect } from 'react';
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

/** Calls back when the person wants to read what the run of this session asks. */
export function useWhenRead(sessionId: string | undefined, onRead: () => void): void {
  const { waiting, toRead } = useAsks();
  const isWanted = waiting.some(
    ({ id, place, tab }) => id === toRead && place.item === sessionId && tab === RUN_TAB,
  );
  // oxlint-disable-next-line react/exhaustive-deps -- once, however often the page is drawn meanwhile
  useEffect(() => (isWanted ? onRead() : undefined), [isWanted]);
}
