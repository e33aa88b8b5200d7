/*
 * Joins the runs of a project with its workflows into a map from session to what is being done
 * there, and lays such an entry over a session. The map is empty until the runs have arrived. A
 * session that is itself running or waiting stays untouched by withRun.
 */
import { useMemo } from 'react';
import type { Session } from '../../../shared/types/session';
import { keyInWords } from '../agents/groups';
import { nameOf } from '../workflows/names';
import { useWorkflows } from '../workflows/workflowsData';
import { isRunAtWork } from './runInWords';
import { useRuns } from './runsData';

interface RunAtWork {
  /** "Planner · Context" */
  doing: string;
  startedAt: string | null;
}

/** The workflows that are at work in a project, by session. */
export function useRunsAtWork(projectId: number): ReadonlyMap<string, RunAtWork> {
  const { data: runs } = useRuns(projectId);
  const { data: workflows } = useWorkflows(projectId);
  return useMemo(
    () =>
      new Map(
        (runs ?? []).filter(isRunAtWork).flatMap((run): [string, RunAtWork][] => {
          const workflow = workflows?.find(({ id }) => id === run.workflow_id);
          const step = run.current_step_id && keyInWords(run.current_step_id);
          // A missing name or step falls out before the join, so "Context" stands alone without a
          // stray dot.
          const doing = [workflow && nameOf(workflow), step].filter(Boolean).join(' · ');
          // The session is the key, so a run without one is dropped, and of two runs in one
          // session the later in the list wins.
          return run.session_id ? [[run.session_id, { doing, startedAt: run.started_at }]] : [];
        }),
      ),
    [runs, workflows],
  );
}

/** A session's own status tells only of its chats. */
export const withRun = (session: Session, run: RunAtWork | undefined): Session =>
  run && session.status !== 'running' && session.status !== 'waiting'
    ? { ...session, status: 'running', ...(run.startedAt && { runStartedAt: run.startedAt }) }
    : session;
