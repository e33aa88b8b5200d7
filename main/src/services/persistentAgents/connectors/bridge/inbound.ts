/** Turns a page of the relay into messages for a thread. Everything on it was written by somebody else. */
import { isValidLink, PERSISTENT_AGENT_MAX_LINKS } from '../../../../../../shared/types/persistentAgents';
import { isRecord } from '../../../../../../shared/utils/isRecord';
import type { InboundBatch, InboundMessage, InboundReceipt } from '../../../../orchestrator/persistentAgents';
import { gapNoteText } from './copy';
import { isCount, type RelayPage } from './relayClient';
import { type BridgeCursor, type BridgeRemoteV1, encodeAckToken, encodeBridgeCursor } from './remote';

/** The store cuts by bytes and says so; this only keeps a page from holding more than it has to. */
export const MAX_INBOUND_BODY_CHARS = 65_536;
export const INBOUND_TRUNCATION_SUFFIX = '\n[truncated]';

const RECEIPT_EVENTS = ['picked_up', 'acked', 'declined'] as const;

export interface InboundPageInput {
  page: RelayPage;
  /** For which the page was asked. */
  requested: BridgeCursor;
  remote: BridgeRemoteV1;
  nowMs: number;
}

/** `skipped` names what was wrong with envelopes that nobody can read. Their numbers count all the same. */
export function mapInboundPage({ page, requested, remote, nowMs }: InboundPageInput): {
  batch: InboundBatch;
  skipped: string[];
} {
  const messages: InboundMessage[] = [];
  const receipts: InboundReceipt[] = [];
  const skipped: string[] = [];
  const stamps: { kind: 'message' | 'picked_up' | 'other'; at: string }[] = [];
  const asked = page.epoch === requested.epoch ? requested.seq : 0;
  let covered = Math.max(asked, page.gap?.to ?? 0);

  for (const item of page.items) {
    if (!isRecord(item)) {
      skipped.push('no envelope');
      continue;
    }
    if (isCount(item['relaySeq'])) covered = Math.max(covered, item['relaySeq']);
    const at = timeOf(item['createdAt'], nowMs);
    const receipt = toReceipt(item, at);
    const message = receipt ? null : toMessage(item, page.epoch, at);
    if (receipt) receipts.push(receipt);
    else if (message) messages.push(message);
    else skipped.push('unknown kind');
    if (receipt)
      stamps.push({ kind: receipt.event === 'picked_up' ? 'picked_up' : 'other', at: String(receipt.at) });
    else if (message) stamps.push({ kind: 'message', at });
  }
  if (page.gap) messages.unshift(gapNote(page.epoch, page.gap, nowMs));

  const times = stamps.map(({ at }) => at).sort((one, other) => Date.parse(one) - Date.parse(other));
  const first = (kind: 'message' | 'picked_up') => stamps.find((stamp) => stamp.kind === kind)?.at;
  const remotePatch = {
    ...(!remote.firstInboundAt && first('message') && { firstInboundAt: first('message') }),
    ...(!remote.firstPickupAt && first('picked_up') && { firstPickupAt: first('picked_up') }),
    // Whoever calls with the new sign-in has confirmed it.
    ...(!remote.pairCalledAt && remote.transport === 'relay-mcp' && times[0] && { pairCalledAt: times[0] }),
  };
  const hasMoved = page.epoch !== requested.epoch || covered > requested.seq;
  const batch: InboundBatch = {
    ...{ messages, receipts, activity: [], observed: [] },
    ...(Object.keys(remotePatch).length > 0 && { remotePatch }),
    ...(times.length > 0 && { lastSeenAt: times.at(-1) }),
    nextCursor: encodeBridgeCursor({ epoch: page.epoch, seq: covered }),
    cursorEpoch: page.epoch,
    ...(covered > 0 && { ackToken: encodeAckToken({ epoch: page.epoch, upTo: covered }) }),
    // After a repair the numbers go on above a position that begins anew, so an empty page says nothing of more.
    hasMore: page.head > covered && hasMoved,
  };
  return { batch, skipped };
}

function toReceipt(item: Record<string, unknown>, at: string): InboundReceipt | null {
  const { kind, receipt, id } = item;
  if (kind !== 'receipt' || !isRecord(receipt)) return null;
  const event = RECEIPT_EVENTS.find((known) => known === receipt['event']);
  if (!event || typeof receipt['refId'] !== 'string') return null;
  const time = timeOf(receipt['at'], Date.parse(at));
  return { localMessageId: receipt['refId'], remoteEventId: textOrNull(id), event, at: time };
}

function toMessage(item: Record<string, unknown>, relayEpoch: number, at: string): InboundMessage | null {
  const { id, kind, body, links, relaySeq, delivery } = item;
  const isReport = kind === 'delivery_report' && isRecord(delivery);
  if ((kind !== 'text' && !isReport) || typeof id !== 'string') return null;
  const { prUrl, summary, briefId } = isReport ? delivery : {};
  // A link that is none would run as a script when somebody opens it.
  const report = isValidLink(prUrl) && { prUrl, summary: textOrNull(summary), briefId: textOrNull(briefId) };
  return {
    ...{ remoteEventId: id, author: 'agent', remoteCreatedAt: at },
    kind: report ? 'delivery_report' : 'text',
    body: sanitizeInboundBody(body || (report ? '' : summary)),
    links: sanitizeInboundLinks(links),
    ...(isCount(relaySeq) && { relaySeq, relayEpoch }),
    ...(report && { delivery: report }),
  };
}

/** The same for every reading of the same loss, so that the thread says it once. */
function gapNote(epoch: number, { from, to }: { from: number; to: number }, nowMs: number): InboundMessage {
  return {
    ...{ remoteEventId: `gap:${epoch}:${to}`, author: 'local', kind: 'system', links: [] },
    body: gapNoteText(to - from + 1),
    remoteCreatedAt: new Date(nowMs).toISOString(),
  };
}

function timeOf(value: unknown, nowMs: number): string {
  const isTime = typeof value === 'string' && !Number.isNaN(Date.parse(value));
  return isTime ? value : new Date(nowMs).toISOString();
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}

export function sanitizeInboundBody(raw: unknown): string {
  if (typeof raw !== 'string') return '';
  return raw.length <= MAX_INBOUND_BODY_CHARS
    ? raw
    : raw.slice(0, MAX_INBOUND_BODY_CHARS) + INBOUND_TRUNCATION_SUFFIX;
}

export function sanitizeInboundLinks(raw: unknown): string[] {
  return Array.isArray(raw) ? raw.filter(isValidLink).slice(0, PERSISTENT_AGENT_MAX_LINKS) : [];
}
