import { useQuery } from '@tanstack/react-query';
import { useCallback, useEffect } from 'react';
import { mainProcess, queries } from '../data/mainProcess';
import { queryClient } from '../data/queryClient';

const { runs } = mainProcess;

/** What a run's agent is to hear when its turn ends. It is read again whenever `sign` has changed. */
export function useQueuedInput(runId: string, sign: string) {
  const query = queries.runs.listQueuedInput.queryOptions({ runId });
  const { data: queued = NOTHING } = useQuery(query);
  const readAgain = useCallback(
    () => queryClient.invalidateQueries({ queryKey: queries.runs.listQueuedInput.queryKey({ runId }) }),
    [runId],
  );
  useEffect(() => {
    if (sign) void readAgain();
  }, [sign, readAgain]);

  /** Answers those that the agent does not have yet. */
  const takeBack = useCallback(
    async (texts: readonly string[]): Promise<string[]> => {
      const taken: string[] = [];
      for (const text of texts) {
        if ((await runs.dequeueInput.mutate({ runId, text })).removed) taken.push(text);
      }
      await readAgain();
      return taken;
    },
    [runId, readAgain],
  );
  return { queued, readAgain, takeBack };
}

const NOTHING: readonly string[] = [];
