/*
 * Keeps the states of all idea parts of a project up to date and puts them into the words a card
 * uses. `readParts` fills a map from idea to states; after that, events replace the entry of one
 * idea at a time. They come from the parts' own subscription and from `hearOfOffspring`, which
 * asks again when a backlog item changes. `stateOf` is the one place where a stored state becomes
 * a shown one.
 */
import type { UseQueryResult } from '@tanstack/react-query';
import type { BacklogTaskItem } from '../../../../shared/types/backlog';
import {
  IDEA_COMPONENT_LABELS,
  type IdeaArtifactLink,
  type IdeaComponentState,
  type IdeaComponentsResult,
} from '../../../../shared/types/ideaComponents';
import type { IdeaPart } from '../../components/board/IdeaParts';
import { fromAll, type Subscribe } from '../../data/liveFeed';
import { fromSubscription, mainProcess, queries } from '../../data/mainProcess';
import { useLiveQuery } from '../../data/useLiveQuery';
import { isRunAtWork } from '../../runs/runInWords';
import { readItems } from '../boardData';

const { ideaComponents, tasks } = mainProcess;

type PartsByIdea = ReadonlyMap<string, readonly IdeaComponentState[]>;

/** How far the parts of each idea of a project have come. */
export const useIdeaParts = (projectId: number): PartsByIdea | undefined =>
  useLiveQuery(
    { queryKey: ['ideaParts', projectId], queryFn: () => readParts(projectId) },
    fromAll<IdeaComponentsResult>(
      fromSubscription(ideaComponents.onChanged, { projectId }),
      hearOfOffspring(projectId),
    ),
    (parts, { ideaId, states }): PartsByIdea => new Map(parts).set(ideaId, states),
  ).data;

async function readParts(projectId: number): Promise<PartsByIdea> {
  const ideas = (await readItems(projectId)).filter(({ type }) => type === 'idea');
  const ideaIds = ideas.map(({ id }) => id);
  const states = await ideaComponents.getMany.query({ ideaIds });
  // The answers are matched to the ideas by position, so `ideaIds` must keep the order in which it
  // was sent.
  return new Map(ideaIds.map((id, index) => [id, states[index] ?? []]));
}

const QUIET_MS = 300;

/** Parts also follow from the idea's text, its epics and its tasks, of which only the backlog tells. */
const hearOfOffspring =
  (projectId: number): Subscribe<IdeaComponentsResult> =>
  ({ onEvent }) => {
    // Ideas gather here until no event has come for `QUIET_MS`. Ten changed tasks of one idea lead
    // to a single question about it.
    const changed = new Set<string>();
    let quiet: ReturnType<typeof setTimeout> | undefined;
    const read = async () => {
      const ideaIds = [...changed];
      // Emptied before the await, so that ideas named while the answer is under way wait for the
      // next reading and are not lost.
      changed.clear();
      // A failed reading yields no events, and the states known so far stay.
      const states = await ideaComponents.getMany.query({ ideaIds }).catch(() => []);
      for (const [index, ideaId] of ideaIds.entries()) {
        if (states[index]) onEvent({ ideaId, states: states[index] });
      }
    };
    const stop = fromSubscription(tasks.onTaskChanged, { projectId })({
      onStarted: () => {},
      onEvent: ({ task }) => {
        const ideaId = task.type === 'idea' ? task.id : task.originating_idea_id;
        // An item that comes from no idea changes no parts.
        if (!ideaId) return;
        changed.add(ideaId);
        clearTimeout(quiet);
        quiet = setTimeout(() => void read(), QUIET_MS);
      },
    });
    return () => {
      clearTimeout(quiet);
      stop();
    };
  };

/** For the bars on a card. Whoever plans an idea goes through its parts from the first to the last. */
export function partsInShort(
  { inFlow }: BacklogTaskItem,
  states: readonly IdeaComponentState[] = [],
): IdeaPart[] {
  // With a run at work, the first part whose state is 'none' counts as being worked on. From
  // complete, incomplete, incomplete come 'complete', 'working', 'none'. Parts that are skipped or
  // old are passed over.
  const next = inFlow.some(isRunAtWork) && states.find((part) => stateOf(part) === 'none')?.component;
  return Object.entries(IDEA_COMPONENT_LABELS).map(([component, name]) => {
    const part = states.find((one) => one.component === component);
    return { name, state: component === next ? 'working' : part ? stateOf(part) : 'none' };
  });
}

export function stateOf({ state, staleAt }: IdeaComponentState): Exclude<IdeaPart['state'], 'working'> {
  // This comes first: a part that is complete but out of date shows as old.
  if (staleAt) return 'old';
  return state === 'incomplete' ? 'none' : state;
}

/** Where each part can be read. */
export const usePartLinks = ({
  id: ideaId,
  project_id: projectId,
}: BacklogTaskItem): UseQueryResult<IdeaArtifactLink[]> =>
  useLiveQuery(
    queries.artifacts.listByIdea.queryOptions({ ideaId }),
    fromSubscription(mainProcess.artifacts.onArtifactChanged, { projectId }),
  );
