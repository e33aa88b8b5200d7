import { useState } from 'react';
import { successor } from './successor';

/**
 * The one of a list that is open: the chosen one and, once that has left the list, the one after it. `ids` stays the
 * same object until the list changes.
 */
export function useCurrent(ids: readonly string[], chosenId: string | undefined): string | undefined {
  const [last, setLast] = useState<{ ids: readonly string[]; current?: string }>({ ids: [] });
  const isThere = chosenId !== undefined && ids.includes(chosenId);
  const current = isThere ? chosenId : successor(last.ids, last.current ?? chosenId, ids);
  if (last.ids !== ids || last.current !== current) setLast({ ids, current });
  return current;
}
