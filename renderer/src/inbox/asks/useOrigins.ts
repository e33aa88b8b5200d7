import { useQuery } from '@tanstack/react-query';
import { useCallback } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../../shared/agents/providers';
import { isPermissionMode, type PermissionMode } from '../../../../shared/types/permissionMode';
import type { Session } from '../../../../shared/types/session';
import { useSettings } from '../../data/useSettings';
import type { Place } from '../../frame/place';
import { RUN_TAB } from '../../runs/place';
import { sessionsQuery } from '../../sessions/sessionStore';
import { CHAT_TAB } from '../../sessions/useChats';
import type { AskOrigin } from './origin';

type OriginOf = (runId: string | null, otherwise: Place, task?: unknown) => AskOrigin;

/**
 * Finds whose work waits. `otherwise` is where an ask can be read that belongs to no session, and `task` what its agent
 * works on beside others of the same run.
 */
export function useOrigins(): OriginOf {
  const usualMode = useSettings()?.defaultAgentPermissionMode ?? 'default';
  const select = useCallback(
    (sessions: readonly Session[]) => originsByRun(sessions, usualMode),
    [usualMode],
  );
  const { data: origins } = useQuery({ ...sessionsQuery, enabled: false, select });
  return useCallback(
    (runId, place, task) => {
      const origin = runId ? origins?.[runId] : undefined;
      if (!origin) return { place, title: 'Outside a session', asker: 'Halvoran' };
      return typeof task === 'string' ? { ...origin, asker: `${origin.asker} for ${task}` } : origin;
    },
    [origins],
  );
}

/** Stays the same while sessions only go on with their work. */
function originsByRun(sessions: readonly Session[], usualMode: PermissionMode): Record<string, AskOrigin> {
  return Object.fromEntries(
    sessions.flatMap((session) => {
      const { id, name, agentProvider, chatRunId, runId, worktreePath: folder } = session;
      const place = { view: 'session', item: id };
      const asker = AGENT_PROVIDER_LABELS[agentProvider];
      const mode = isPermissionMode(session.agentPermissionMode) ? session.agentPermissionMode : usualMode;
      const asksFirst = mode === 'default' ? id : undefined;
      const origin = { place, title: name, asker, folder, asksFirst };
      return [
        [runId, { ...origin, tab: RUN_TAB }],
        [chatRunId, { ...origin, tab: CHAT_TAB }], // which may be the same
      ].filter(([run]) => run);
    }),
  );
}
