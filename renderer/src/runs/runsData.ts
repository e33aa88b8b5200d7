import type { UseQueryResult } from '@tanstack/react-query';
import { useQuery } from '@tanstack/react-query';
import type { RunUsageRollup } from '../../../main/src/orchestrator/insightsQueries';
import type { RunPhaseState } from '../../../main/src/orchestrator/runs/phaseState';
import type { RunTurn } from '../../../main/src/orchestrator/runs/runTurns';
import type { SprintLane, SprintLaneChangedEvent } from '../../../shared/types/sprintBatch';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import type { WorkflowDefinition } from '../../../shared/types/workflows';
import { fromAll, type Subscribe } from '../data/liveFeed';
import { fromSubscription, mainProcess, queries } from '../data/mainProcess';
import { queryClient } from '../data/queryClient';
import { useLiveQuery } from '../data/useLiveQuery';
import { currentSessions } from '../sessions/sessionStore';
import { restInWords, runInWords } from './runInWords';

const { runs } = mainProcess;

/** Newest first. */
export const useRuns = (projectId: number): UseQueryResult<WorkflowRunRow[]> =>
  useLiveQuery(queries.runs.list.queryOptions({ projectId }), hearOfRuns(projectId), (known, changed) =>
    known.map((run) => (run.id === changed.id ? changed : run)),
  );

/** Many may have ended long ago, so that only the one that has changed is read again. */
const hearOfRuns =
  (projectId: number): Subscribe<WorkflowRunRow> =>
  ({ onStarted, onEvent }) =>
    fromSubscription(
      runs.onStatusChanged,
      undefined,
    )({
      onStarted,
      onEvent: ({ runId }) => {
        const known = queryClient.getQueryData(queries.runs.list.queryKey({ projectId }));
        if (known?.some(({ id }) => id === runId)) void runs.get.query({ runId }).then(onEvent, onStarted);
        // Chats hang on runs, too, and change all the time.
        else if (!currentSessions().some(({ chatRunId }) => chatRunId === runId)) onStarted();
      },
    });

export const useRun = (runId: string): UseQueryResult<WorkflowRunRow> =>
  useLiveQuery(queries.runs.get.queryOptions({ runId }), fromSubscription(runs.onStatusChanged, { runId }));

const whateverMoves = (runId: string) =>
  fromAll<unknown>(
    fromSubscription(runs.onStatusChanged, { runId }),
    fromSubscription(runs.onStepTransition, { runId }),
  );

/** Where each step stands. */
export const usePhaseState = (runId: string): UseQueryResult<RunPhaseState> =>
  useLiveQuery(queries.runs.getPhaseState.queryOptions({ runId }), whateverMoves(runId));

/** How it stands with a run. One that rests may have done all its steps. */
export function useRunInWords(run: WorkflowRunRow, isAsking: boolean) {
  const rests = run.status === 'awaiting_review' && !run.outcome && !isAsking;
  const { data: state } = useQuery({
    ...queries.runs.getPhaseState.queryOptions({ runId: run.id }),
    enabled: rests,
  });
  return rests && state ? restInWords(state) : runInWords(run, isAsking);
}

/** When the agents of each step and lane were at work, and what they said last. */
export const useTurns = (runId: string): readonly RunTurn[] =>
  useLiveQuery(
    queries.runs.listTurns.queryOptions({ runId }),
    fromAll<unknown>(whateverMoves(runId), fromSubscription(runs.onSprintLaneChanged, { runId })),
  ).data ?? [];

/** A run keeps the steps that it began with. */
export const useRunDefinition = (runId: string): WorkflowDefinition | undefined =>
  useQuery({ ...queries.runs.getDefinition.queryOptions({ runId }), staleTime: Infinity }).data;

export const useLanes = (runId: string): UseQueryResult<SprintLane[]> =>
  useLiveQuery(
    queries.runs.listSprintLanes.queryOptions({ runId }),
    fromSubscription(runs.onSprintLaneChanged, { runId }),
    applyLaneChange,
  );

function applyLaneChange(lanes: SprintLane[], { taskId, lane }: SprintLaneChangedEvent): SprintLane[] {
  if (!lane) return lanes.filter((other) => other.taskId !== taskId);
  const isKnown = lanes.some((other) => other.taskId === taskId);
  return isKnown ? lanes.map((other) => (other.taskId === taskId ? lane : other)) : [...lanes, lane];
}

const READ_AGAIN_MS = 10_000;

/** What runs have used. Nothing tells of it, so it is read again as long as one of them is at work. */
export const useUsage = (runIds: readonly string[], isLive: boolean): readonly RunUsageRollup[] =>
  useQuery({
    ...queries.insights.runUsage.queryOptions({ runIds: [...runIds] }),
    enabled: runIds.length > 0,
    refetchInterval: isLive && READ_AGAIN_MS,
    placeholderData: (before) => before,
  }).data ?? [];
