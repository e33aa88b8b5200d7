/*
 * Plays the far side of an agent connection in memory and writes down what is asked of it. say
 * appends to one mailbox that pull reads from a cursor on, and send collects in arrived what
 * reconcile later looks up. The operations on a connection, from connect to disconnect, put their
 * entry in calls before doing anything else, so a test can check their order as well as their
 * results.
 */
import type {
  AgentConnector,
  ConnectionHandle,
  InboundBatch,
  InboundMessage,
  OutboundMessage,
} from '../../main/src/orchestrator/persistentAgents';
import type { CapabilityDescriptor, ConnectorDefinition } from '../../shared/types/persistentAgents';

const CAPABILITIES: CapabilityDescriptor = {
  messaging: 'two-way',
  inbound: ['agent-initiated'],
  activityStream: true,
  usage: true,
  control: ['interrupt'],
  taskBriefs: 'message',
  deliveries: 'api',
  attachments: false,
};

export interface ScriptedConnector extends AgentConnector {
  /** Every call so far, as "pull 3" or "send Hello". */
  readonly calls: string[];
  /** What has arrived at the agents. */
  readonly arrived: OutboundMessage[];
  /** An agent writes. Its message waits until it is pulled. */
  say(text: string, more?: Partial<InboundMessage>): void;
}

/**
 * A way of reaching agents whose other side is in memory. All its connections share one mailbox. A test replaces
 * single operations to let them fail.
 */
export function scriptedConnector(given: Partial<ConnectorDefinition> = {}): ScriptedConnector {
  // The spread is shallow and comes last: a test that gives limits replaces the whole object, so
  // it has to name both limits.
  const definition: ConnectorDefinition = {
    id: 'scripted',
    kind: 'native',
    version: 1,
    vendors: ['anthropic', 'other'],
    displayName: 'Scripted',
    connectsVia: 'a key',
    capabilities: CAPABILITIES,
    credentialVendor: 'anthropic',
    transports: [],
    limits: { maxMessageBytes: 1_000, maxLinks: 2 },
    ...given,
  };
  const calls: string[] = [];
  const arrived: OutboundMessage[] = [];
  const mailbox: InboundMessage[] = [];
  let connections = 0;

  return {
    ...{ definition, calls, arrived },
    say(text, more = {}) {
      // Messages stay in the mailbox, so its length numbers them: event-1, event-2 and so on.
      // Giving remoteEventId in more overrides this, for instance to let the same event arrive
      // twice.
      mailbox.push({
        remoteEventId: `event-${mailbox.length + 1}`,
        author: 'agent',
        kind: 'text',
        body: text,
        links: [],
        remoteCreatedAt: Date.now(),
        ...more,
      });
    },
    availability: () => ({ state: 'ok', message: null, retryAt: null }),
    async connect({ connectionId }) {
      calls.push('connect');
      connections += 1;
      const remoteId = `${definition.id}-${connections}`;
      // A native connector needs no pairing. For another kind the token is built from the remote
      // id, so the first connection of "scripted" gets token-scripted-1.
      return {
        ...{ remoteId, remote: {}, transport: 'api', inboundCursor: null, relayEpoch: null, facts: [] },
        pairing:
          definition.kind === 'native'
            ? null
            : {
                ...{ kind: 'bridge', connectionId, transport: 'relay-http', mcpUrl: '', httpBase: '' },
                ...{ pairingCode: null, pairingExpiresAt: null },
                oneTimeToken: `token-${remoteId}`,
                instructionBrief: `Use token-${remoteId}.`,
              },
      };
    },
    async verify() {
      calls.push('verify');
      return { probe: { body: 'Are you there?' } };
    },
    async pull(_: ConnectionHandle, cursor): Promise<InboundBatch> {
      calls.push(`pull ${cursor ?? 0}`);
      // The cursor is the number of messages already seen, as text. With three messages and cursor
      // "2", the third is returned and the next cursor is "3". An old cursor brings the same
      // messages again.
      const messages = mailbox.slice(Number(cursor ?? 0));
      const nextCursor = String(mailbox.length);
      return {
        ...{ messages, receipts: [], activity: [], observed: [], nextCursor, hasMore: false },
        ackToken: nextCursor,
      };
    },
    async acknowledge(_, ackToken) {
      calls.push(`acknowledge ${ackToken}`);
    },
    async send(_, message) {
      calls.push(`send ${message.body}`);
      // A message id that is here already is not stored again, yet the answer is still "sent",
      // with duplicate set.
      const duplicate = arrived.some(({ id }) => id === message.id);
      if (!duplicate) arrived.push(message);
      return { state: 'sent', acceptedAt: new Date().toISOString(), duplicate };
    },
    async reconcile(_, items) {
      calls.push(`reconcile ${items.length}`);
      return items.map(({ messageId }) =>
        arrived.some(({ id }) => id === messageId)
          ? { messageId, outcome: 'found', receipt: { state: 'sent', acceptedAt: new Date().toISOString() } }
          : { messageId, outcome: 'not_found' },
      );
    },
    async disconnect() {
      calls.push('disconnect');
    },
    async control(_, verb) {
      calls.push(`control ${verb}`);
    },
  };
}
