/** The stored rows of outside agents, and what they mean. Nothing here throws, whatever a row holds. */
import {
  AGENT_VENDORS,
  type CapabilityDescriptor,
  CONNECTION_STATES,
  CONNECTOR_KINDS,
  CREDENTIAL_STATES,
  CREDENTIAL_VENDORS,
  isOneOf,
  MESSAGE_AUTHORS,
  MESSAGE_DIRECTIONS,
  MESSAGE_KINDS,
  SEND_STATES,
  SWAP_STATES,
  type SwapState,
  USAGE_COVERAGES,
  VERIFIED_FLAGS,
  type VerifiedFlag,
  type VerifyFact,
} from '../../../../shared/types/persistentAgents';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import type { ConnectionHandle } from './connector';

/**
 * The text columns that hold one of a few known values, such as vendor here, are typed as plain
 * strings, since the database may hold a value this release does not list. Narrow them with the
 * to… functions below before comparing or passing them on.
 */
export interface AgentRow {
  id: string;
  handle: string;
  display_name: string;
  vendor: string;
  github_login: string | null;
  archived_at: string | null;
  created_at: string;
  updated_at: string;
}

/**
 * The JSON columns stay unparsed here. Read capabilities_json through parseCapabilities,
 * verify_json through parseVerifyFacts and remote_json through parseRemote, which bring a damaged
 * value down to an empty or fallback one.
 */
export interface ConnectionRow {
  id: string;
  agent_id: string;
  kind: string;
  connector_id: string;
  connector_version: number;
  transport: string | null;
  state: string;
  credential_id: string | null;
  remote_id: string | null;
  remote_json: string | null;
  inbound_cursor: string | null;
  relay_epoch: number | null;
  capabilities_json: string;
  verify_json: string | null;
  is_current: number;
  generation: number;
  connect_state: string | null;
  swap_state: string | null;
  swap_from_connection_id: string | null;
  swap_started_at: string | null;
  swap_error: string | null;
  remote_revoke_state: string | null;
  remote_revoke_attempts: number;
  remote_revoke_next_at: string | null;
  remote_revoke_error: string | null;
  remote_status_json: string | null;
  rate_limited_until: string | null;
  auth_retry_at: string | null;
  error_kind: string | null;
  last_error: string | null;
  last_seen_at: string | null;
  verified_at: string | null;
  replaced_at: string | null;
  created_at: string;
  updated_at: string;
}

export interface MessageRow {
  rowid: number;
  id: string;
  agent_id: string;
  connection_id: string;
  direction: string;
  author: string;
  kind: string;
  body: string;
  links_json: string | null;
  delivery_json: string | null;
  attachments_json: string | null;
  remote_out_seq: number | null;
  remote_event_id: string | null;
  remote_created_at: string | null;
  is_probe: number;
  send_state: string | null;
  send_attempts: number;
  reconcile_attempts: number;
  next_attempt_at: string | null;
  last_error: string | null;
  content_hash: string | null;
  claim_generation: number | null;
  sent_at: string | null;
  picked_up_at: string | null;
  remote_ack: string | null;
  remote_ack_at: string | null;
  read_at: string | null;
  created_at: string;
  updated_at: string;
}

/**
 * The row carries the ciphertext itself, whereas toConnectionHandle hands on no more than the id
 * and the version.
 */
export interface CredentialRow {
  id: string;
  vendor: string;
  label: string;
  secret_ciphertext: Buffer;
  fingerprint: string;
  state: string;
  version: number;
  last_error: string | null;
  last_verified_at: string | null;
  created_at: string;
  updated_at: string;
}

export interface ActivityRow {
  id: string;
  agent_id: string;
  connection_id: string;
  scope: string | null;
  kind: string;
  summary: string | null;
  detail_json: string | null;
  remote_event_id: string | null;
  occurred_at: string;
}

/**
 * A null figure is a value of its own, distinct from a zero, so keep the two apart when adding
 * rows up.
 */
export interface UsageRow {
  agent_id: string;
  connection_id: string;
  remote_scope: string;
  input_tokens: number | null;
  output_tokens: number | null;
  cache_read_tokens: number | null;
  cache_creation_tokens: number | null;
  active_seconds: number | null;
  cost_usd: number | null;
  coverage: string;
  computed_at: string;
}

/** What a connection can do, as it was when the connector last said so, and what it has been seen to do. */
export interface Capabilities {
  descriptor: CapabilityDescriptor;
  /**
   * Reads as 0 when the stored value had no usable descriptor or no numeric version.
   */
  descriptorVersion: number;
  /** When each was first seen. */
  observed: Partial<Record<VerifiedFlag, string>>;
}

/**
 * The least a connection can claim, and what parseCapabilities falls back to unless its caller
 * passes something else. Against it isFlagDeclared answers true for delivery alone.
 */
export const ALL_FALSE_DESCRIPTOR: CapabilityDescriptor = {
  messaging: 'inbound-only',
  inbound: [],
  activityStream: false,
  usage: false,
  control: [],
  taskBriefs: 'message',
  deliveries: 'github-only',
  attachments: false,
};

/**
 * Tests the fields by value, but the two lists just for being arrays, not for what they contain.
 * One bad field rejects the whole descriptor, so a new required field added here makes older
 * stored descriptors read as the fallback.
 */
export function isDescriptor(value: unknown): value is CapabilityDescriptor {
  return (
    isRecord(value) &&
    isOneOf(['two-way', 'inbound-only'], value.messaging) &&
    isOneOf(['structured', 'message'], value.taskBriefs) &&
    isOneOf(['api', 'agent-reported', 'github-only'], value.deliveries) &&
    [value.inbound, value.control].every(Array.isArray) &&
    [value.activityStream, value.usage, value.attachments].every((flag) => typeof flag === 'boolean')
  );
}

/** Whether the descriptor still says that a connection can do what it was seen to do. */
export function isFlagDeclared(descriptor: CapabilityDescriptor, flag: VerifiedFlag): boolean {
  // Typed as a full Record, so a flag added to VerifiedFlag does not compile until it gets a rule
  // here. Delivery depends on no descriptor field and therefore stays declared.
  const declared: Record<VerifiedFlag, boolean> = {
    'round-trip': descriptor.messaging === 'two-way',
    delivery: true,
    activity: descriptor.activityStream,
    usage: descriptor.usage,
    control: descriptor.control.length > 0,
    attachments: descriptor.attachments,
  };
  return declared[flag];
}

/**
 * Treats the descriptor as all or nothing, but the observed flags one by one. The text {} yields
 * the fallback with version 0 and nothing observed.
 */
export function parseCapabilities(
  json: string | null,
  fallback: CapabilityDescriptor = ALL_FALSE_DESCRIPTOR,
): Capabilities {
  const stored = parsedJson(json);
  // Without a valid descriptor the observed flags are dropped too, even if they are well formed,
  // so they do not end up beside a descriptor they were not stored with.
  if (!isRecord(stored) || !isDescriptor(stored.descriptor)) {
    return { descriptor: fallback, descriptorVersion: 0, observed: {} };
  }
  const { descriptor, descriptorVersion, observed } = stored;
  // From control with a time, unknown with a time and usage with the number 5, just control is
  // left: unknown is no listed flag, and 5 is no time text. The text itself is not checked for
  // being a date.
  const seen = Object.entries(isRecord(observed) ? observed : {}).filter(
    ([flag, at]) => isOneOf(VERIFIED_FLAGS, flag) && typeof at === 'string',
  );
  return {
    descriptor,
    descriptorVersion: typeof descriptorVersion === 'number' ? descriptorVersion : 0,
    observed: Object.fromEntries(seen),
  };
}

/**
 * Drops bad entries singly, so one unreadable fact does not hide its neighbours. A value that is
 * no array gives an empty list.
 */
export function parseVerifyFacts(json: string | null): VerifyFact[] {
  const stored = parsedJson(json);
  return Array.isArray(stored) ? stored.filter(isVerifyFact) : [];
}

/**
 * A fact without a time must say so with null. If the key is missing altogether, at is undefined
 * and the fact is rejected.
 */
function isVerifyFact(fact: unknown): fact is VerifyFact {
  return (
    isRecord(fact) &&
    typeof fact.key === 'string' &&
    typeof fact.label === 'string' &&
    (fact.at === null || typeof fact.at === 'string') &&
    isOneOf(['done', 'waiting', 'failed'], fact.status)
  );
}

export function parseRemote(json: string | null): Record<string, unknown> {
  const stored = parsedJson(json);
  return isRecord(stored) ? stored : {};
}

/**
 * Filters by type alone; whether a text is a usable link is not decided here.
 */
export function parseLinks(json: string | null): string[] {
  const stored = parsedJson(json);
  return Array.isArray(stored) ? stored.filter((link) => typeof link === 'string') : [];
}

/** A text that no release knows reads as the fallback. */
const coercer =
  <Value extends string>(values: readonly Value[], fallback: Value) =>
  (stored: string | null): Value =>
    isOneOf(values, stored) ? stored : fallback;

export const toVendor = coercer(AGENT_VENDORS, 'other');
export const toConnectorKind = coercer(CONNECTOR_KINDS, 'native');
export const toConnectionState = coercer(CONNECTION_STATES, 'pending');
export const toMessageDirection = coercer(MESSAGE_DIRECTIONS, 'local');
export const toMessageAuthor = coercer(MESSAGE_AUTHORS, 'local');
export const toMessageKind = coercer(MESSAGE_KINDS, 'text');
/**
 * The fallback matters: an unknown state read as queued would look ready to be sent again, whereas
 * ambiguous says that the outcome is open. A null reads as ambiguous too, so test for null first
 * where a message has no send state.
 */
export const toSendState = coercer(SEND_STATES, 'ambiguous');
export const toCredentialVendor = coercer(CREDENTIAL_VENDORS, 'anthropic');
export const toCredentialState = coercer(CREDENTIAL_STATES, 'ok');
export const toUsageCoverage = coercer(USAGE_COVERAGES, 'none');

/**
 * Null is a regular answer here, so this does not go through coercer. An unknown text reads the
 * same as no swap.
 */
export function toSwapState(stored: string | null): SwapState | null {
  return isOneOf(SWAP_STATES, stored) ? stored : null;
}

/**
 * Joins both rows into the shape that connectors receive, with texts narrowed and remote_json
 * parsed. The caller has to supply the credential's version, because the connection row stores its
 * id alone.
 */
export function toConnectionHandle(
  connection: ConnectionRow,
  agent: AgentRow,
  credentialVersion: number | null,
): ConnectionHandle {
  const { credential_id: credentialId } = connection;
  // Id and version are needed together; if either is null, the handle has no credential. Both
  // operands are constant bindings, which lets TypeScript carry the null checks through
  // hasCredential into the object below.
  const hasCredential = credentialId !== null && credentialVersion !== null;
  return {
    connectionId: connection.id,
    agentId: agent.id,
    agentHandle: agent.handle,
    agentDisplayName: agent.display_name,
    vendor: toVendor(agent.vendor),
    connectorId: connection.connector_id,
    connectorVersion: connection.connector_version,
    kind: toConnectorKind(connection.kind),
    transport: connection.transport,
    state: toConnectionState(connection.state),
    generation: connection.generation,
    remoteId: connection.remote_id,
    remote: parseRemote(connection.remote_json),
    credential: hasCredential ? { id: credentialId, version: credentialVersion } : null,
    inboundCursor: connection.inbound_cursor,
    relayEpoch: connection.relay_epoch,
  };
}
