import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { Session } from '../../../shared/types/session';

/** A session that works in the project itself has nothing to land. */
export const hasOwnBranch = ({ inPlace, isMainRepo }: Session): boolean => !inPlace && !isMainRepo;

export const agentOf = ({ agentProvider }: Session): string => AGENT_PROVIDER_LABELS[agentProvider];
