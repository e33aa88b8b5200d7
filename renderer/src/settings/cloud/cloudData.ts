import { useQuery } from '@tanstack/react-query';
import type { ConflictView } from '../../../../shared/types/remoteSync';
import { fromSubscription, mainProcess, queries } from '../../data/mainProcess';
import { useLiveQuery } from '../../data/useLiveQuery';

/** The sign-in of this computer. Undefined in a build without it. */
export function useAccount() {
  const { data } = useLiveQuery(
    queries.cloud.status.queryOptions(),
    fromSubscription(mainProcess.cloud.onChanged, undefined),
    (_, status) => status,
  );
  return data?.available ? data : undefined;
}

const onSynced = () => fromSubscription(mainProcess.remoteSync.onChanged, undefined);

/** How the projects stand to those on the person's other computers. */
export function useSync() {
  const { data } = useLiveQuery(queries.remoteSync.status.queryOptions(), onSynced(), (_, status) => status);
  return data?.available ? data : undefined;
}

/** What is still undecided in a project. */
export function useConflicts(projectId: number): ConflictView[] {
  const query = queries.remoteSync.listConflicts.queryOptions({ projectId, view: 'open' });
  return useLiveQuery(query, onSynced()).data ?? [];
}

export const useSyncLog = (projectId: number): string[] =>
  useLiveQuery(queries.remoteSync.getLog.queryOptions({ projectId }), onSynced()).data ?? [];

/** The person's computers, as the cloud knows them. */
export const useComputers = (deviceCode: string) =>
  useQuery({
    queryKey: ['computers', deviceCode],
    queryFn: () => mainProcess.cloud.listDevices.query(),
    staleTime: 0,
    refetchInterval: 60_000,
  });
