import { useContext } from 'react';
import type { Session } from '../../../shared/types/session';
import { ArrangementContext } from '../frame/ArrangementContext';
import { SessionFacts } from '../sessions/SessionFacts';
import { Monitor } from './Monitor';
import { useRun } from './runsData';

/** Whoever watches over the steps or, as long as they have a place of their own, what the run has changed. */
export function RunAside({ runId, session }: { runId: string; session: Session }) {
  const { data: run } = useRun(runId);
  const isChatBeside = useContext(ArrangementContext).chat !== undefined;
  if (!run) return null;
  const isWatched = run.execution_model === 'programmatic' && !isChatBeside;
  return isWatched ? <Monitor run={run} /> : <SessionFacts session={session} />;
}
