/*
 * Maps the sessions of a project to the run under way in them, at work or paused, and lets a run
 * at work show through in the session's status. A paused run leaves the session as it is; whoever
 * draws it has to look at the state. The map is made anew when the runs or the workflows change.
 */
import { useMemo } from 'react';
import type { Session } from '../../../shared/types/session';
import { parseTimestamp } from '../../../shared/utils/timestamps';
import { nameOf } from '../workflows/names';
import { useWorkflows } from '../workflows/workflowsData';
import { isRunAtWork } from './runInWords';
import { useRuns } from './runsData';

export interface SessionRun {
  runId: string;
  /** "Planner" */
  flow: string | undefined;
  startedAt: string | null;
  state: 'atWork' | 'paused';
}

/** The workflows under way in a project, by session. One that only waits for the person is known by what it asks. */
export function useSessionRuns(projectId: number): ReadonlyMap<string, SessionRun> {
  const { data: runs } = useRuns(projectId);
  const { data: workflows } = useWorkflows(projectId);
  return useMemo(
    () =>
      new Map(
        (runs ?? []).flatMap((run): [string, SessionRun][] => {
          // A stuck run counts as paused, and this is asked first, so it wins over isRunAtWork.
          const isPaused = run.status === 'paused' || run.status === 'stuck';
          if (!run.session_id || !(isPaused || isRunAtWork(run))) return [];
          const workflow = workflows?.find(({ id }) => id === run.workflow_id);
          const { id: runId, started_at: startedAt } = run;
          const flow = workflow && nameOf(workflow);
          // The flow is undefined while the workflows load. Should two runs share a session, the
          // later in the list replaces the earlier.
          return [[run.session_id, { runId, flow, startedAt, state: isPaused ? 'paused' : 'atWork' }]];
        }),
      ),
    [runs, workflows],
  );
}

/** A session's own status tells only of its chats. */
export const withRun = (session: Session, run: SessionRun | undefined): Session =>
  run?.state === 'atWork' && session.status !== 'running' && session.status !== 'waiting'
    ? {
        ...session,
        status: 'running',
        ...(run.startedAt && { runStartedAt: parseTimestamp(run.startedAt).toISOString() }),
      }
    : session;
