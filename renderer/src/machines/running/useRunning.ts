/*
 * Sorts the snapshot's processes by the sessions and runs of one project, taking either list as
 * empty until it is there.
 */
import { useMemo } from 'react';
import type { SystemSnapshot } from '../../../../shared/types/systemSnapshot';
import { useRuns } from '../../runs/runsData';
import { useSessions } from '../../sessions/sessionStore';
import { groupProcesses, type Running } from './processGroups';

export function useRunning(projectId: number, snapshot: SystemSnapshot): Running {
  const sessions = useSessions();
  const { data: runs } = useRuns(projectId);
  // The filter makes a new array each time; outside the memo, as a dependency, it would force a
  // regrouping on every render.
  return useMemo(() => {
    const ofProject = (sessions ?? []).filter((session) => session.projectId === projectId);
    return groupProcesses(snapshot, { sessions: ofProject, runs: runs ?? [] });
  }, [snapshot, sessions, runs, projectId]);
}
