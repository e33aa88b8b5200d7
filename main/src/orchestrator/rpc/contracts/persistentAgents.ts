import type {
  AgentActivityView,
  AgentUsageView,
  AgentVendor,
  ConnectionInput,
  ConnectionState,
  ConnectorAvailability,
  ConnectorDefinition,
  CredentialUser,
  CredentialVendor,
  CredentialView,
  PairingPayload,
  PersistentAgentsStatus,
  PersistentAgentView,
  ThreadMessage,
  VerifyFact,
} from '../../../../../shared/types/persistentAgents';

/** The one-time token and the brief of the pairing are in this answer and in no other. */
interface NewConnectionAnswer {
  agentId: string;
  connectionId: string;
  pairing: PairingPayload | null;
}

/**
 * The user's outside agents. Reading always works; every change refuses while the feature is off. Refuses with the
 * errors of `orchestrator/persistentAgents/errors.ts`.
 */
export interface PersistentAgentsFacade {
  status(): PersistentAgentsStatus;
  listConnectors(): { definition: ConnectorDefinition; availability: ConnectorAvailability }[];
  listAgents(options: { includeArchived: boolean }): PersistentAgentView[];
  listCredentials(): CredentialView[];
  getThread(query: { agentId: string; before?: string; limit: number }): {
    agentId: string;
    messages: ThreadMessage[];
    hasMore: boolean;
  };
  getActivity(query: { agentId: string; scope?: string; limit: number }): AgentActivityView[];
  getUsage(agentId: string): AgentUsageView;
  /** Null once the pairing can no longer be used, and after a restart. */
  getPairing(connectionId: string): PairingPayload | null;

  markRead(agentId: string, messageId?: string): Promise<{ unread: number }>;
  send(message: { agentId: string; text: string; links?: string[] }): Promise<{ messageId: string }>;
  connect(input: {
    agent: { displayName: string; vendor: AgentVendor; handle?: string; githubLogin?: string };
    connection: ConnectionInput;
  }): Promise<NewConnectionAnswer>;
  switchConnection(input: { agentId: string; connection: ConnectionInput }): Promise<NewConnectionAnswer>;
  cancelSwitch(agentId: string): Promise<void>;
  verify(connectionId: string): Promise<{
    connectionId: string;
    state: ConnectionState;
    facts: VerifyFact[];
    probeQueued: boolean;
  }>;
  repairPairing(connectionId: string): Promise<PairingPayload>;
  disconnect(agentId: string): Promise<{
    connectionId: string;
    remoteRevoke: 'done' | 'pending';
    offerForgetCredentialId: string | null;
  }>;
  archiveAgent(agentId: string): Promise<void>;
  control(agentId: string, verb: string): Promise<void>;
  addCredential(key: { vendor: CredentialVendor; label: string; secret: string }): Promise<{ id: string }>;
  rotateCredential(key: { id: string; secret: string }): Promise<{ version: number }>;
  forgetCredential(key: {
    id: string;
    detach: boolean;
  }): Promise<{ forgotten: true } | { forgotten: false; referencedBy: CredentialUser[] }>;
}

declare module '../context' {
  interface RpcContext {
    /** Absent reads as "not running". */
    persistentAgents?: PersistentAgentsFacade;
  }
}
