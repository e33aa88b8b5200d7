import { useQuery } from '@tanstack/react-query';
import { useContext } from 'react';
import { queries } from '../data/mainProcess';
import { PaceContext } from '../data/store';

const READ_AGAIN_MS = 5000;

/** What runs for a project. Read again while somebody looks. */
export function useSystemSnapshot(projectId: number) {
  const isVisible = useContext(PaceContext) === 'frame';
  return useQuery({
    ...queries.system.snapshot.queryOptions({ projectId }),
    enabled: isVisible,
    refetchInterval: READ_AGAIN_MS,
  });
}
