import { keepPreviousData, queryOptions, type UseQueryResult, useQuery } from '@tanstack/react-query';
import type { BacklogTaskItem, BoardStage, InFlowRun, TaskChangedEvent } from '../../../shared/types/backlog';
import { isTerminalStatus, type RunStatus } from '../../../shared/workflows/runStateMachine';
import { fromAll, type Subscribe } from '../data/liveFeed';
import { fromSubscription, mainProcess, queries } from '../data/mainProcess';
import { queryClient } from '../data/queryClient';
import { useLiveQuery } from '../data/useLiveQuery';
import { readCurrentProject } from '../projects/projects';

/** Every idea, epic and task of a project, side by side and without their long texts. */
const itemsQuery = (projectId: number) =>
  queryOptions({
    queryKey: ['backlog', projectId],
    queryFn: async () => flatten(await mainProcess.tasks.list.query({ projectId, withoutBodies: true })),
  });

export const useBacklogItems = (projectId: number): UseQueryResult<BacklogTaskItem[]> =>
  useLiveQuery(
    itemsQuery(projectId),
    fromAll<TaskChange | RunChange>(
      thenReadAgain(fromSubscription(mainProcess.tasks.onTaskChanged, { projectId })),
      hearOfRuns(projectId),
    ),
    (items, change) => ('runId' in change ? applyRunChange(items, change) : applyTaskChange(items, change)),
  );

/** As the page knows them, else as they are. */
export const readItems = (projectId: number): Promise<BacklogTaskItem[]> =>
  queryClient.ensureQueryData(itemsQuery(projectId));

/** For whoever looks for one of them. */
export async function knownItems(): Promise<BacklogTaskItem[]> {
  const project = await readCurrentProject();
  return project ? readItems(project.id) : [];
}

export const useStages = (projectId: number): readonly BoardStage[] =>
  useQuery(queries.tasks.listStages.queryOptions({ projectId })).data ?? [];

const flatten = (items: readonly BacklogTaskItem[]): BacklogTaskItem[] =>
  items.flatMap(({ children = [], ...item }) => [item, ...children]);

/** The item with its text, read anew with each version. */
export function useWholeItem(item: BacklogTaskItem): BacklogTaskItem | undefined {
  const { data } = useQuery({
    queryKey: ['backlogItem', item.id, item.version],
    queryFn: () => mainProcess.tasks.get.query({ taskId: item.id }),
    placeholderData: keepPreviousData,
  });
  return data ? { ...item, body: data.body } : undefined;
}

type TaskChange = Pick<TaskChangedEvent, 'action' | 'taskId' | 'task'>;
interface RunChange {
  runId: string;
  status: RunStatus;
}

/** Both subscriptions start together, and one reading of a large backlog is enough. */
const hearOfRuns =
  (projectId: number): Subscribe<RunChange> =>
  ({ onStarted, onEvent }) =>
    fromSubscription(
      mainProcess.runs.onStatusChanged,
      undefined,
    )({
      onStarted: () => {},
      onEvent: (change) => {
        onEvent(change);
        // A plan that has come to its end leaves its idea free, and only the whole tells whether it has.
        const items = queryClient.getQueryData(itemsQuery(projectId).queryKey) ?? [];
        const isPlan = items.some((item) => item.type === 'idea' && isCarriedBy(item, change.runId));
        if (change.status === 'awaiting_review' && isPlan) onStarted();
      },
    });

const isCarriedBy = ({ inFlow }: BacklogTaskItem, runId: string): boolean =>
  inFlow.some((run) => run.runId === runId);

/** A run comes to rest, and goes on, without a change to what it carries. */
function applyRunChange(items: BacklogTaskItem[], { runId, status }: RunChange): BacklogTaskItem[] {
  const isCarried = (item: BacklogTaskItem) => isCarriedBy(item, runId);
  if (!items.some(isCarried)) return items;
  const follow = (run: InFlowRun) => (run.runId === runId ? { ...run, status } : run);
  const isLive = (run: InFlowRun) => !isTerminalStatus(run.status);
  return items.map((item) =>
    isCarried(item) ? { ...item, inFlow: item.inFlow.map(follow).filter(isLive) } : item,
  );
}

/** What an event leaves out, the item keeps. */
function applyTaskChange(items: BacklogTaskItem[], { action, taskId, task }: TaskChange): BacklogTaskItem[] {
  if (action === 'deleted') return items.filter(({ id }) => id !== taskId);
  const told = { ...task, body: null };
  if (!items.some(({ id }) => id === taskId)) return [...items, told];
  return items.map((item) => (item.id === taskId ? { ...item, ...told } : item));
}

const QUIET_MS = 400;

/**
 * An event tells of one item, and others may follow from it: whoever waited for a task that is done can begin. So the
 * whole is read again, but only once nobody writes any more: a large backlog takes its time.
 */
function thenReadAgain<Event>(subscribe: Subscribe<Event>): Subscribe<Event> {
  return ({ onStarted, onEvent }) => {
    let quiet: ReturnType<typeof setTimeout> | undefined;
    const stop = subscribe({
      onStarted,
      onEvent: (event) => {
        onEvent(event);
        clearTimeout(quiet);
        quiet = setTimeout(onStarted, QUIET_MS);
      },
    });
    return () => {
      clearTimeout(quiet);
      stop();
    };
  };
}
