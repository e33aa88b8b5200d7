import { queryOptions } from '@tanstack/react-query';
import type { QueuedInput } from '../../../shared/types/conversation';
import { fromPush } from '../data/liveFeed';
import { queryClient } from '../data/queryClient';
import { pushes, requests } from '../data/requests';
import { useLiveQuery } from '../data/useLiveQuery';

export interface Queue {
  messages: readonly QueuedInput[];
  readAgain: () => Promise<void>;
  /** False when the agent has it already. */
  remove: (id: string) => Promise<boolean>;
}

const queueQuery = (panelId: string) =>
  queryOptions({
    queryKey: ['queue', panelId],
    queryFn: () => requests.panels.listQueuedInput(panelId),
  });

/** What waits until the agent's turn is over. */
export function useQueue(panelId: string): Queue {
  const query = queueQuery(panelId);
  const { data } = useLiveQuery(query, whenTaken(panelId));
  const readAgain = async () => void (await queryClient.fetchQuery({ ...query, staleTime: 0 }));
  const remove = async (id: string) => {
    const { dequeued } = await requests.panels.dequeueInput(panelId, id);
    await readAgain();
    return dequeued;
  };
  return { messages: data ?? [], readAgain, remove };
}

/** A message that the agent gets becomes part of the conversation. */
const whenTaken = (panelId: string) =>
  fromPush<void>((tell) => [pushes.panels.onPromptAdded((prompt) => prompt.panelId === panelId && tell())]);
