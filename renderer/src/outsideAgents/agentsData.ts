/*
 * Gives components live queries on the main process, each paired with a subscription to agent or
 * thread events. A thread is put together from pages up to a depth that this module keeps for each
 * agent. Reading earlier messages raises that depth and fetches under the key that useThread uses,
 * so both share one cache entry.
 */
import type { ThreadMessage } from '../../../shared/types/persistentAgents';
import { fromSubscription, mainProcess, queries } from '../data/mainProcess';
import { queryClient } from '../data/queryClient';
import { useLiveQuery } from '../data/useLiveQuery';

const onChange = () => fromSubscription(mainProcess.persistentAgents.onAgentsChanged, undefined);

export const useAgentsStatus = () => useLiveQuery(queries.persistentAgents.status.queryOptions(), onChange());

/** Also those that were put away. */
export const useOutsideAgents = () =>
  useLiveQuery(queries.persistentAgents.listAgents.queryOptions({ includeArchived: true }), onChange());

export const useConnectors = () =>
  useLiveQuery(queries.persistentAgents.listConnectors.queryOptions(), onChange());

const onThread = (agentId: string) =>
  fromSubscription(mainProcess.persistentAgents.onThreadEvent, { agentId });

export const useNewestMessage = (agentId: string): ThreadMessage | undefined =>
  useLiveQuery(queries.persistentAgents.getThread.queryOptions({ agentId, limit: 1 }), onThread(agentId)).data
    ?.messages[0];

export interface Thread {
  messages: ThreadMessage[];
  hasMore: boolean;
}

const FIRST_DEPTH = 50;
const STEP = 150;
/** How many messages of each thread the person has asked for. */
const depths = new Map<string, number>();

const threadQuery = (agentId: string) => ({
  queryKey: ['outsideThread', agentId],
  // The depth is looked up at each run and is not part of the key, so a later refetch still reads
  // as far back as the person had gone.
  queryFn: () => readThread(agentId, depths.get(agentId) ?? FIRST_DEPTH),
});

/** The oldest message comes first. */
export const useThread = (agentId: string) => useLiveQuery(threadQuery(agentId), onThread(agentId));

export function readEarlier(agentId: string): Promise<Thread> {
  // From the default, the first call asks for 50 + 150 = 200 messages, the next for 350.
  depths.set(agentId, (depths.get(agentId) ?? FIRST_DEPTH) + STEP);
  // With a staleTime of 0 the cached, shorter thread is not accepted as the answer.
  return queryClient.fetchQuery({ ...threadQuery(agentId), staleTime: 0 });
}

async function readThread(agentId: string, depth: number): Promise<Thread> {
  let thread: Thread = { messages: [], hasMore: true };
  while (thread.hasMore && thread.messages.length < depth) {
    const before = thread.messages[0]?.id;
    // Asks only for the rest: at a depth of 200 with 120 held, 80.
    const limit = depth - thread.messages.length;
    const page = await mainProcess.persistentAgents.getThread.query({
      agentId,
      limit,
      ...(before && { before }),
    });
    // The page lies before the oldest message held, so it goes in front.
    thread = { messages: [...page.messages, ...thread.messages], hasMore: page.hasMore };
  }
  return thread;
}
