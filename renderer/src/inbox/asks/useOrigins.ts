import { useQuery } from '@tanstack/react-query';
import { useCallback } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../../shared/agents/providers';
import type { Session } from '../../../../shared/types/session';
import type { Place } from '../../frame/place';
import { sessionsQuery } from '../../sessions/sessionStore';
import { CHAT_TAB } from '../../sessions/useChats';
import type { AskOrigin } from './origin';

type OriginOf = (runId: string | null, otherwise: Place) => AskOrigin;

/** Finds whose work waits. `otherwise` is where an ask can be read that belongs to no session. */
export function useOrigins(): OriginOf {
  const { data: origins } = useQuery({ ...sessionsQuery, enabled: false, select: originsByRun });
  return useCallback(
    (runId, place) => (runId && origins?.[runId]) || { place, title: 'Outside a session', asker: 'Halvoran' },
    [origins],
  );
}

/** Stays the same while sessions only go on with their work. */
function originsByRun(sessions: readonly Session[]): Record<string, AskOrigin> {
  return Object.fromEntries(
    sessions.flatMap(({ id, name, agentProvider, chatRunId, runId, worktreePath: folder }) => {
      const place = { view: 'session', item: id };
      const asker = AGENT_PROVIDER_LABELS[agentProvider];
      const origin = { place, tab: CHAT_TAB, title: name, asker, folder };
      return [chatRunId, runId].flatMap((run) => (run ? [[run, origin]] : []));
    }),
  );
}
