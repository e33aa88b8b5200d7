/*
 * Plays the mailboxes between a computer and its agents, held in memory. A message to the computer
 * goes through receive, which numbers it and rings, and stays in inbound until acknowledge or
 * expire removes it. A message to the agent goes through post into outbound, and outbox hands it
 * over and sends a receipt back through receive. The computer has to fetch a page before it may
 * acknowledge it, because served bounds what it can confirm. A repair raises the epoch, so reading
 * starts over while the messages stay.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import type { OutboundEnvelope } from '../../../main/src/services/persistentAgents/connectors/bridge/relayClient';
import type { CloudDeviceEntry } from './accounts';
import { CloudRefusal } from './refusal';

const MAX_ACTIVE_CONNECTIONS = 20;
const MAX_BODY_BYTES = 65_536;

interface Inbound {
  relaySeq: number;
  id: string;
  kind: 'text' | 'receipt' | 'delivery_report';
  createdAt: string;
  [field: string]: unknown;
}

export interface RelayConnection {
  id: string;
  accountId: string;
  label: string | null;
  transport: string;
  state: 'active' | 'revoked';
  epoch: number;
  /** Of the agent. Each repair makes a new one. */
  token: string;
  pairingCode: string;
  pairedClient: { name: string; redirectHost: string; pairedAt: number } | null;
  /** To this computer, oldest first, without what it has acknowledged. */
  inbound: Inbound[];
  /**
   * The highest number given to an inbound message so far. It keeps growing through
   * acknowledgements, expiry and repairs, so a number is not used twice.
   */
  head: number;
  /** How far this computer has been served since the last repair. */
  served: number;
  /**
   * The range that was dropped unread, both ends included, or null once the computer has
   * acknowledged past it.
   */
  expired: { from: number; to: number } | null;
  /**
   * Ids stay here after their messages are gone, so a late repeat still gets its first number.
   */
  inboundIds: Map<string, number>;
  /** To the agent, in the order of its cursor. */
  outbound: (OutboundEnvelope & { createdAt: string; isPickedUp: boolean })[];
}

/** The mailboxes between computers and agents, without HTTP. */
export class RelayRules {
  readonly connections: RelayConnection[] = [];

  constructor(
    private readonly ring: (connection: RelayConnection) => void,
    private readonly now: () => number = Date.now,
  ) {}

  // ---- for a computer

  create({ accountId }: CloudDeviceEntry, transport: string, label: string | null): RelayConnection {
    // Revoked connections do not count. With 20 active ones the next is refused.
    const active = this.connections.filter((one) => one.accountId === accountId && one.state === 'active');
    if (active.length >= MAX_ACTIVE_CONNECTIONS) {
      throw new CloudRefusal(409, 'connection_limit', { max: MAX_ACTIVE_CONNECTIONS });
    }
    const connection: RelayConnection = {
      ...{ id: `c_${base32Id()}`, accountId, label, transport, state: 'active', epoch: 1 },
      ...{ token: '', pairingCode: '', pairedClient: null, inbound: [], head: 0, served: 0, expired: null },
      ...{ inboundIds: new Map(), outbound: [] },
    };
    this.letIn(connection);
    this.connections.push(connection);
    return connection;
  }

  /**
   * Replaces both secrets and forgets the paired client. The old token stops working at once,
   * since byAgentToken compares with the current one.
   */
  private letIn(connection: RelayConnection): void {
    connection.token = `hva_${randomBytes(24).toString('base64url')}`;
    connection.pairingCode = randomBytes(4).toString('hex').toUpperCase();
    connection.pairedClient = null;
  }

  /**
   * A connection of another account looks the same as one that does not exist. Only the owner
   * learns that it has been revoked.
   */
  of({ accountId }: CloudDeviceEntry, id: string): RelayConnection {
    const connection = this.connections.find((one) => one.id === id && one.accountId === accountId);
    if (!connection) throw new CloudRefusal(404, 'not_found');
    if (connection.state === 'revoked') throw new CloudRefusal(410, 'connection_revoked');
    return connection;
  }

  page(connection: RelayConnection, query: { epoch: number; after: number; limit: number }) {
    const { epoch, head, expired } = connection;
    // A position from another epoch means nothing here, so reading starts again at 0.
    const after = query.epoch === epoch ? query.after : 0;
    const items = connection.inbound.filter(({ relaySeq }) => relaySeq > after).slice(0, query.limit);
    // served only grows within an epoch. It includes the end of an expired range, otherwise a
    // computer that finds nothing but a gap could not acknowledge it.
    connection.served = Math.max(connection.served, items.at(-1)?.relaySeq ?? 0, expired?.to ?? 0);
    // The gap is told until the reader is past it: with 3 to 5 expired, a query after 4 still gets
    // it and one after 5 does not.
    return { epoch, items, head, ...(expired && expired.to > after && { gap: expired }) };
  }

  /**
   * Drops everything up to and including upTo. Repeating it does no harm, but after a repair it is
   * refused until a page has been served again.
   */
  acknowledge(connection: RelayConnection, { epoch, upTo }: { epoch: number; upTo: number }) {
    if (epoch !== connection.epoch) throw new CloudRefusal(409, 'stale_epoch', { epoch: connection.epoch });
    const { served } = connection;
    if (upTo > served) throw new CloudRefusal(409, 'ack_beyond_served', { maxServed: served });
    connection.inbound = connection.inbound.filter(({ relaySeq }) => relaySeq > upTo);
    if (connection.expired && connection.expired.to <= upTo) connection.expired = null;
    return { acked: upTo };
  }

  post({ outbound }: RelayConnection, { id, kind, body, links }: OutboundEnvelope) {
    // The number is the place in outbound plus one. Nothing here takes messages out of that list,
    // so a repeat finds its first number and the agent's cursors stay valid.
    const known = outbound.findIndex((one) => one.id === id);
    if (known >= 0) return { relaySeq: known + 1, duplicate: true };
    if (Buffer.byteLength(body) > MAX_BODY_BYTES) throw new CloudRefusal(413, 'too_large');
    const createdAt = new Date(this.now()).toISOString();
    outbound.push({ id, kind, body, links, createdAt, isPickedUp: false });
    return { relaySeq: outbound.length, duplicate: false };
  }

  repair(connection: RelayConnection): RelayConnection {
    this.letIn(connection);
    // The inbound messages and head are kept. The new epoch makes page send again whatever has not
    // been acknowledged.
    connection.epoch += 1;
    connection.served = 0;
    return connection;
  }

  // ---- for the agent

  byAgentToken(id: string, authorization: string | undefined): RelayConnection {
    // An unknown id, a revoked connection and a wrong token all end in the same 401.
    const connection = this.connections.find((one) => one.id === id && one.state === 'active');
    if (!connection || authorization !== `Bearer ${connection.token}`)
      throw new CloudRefusal(401, 'unauthorized');
    return connection;
  }

  /** A person lets the agent's application in by the code. */
  pair(id: string, client: { name: string; redirectHost: string }): void {
    this.connection(id).pairedClient = { ...client, pairedAt: this.now() };
  }

  say(id: string, text: string, links: string[] = []): void {
    this.receive(this.connection(id), { id: randomUUID(), kind: 'text', body: text, links });
  }

  /**
   * Numbers a message and rings for it. A known id returns its first number without storing or
   * ringing again, and the message is in the mailbox before the bell goes.
   */
  receive(
    connection: RelayConnection,
    given: Pick<Inbound, 'id' | 'kind'> & Record<string, unknown>,
  ): number {
    const known = connection.inboundIds.get(given.id);
    if (known !== undefined) return known;
    const relaySeq = ++connection.head;
    connection.inboundIds.set(given.id, relaySeq);
    connection.inbound.push({ ...given, relaySeq, createdAt: new Date(this.now()).toISOString() });
    this.ring(connection);
    return relaySeq;
  }

  outbox(connection: RelayConnection, cursor: number) {
    // The cursor is the count of messages already taken: with 5 stored, cursor 3 gives the fourth
    // and fifth and returns "5".
    const messages = connection.outbound.slice(cursor);
    for (const message of messages) {
      if (!message.isPickedUp) this.receipt(connection, message.id, 'picked_up');
      message.isPickedUp = true;
    }
    return {
      messages: messages.map(({ id, kind, body: text, links, createdAt }) => ({
        ...{ id, kind, text, links, created_at: createdAt },
      })),
      cursor: String(connection.outbound.length),
    };
  }

  /**
   * The id is made of event and message, so receive keeps one receipt for each pair however often
   * it is reported.
   */
  receipt(connection: RelayConnection, refId: string, event: 'picked_up' | 'acked' | 'declined'): void {
    const at = new Date(this.now()).toISOString();
    this.receive(connection, {
      id: `rcpt:${event}:${refId}`,
      kind: 'receipt',
      receipt: { event, refId, at },
    });
  }

  /** Whatever nobody has fetched is too old now. */
  expire(id: string): void {
    const connection = this.connection(id);
    const [first] = connection.inbound;
    // With 3, 4 and 5 waiting this notes 3 to 5. An empty mailbox leaves an earlier range as it
    // is.
    if (first) connection.expired = { from: first.relaySeq, to: connection.head };
    connection.inbound = [];
  }

  private connection(id: string): RelayConnection {
    return this.connections.find((one) => one.id === id)!;
  }
}

function base32Id(): string {
  // 256 is a multiple of 32, so the remainder favours no letter. Sixteen bytes give sixteen
  // characters.
  return Array.from(randomBytes(16), (byte) => 'abcdefghijklmnopqrstuvwxyz234567'[byte % 32]).join('');
}
