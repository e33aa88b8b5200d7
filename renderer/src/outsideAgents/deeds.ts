/** What people do with outside agents. */
import type {
  ConnectionInput,
  PairingPayload,
  PersistentAgentView,
  ThreadMessage,
} from '../../../shared/types/persistentAgents';
import { mainProcess } from '../data/mainProcess';
import { Value } from '../data/store';
import { goTo } from '../frame/journey';
import { attempt, showToast } from '../overlays/toastMessages';

const agents = mainProcess.persistentAgents;

export const openAgents = (agentId?: string): void =>
  goTo({ view: 'outsideAgents', ...(agentId && { tab: agentId }) });

/** What is being connected: a new agent, or one that shall be reached another way. */
export const connecting = new Value<{ agent?: PersistentAgentView } | undefined>(undefined);

/**
 * What lets agents in, by connection, until they are in. It comes in one answer and is never read again, so it stays
 * here alone: not with the queries, and in nothing that is saved.
 */
export const freshPairings = new Value<Readonly<Record<string, PairingPayload>>>({});

function keepPairing(connectionId: string, pairing: PairingPayload | null): void {
  if (pairing) freshPairings.update((all) => ({ ...all, [connectionId]: pairing }));
}

export function forgetPairing(connectionId: string): void {
  freshPairings.update(({ [connectionId]: _, ...others }) => others);
}

/** Rejects when it is refused. */
export async function connectAgent(
  agent: Parameters<typeof agents.connect.mutate>[0]['agent'],
  connection: ConnectionInput,
): Promise<void> {
  const { agentId, connectionId, pairing } = await agents.connect.mutate({ agent, connection });
  keepPairing(connectionId, pairing);
  openAgents(agentId);
}

export async function connectAnotherWay(agentId: string, connection: ConnectionInput): Promise<void> {
  const { connectionId, pairing } = await agents.switchConnection.mutate({ agentId, connection });
  keepPairing(connectionId, pairing);
  openAgents(agentId);
}

export const renewPairing = (connectionId: string): Promise<void> =>
  attempt(async () =>
    keepPairing(connectionId, (await agents.repairPairing.mutate({ connectionId })).pairing),
  );

/** A new agent goes away with its only connection; another one stays where it is. */
export const giveUpPairing = (
  { id, pendingSwitch }: PersistentAgentView,
  connectionId: string,
): Promise<void> =>
  attempt(async () => {
    if (pendingSwitch) await agents.cancelSwitch.mutate({ agentId: id });
    else await agents.archiveAgent.mutate({ agentId: id });
    forgetPairing(connectionId);
  });

export const testConnection = (connectionId: string): Promise<void> =>
  attempt(async () => {
    const { probeQueued, state } = await agents.verify.mutate({ connectionId });
    const came = state === 'verified' ? 'The connection works.' : 'The agent has not come in yet.';
    showToast({ text: probeQueued ? 'The agent was asked to answer.' : came });
  });

export const disconnectAgent = (agentId: string): Promise<void> =>
  attempt(() => agents.disconnect.mutate({ agentId }));

export const putAway = (agentId: string): Promise<void> =>
  attempt(() => agents.archiveAgent.mutate({ agentId }));

export const sendAgain = (agentId: string, { body, links }: ThreadMessage): Promise<void> =>
  attempt(() => agents.send.mutate({ agentId, text: body, links: links.map(({ url }) => url) }));
