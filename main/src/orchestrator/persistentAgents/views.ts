/** What people see of the stored rows. Never a secret, and nothing here throws, whatever a row holds. */
import {
  type AgentActivityView,
  type AgentConnectionView,
  type AgentUsageFigures,
  type AgentUsageView,
  type ConnectorAvailability,
  type CredentialView,
  isConnectorCallable,
  isOneOf,
  isValidLink,
  type PersistentAgentView,
  REVOKE_SURFACE_AFTER,
  type RemoteRevokeView,
  type ThreadMessage,
  USAGE_COVERAGES,
  type VerifyFact,
} from '../../../../shared/types/persistentAgents';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import type { AgentConnector, ConnectionHandle } from './connector';
import { type CredentialUse, toCredentialUser } from './credentials';
import type { AgentConnections, AgentDirectory } from './directory';
import { normalizeIso } from './foreignText';
import {
  type ActivityRow,
  type AgentRow,
  type ConnectionRow,
  type CredentialRow,
  type MessageRow,
  parseCapabilities,
  parseLinks,
  parseVerifyFacts,
  toConnectionHandle,
  toConnectionState,
  toConnectorKind,
  toCredentialState,
  toCredentialVendor,
  toMessageAuthor,
  toMessageDirection,
  toMessageKind,
  toSendState,
  toSwapState,
  toUsageCoverage,
  toVendor,
  type UsageRow,
} from './rows';

/** Undefined for a connector that is not there. */
export type ConnectorLookup = (connectorId: string) => AgentConnector | undefined;

/**
 * Stands in for the name of a connector that the lookup does not find.
 */
const CONNECTOR_DISABLED_COPY = 'A connection that is switched off';
const DISABLED_AVAILABILITY: ConnectorAvailability = {
  state: 'disabled',
  message: 'This way of reaching agents is switched off.',
  retryAt: null,
};

/** A connector that fails to say how it stands cannot be used. */
export function availabilityOf(
  connector: AgentConnector | undefined,
  handle?: ConnectionHandle,
): ConnectorAvailability {
  try {
    // An undefined connector and one that throws end in the same answer, so callers need not tell
    // them apart.
    return connector?.availability(handle) ?? DISABLED_AVAILABILITY;
  } catch {
    return DISABLED_AVAILABILITY;
  }
}

export function isCallable(connector: AgentConnector | undefined, handle?: ConnectionHandle): boolean {
  // Goes through `availabilityOf`, so a missing or failing connector is judged by the disabled
  // answer and causes no error here.
  return isConnectorCallable(availabilityOf(connector, handle));
}

/** As the connector tells them now, otherwise as they were stored. */
export function factsFor(
  row: ConnectionRow,
  handle: ConnectionHandle | undefined,
  connector: AgentConnector | undefined,
): VerifyFact[] {
  try {
    // Undefined without a handle, without a connector or when the connector does not offer
    // `describeFacts`; the stored facts are used then.
    const facts = handle && connector?.describeFacts?.(handle);
    // An empty list counts as an answer too and hides the stored facts.
    if (facts) return facts;
  } catch {
    // What is stored says it too, if not as fresh.
  }
  return parseVerifyFacts(row.verify_json);
}

/** The one that was last spoken to comes first. */
export function buildAgentViews(directory: AgentDirectory, lookup: ConnectorLookup): PersistentAgentView[] {
  // An agent without messages is placed by the time it was created, so a new one can stand above
  // older conversations.
  const lastActivity = (view: PersistentAgentView) => view.lastMessageAt ?? view.createdAt;
  return directory.agents
    .map((agent) => buildAgentView(agent, directory, lookup))
    .toSorted((one, other) => {
      const [at, otherAt] = [lastActivity(one), lastActivity(other)];
      // The times are compared as text, which matches their order in time as long as they share
      // one ISO format. With 10:00 against 09:00 on the same day the result is -1 and the later
      // one goes first; equal times give 0 and keep their order.
      return at > otherAt ? -1 : Number(at < otherAt);
    });
}

/**
 * Shared by the agents that have no entry in the map, so it must be read and not changed.
 */
const NO_CONNECTIONS: AgentConnections = { current: null, swap: null, retired: [], lastSwitchError: null };

function buildAgentView(
  agent: AgentRow,
  directory: AgentDirectory,
  lookup: ConnectorLookup,
): PersistentAgentView {
  // The directory was loaded beforehand; building a view looks things up in its maps and runs no
  // query of its own.
  const { current, swap, retired, lastSwitchError } = directory.connections.get(agent.id) ?? NO_CONNECTIONS;
  const toView = (row: ConnectionRow) => buildConnectionView(row, agent, directory.credentials, lookup);
  // A swap whose state comes out as null here is not shown: `pendingSwitch` is then null even
  // though there is a row.
  const swapState = toSwapState(swap?.swap_state ?? null);
  return {
    id: agent.id,
    handle: agent.handle,
    displayName: agent.display_name,
    vendor: toVendor(agent.vendor),
    githubLogin: agent.github_login,
    archivedAt: agent.archived_at,
    createdAt: agent.created_at,
    unreadCount: directory.unread.get(agent.id) ?? 0,
    lastMessageAt: directory.lastMessageAt.get(agent.id) ?? null,
    connection: current && toView(current),
    pendingSwitch: swap &&
      swapState && {
        connectionId: swap.id,
        swapState,
        startedAt: swap.swap_started_at ?? swap.created_at,
        connection: toView(swap),
      },
    lastSwitchError,
    retiredConnections: retired.flatMap((row) => {
      const remoteRevoke = toRemoteRevoke(row);
      const connectorDisplayName = displayNameOf(lookup(row.connector_id));
      // A retired connection is listed only while its remote revoke is pending or was given up.
      // The others yield an empty array, which `flatMap` drops.
      return remoteRevoke ? [{ connectionId: row.id, connectorDisplayName, remoteRevoke }] : [];
    }),
  };
}

/**
 * Serves the current connection and the one being switched to alike, so both show the same
 * details.
 */
function buildConnectionView(
  row: ConnectionRow,
  agent: AgentRow,
  credentials: ReadonlyMap<string, CredentialRow>,
  lookup: ConnectorLookup,
): AgentConnectionView {
  const connector = lookup(row.connector_id);
  // The handle carries the version of the key as loaded in this directory, or null if the key is
  // not among those loaded. It is then used for the availability, the facts and the paired client,
  // so these rest on the same data.
  const handle = toConnectionHandle(row, agent, credentials.get(row.credential_id ?? '')?.version ?? null);
  // Kept in a variable because the view adds `surfaced` to it. The comparison there includes the
  // limit: the attempt that reaches `REVOKE_SURFACE_AFTER` already counts.
  const remoteRevoke = toRemoteRevoke(row);
  return {
    id: row.id,
    connectorId: row.connector_id,
    connectorDisplayName: displayNameOf(connector),
    kind: toConnectorKind(row.kind),
    transport: row.transport,
    state: toConnectionState(row.state),
    availability: availabilityOf(connector, handle),
    capabilities: parseCapabilities(row.capabilities_json).descriptor,
    errorKind: row.error_kind,
    lastError: row.last_error,
    lastSeenAt: row.last_seen_at,
    verifiedAt: row.verified_at,
    rateLimitedUntil: row.rate_limited_until,
    facts: factsFor(row, handle, connector),
    pairedClient: toPairedClient(handle.remote.pairedClient),
    remoteRevoke: remoteRevoke && {
      ...remoteRevoke,
      surfaced: remoteRevoke.attempts >= REVOKE_SURFACE_AFTER,
    },
  };
}

function displayNameOf(connector: AgentConnector | undefined): string {
  return connector?.definition.displayName ?? CONNECTOR_DISABLED_COPY;
}

/** Null without one, and once it is done. */
function toRemoteRevoke(row: ConnectionRow): RemoteRevokeView | null {
  const {
    remote_revoke_state: state,
    remote_revoke_attempts: attempts,
    remote_revoke_error: lastError,
  } = row;
  // `isOneOf` also narrows the type, so the stored text can be returned as a state of the view. A
  // null or unknown state gives null.
  return isOneOf(['pending', 'gave_up'], state) ? { state, attempts, lastError } : null;
}

function toPairedClient(stored: unknown): AgentConnectionView['pairedClient'] {
  // The stored value has no known shape, so it is checked field by field. Without a host as text
  // there is no paired client to show.
  if (!isRecord(stored) || typeof stored.redirectHost !== 'string') return null;
  const pairedAt = normalizeIso(stored.pairedAt, null);
  const name = typeof stored.name === 'string' ? stored.name : null;
  // A time that cannot be read drops the whole entry, while a missing name only leaves `name`
  // null.
  return pairedAt === null ? null : { name, redirectHost: stored.redirectHost, pairedAt };
}

export function buildThreadMessageView(row: MessageRow): ThreadMessage {
  const direction = toMessageDirection(row.direction);
  // Fields about sending are filled for outbound messages only. An inbound row shows null for them
  // and 0 attempts, whatever its columns hold; `readAt` is the reverse and is filled for inbound
  // ones.
  const isOut = direction === 'out';
  return {
    id: row.id,
    connectionId: row.connection_id,
    direction,
    author: toMessageAuthor(row.author),
    kind: toMessageKind(row.kind),
    body: row.body,
    links: parseLinks(row.links_json).flatMap((url) => {
      const domain = hostOf(url);
      // An address that is not a valid link has an empty domain and is left out, so the view may
      // have fewer links than the row.
      return domain ? [{ url, domain }] : [];
    }),
    delivery: parseDelivery(row.delivery_json),
    createdAt: row.created_at,
    remoteCreatedAt: row.remote_created_at,
    isProbe: row.is_probe === 1,
    sendState: isOut && row.send_state !== null ? toSendState(row.send_state) : null,
    sendAttempts: isOut ? row.send_attempts : 0,
    nextAttemptAt: isOut ? row.next_attempt_at : null,
    lastError: isOut ? row.last_error : null,
    sentAt: isOut ? row.sent_at : null,
    pickedUpAt: isOut ? row.picked_up_at : null,
    remoteAck: isOut && isOneOf(['acked', 'declined'], row.remote_ack) ? row.remote_ack : null,
    readAt: direction === 'in' ? row.read_at : null,
  };
}

/** A person may follow it, so only the address of a page counts: others run scripts or open programs. */
function parseDelivery(json: string | null): ThreadMessage['delivery'] {
  const stored = parsedJson(json);
  // Without a valid link the whole delivery is null, even if a summary is stored. The other two
  // fields are optional and become null one by one.
  if (!isRecord(stored) || !isValidLink(stored.prUrl)) return null;
  const { prUrl, summary, briefId } = stored;
  return {
    prUrl,
    prDomain: hostOf(prUrl),
    summary: typeof summary === 'string' ? summary : null,
    briefId: typeof briefId === 'string' ? briefId : null,
  };
}

/** The empty text for what is no address of a page. */
function hostOf(url: string): string {
  // The check comes first because `new URL` throws on text it cannot parse. `host` includes a port
  // that is not the default one, so a reader sees it too.
  return isValidLink(url) ? new URL(url).host : '';
}

/**
 * Fields are picked by name and the row is not spread, so a column added to it later does not
 * reach the view unnoticed. The caller has to pass the uses of this very key, as they are not
 * filtered here.
 */
export function buildCredentialView(row: CredentialRow, uses: readonly CredentialUse[]): CredentialView {
  return {
    id: row.id,
    vendor: toCredentialVendor(row.vendor),
    label: row.label,
    fingerprint: row.fingerprint,
    state: toCredentialState(row.state),
    version: row.version,
    lastVerifiedAt: row.last_verified_at,
    createdAt: row.created_at,
    referencedBy: uses.map(toCredentialUser),
  };
}

export function buildActivityView(row: ActivityRow): AgentActivityView {
  const { id, connection_id: connectionId, scope, kind, summary, occurred_at: occurredAt } = row;
  // Also picked one by one, which keeps other columns of the row out of the view.
  return { id, connectionId, scope, kind, summary, occurredAt };
}

/**
 * Builds the rows first and derives both the totals and the overall coverage from them. The caller
 * chooses which usage belongs to the agent, since `agentId` is only copied.
 */
export function buildUsageView(agentId: string, usage: readonly UsageRow[]): AgentUsageView {
  const rows = usage.map((row) => ({
    connectionId: row.connection_id,
    remoteScope: row.remote_scope,
    inputTokens: row.input_tokens,
    outputTokens: row.output_tokens,
    cacheReadTokens: row.cache_read_tokens,
    cacheCreationTokens: row.cache_creation_tokens,
    costUsd: row.cost_usd,
    activeSeconds: row.active_seconds,
    coverage: toUsageCoverage(row.coverage),
    computedAt: row.computed_at,
  }));
  // An unknown figure counts as 0: 100, null and 50 add up to 150. A total of 0 can therefore mean
  // that nothing is known, which is why the coverage goes with it. That is the first entry of
  // `USAGE_COVERAGES` found in some row, so the order of that list decides, not the order of the
  // rows. Without rows the totals are 0 and the coverage is `none`.
  const sum = (figure: keyof AgentUsageFigures) => rows.reduce((total, row) => total + (row[figure] ?? 0), 0);
  return {
    agentId,
    rows,
    totals: {
      inputTokens: sum('inputTokens'),
      outputTokens: sum('outputTokens'),
      cacheReadTokens: sum('cacheReadTokens'),
      cacheCreationTokens: sum('cacheCreationTokens'),
      costUsd: sum('costUsd'),
      activeSeconds: sum('activeSeconds'),
    },
    coverage: USAGE_COVERAGES.find((coverage) => rows.some((row) => row.coverage === coverage)) ?? 'none',
  };
}
