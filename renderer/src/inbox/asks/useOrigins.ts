import { useCallback } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../../shared/agents/providers';
import type { Session } from '../../../../shared/types/session';
import { openEnvelope } from '../../data/answers';
import { queries } from '../../data/mainProcess';
import { fromPush, useLiveQuery } from '../../data/useLiveQuery';
import type { Place } from '../../frame/place';
import type { AskOrigin } from './origin';

/** Finds whose work waits. `otherwise` is where an ask can be read that belongs to no session. */
export function useOrigins(): (runId: string | null, otherwise: Place) => AskOrigin {
  const { data } = useLiveQuery(
    queries.sessions.getAll.queryOptions(),
    fromPush<Session>((listener) => window.desktopApi.sessions.onUpdated(listener)),
  );
  return useCallback(
    (runId, otherwise) => {
      const sessions = data ? (openEnvelope(data) ?? []) : [];
      const session = runId && sessions.find((one) => one.chatRunId === runId || one.runId === runId);
      if (!session) return { place: otherwise, title: 'Outside a session', asker: 'Halvoran' };
      return {
        place: { view: 'session', item: session.id },
        title: session.name,
        asker: AGENT_PROVIDER_LABELS[session.agentProvider],
      };
    },
    [data],
  );
}
