import type { Session } from '../../../shared/types/session';
import type { WebTabCapability, WebTabSnapshot } from '../../../shared/types/webViewer';
import { fromSubscription, mainProcess, queries } from '../data/mainProcess';
import { useLiveQuery } from '../data/useLiveQuery';
import { useSettings } from '../data/useSettings';

/** What agents ask to do in browser tabs, and what they may do, in all sessions. */
export const useWebConsent = () =>
  useLiveQuery(
    queries.webViewer.listConsent.queryOptions({}),
    fromSubscription(mainProcess.webViewer.onConsent, {}),
  ).data;

export interface AgentRights {
  capability: WebTabCapability;
  /** Unknown for a tab that the agent has opened itself. */
  since?: number;
}

/** What agents may do in each tab of the session without asking. */
export function useAgentRights(session: Session): (tab: WebTabSnapshot) => AgentRights | undefined {
  const grants = useWebConsent()?.grants ?? [];
  const { agentObserve = false, agentDrive = false, enabled = true } = useSettings()?.webViewer ?? {};
  return ({ tabId, openedBy, humanTouched, partitionHumanTouched }) => {
    const given = grants.filter((grant) => grant.sessionId === session.id && grant.tabId === tabId);
    const widest = given.find(({ capability }) => capability === 'drive') ?? given[0];
    if (widest) return { capability: widest.capability, since: widest.grantedAt };
    const isFree = openedBy === 'agent' && !humanTouched && !partitionHumanTouched;
    return enabled && agentObserve && isFree ? { capability: agentDrive ? 'drive' : 'observe' } : undefined;
  };
}
