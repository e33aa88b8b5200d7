/*
 * Translates HTTP calls into calls on the relay's rules, once for computers and once for agents.
 * Both sides split the path, check who is calling and then choose by a short key made of the
 * method and the parts of the path that are present. Computers prove themselves with a device
 * token, agents with the token of a single connection. A path outside their area gives undefined
 * instead of a refusal.
 */
import { randomUUID } from 'node:crypto';
import type { OutboundEnvelope } from '../../../main/src/services/persistentAgents/connectors/bridge/relayClient';
import type { Accounts } from './accounts';
import { CloudRefusal } from './refusal';
import type { RelayConnection, RelayRules } from './relayRules';
import type { Route } from './server';

/** What a computer asks of the relay. */
export function relayRoutes(relay: RelayRules, accounts: Accounts, origin: () => string): Route {
  return ({ method, path, query, headers, body: sent }) => {
    // "/bridge/v1/connections/7/outbound/9" gives id "7", action "outbound" and envelope "9". The
    // slice drops the empty part before the first slash.
    const [area, version, collection, id = '', action, envelope] = path
      .split('/')
      .slice(1)
      .map(decodeURIComponent);
    if (area !== 'bridge' || version !== 'v1' || collection !== 'connections') return undefined;
    const device = accounts.byToken(headers.authorization);
    // Checked after the token, so an unknown device hears 401 whatever protocol it speaks.
    if (headers['halvoran-relay-protocol'] !== '1')
      throw new CloudRefusal(426, 'protocol', { min: 1, max: 1 });
    const body = sent as Record<string, never>;
    // Looked up only when a case needs it, because creating and listing come without an id.
    const connection = () => relay.of(device, id);
    // The pairing code goes to every transport, the token only to relay-http, whose agents call
    // with it directly.
    const access = ({ pairingCode, token, transport }: RelayConnection) => ({
      ...{ pairingCode, ...(transport === 'relay-http' && { token }) },
    });
    // Ids are replaced by placeholders and absent parts dropped: a GET on the collection gives
    // "GET", on one inbox "GET :id inbound".
    switch ([method, id && ':id', action, envelope && ':envelope'].filter(Boolean).join(' ')) {
      case 'POST': {
        const created = relay.create(device, body['transport'] ?? '', body['label'] ?? null);
        // The origin is asked for at each creation, so it needn't be known yet when the routes are
        // set up.
        const urls = { mcpUrl: `${origin()}/mcp`, httpBase: `${origin()}/agent/${created.id}` };
        return { status: 201, body: { connectionId: created.id, ...urls, ...access(created) } };
      }
      case 'GET': {
        const own = relay.connections.filter(({ accountId }) => accountId === device.accountId);
        const listed = own.map(({ id, state, label, pairedClient }) => ({ id, state, label, pairedClient }));
        return { body: { connections: listed } };
      }
      case 'GET :id inbound': {
        // A parameter that is absent becomes 0, since Number(null) is 0.
        const [epoch, after, limit] = ['epoch', 'after', 'limit'].map((name) => Number(query.get(name)));
        return { body: relay.page(connection(), { epoch: epoch!, after: after!, limit: limit! }) };
      }
      case 'POST :id ack':
        return { body: relay.acknowledge(connection(), body as unknown as { epoch: number; upTo: number }) };
      case 'POST :id outbound':
        return { body: relay.post(connection(), body['envelope'] as unknown as OutboundEnvelope) };
      case 'DELETE :id outbound :envelope':
        return { body: {} };
      case 'POST :id repair': {
        // The answer carries the access data and epoch as they are after the repair.
        const repaired = relay.repair(connection());
        return { body: { ...access(repaired), epoch: repaired.epoch } };
      }
      case 'POST :id revoke':
        connection().state = 'revoked';
        return { body: {} };
      default:
        return undefined;
    }
  };
}

/** What an agent calls that has got its instructions as a text. */
export function agentRoutes(relay: RelayRules): Route {
  return ({ method, path, query, headers, body: sent }) => {
    const [area, id = '', action, message = '', verb] = path.split('/').slice(1).map(decodeURIComponent);
    if (area !== 'agent') return undefined;
    // Comes before the body is looked at, so every agent call needs the id and token of its
    // connection.
    const connection = relay.byAgentToken(id, headers.authorization);
    const body = sent as Record<string, unknown>;
    switch ([method, action, verb].filter(Boolean).join(' ')) {
      case 'POST inbox': {
        const { id: given, text, links = [], kind, pr_url: prUrl, summary, brief_id: briefId } = body;
        // An agent that sends no id gets a random one, so its repeated messages can't be
        // recognized by id.
        const own = { id: String(given ?? randomUUID()), body: text ?? '', links };
        const delivery = { prUrl, summary, briefId };
        // Any kind other than "delivery_report" is received as plain text, and its delivery fields
        // are dropped.
        relay.receive(
          connection,
          kind === 'delivery_report' ? { ...own, kind, delivery } : { ...own, kind: 'text' },
        );
        return { body: {} };
      }
      case 'GET outbox':
        return { body: relay.outbox(connection, Number(query.get('since_cursor') ?? 0)) };
      case 'POST outbox ack':
        // Only a literal true accepts; a missing field or the string "true" counts as declined.
        relay.receipt(connection, message, body['accepted'] === true ? 'acked' : 'declined');
        return { body: {} };
      default:
        return undefined;
    }
  };
}
