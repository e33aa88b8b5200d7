/** What comes from outside, made fit to be stored and shown. */
import { PERSISTENT_AGENT_MAX_MESSAGE_BYTES } from '../../../../shared/types/persistentAgents';
import { parseTimestamp } from '../../../../shared/utils/timestamps';

const TRUNCATION_MARKER = '\n[truncated]';

// The first are all control characters but tab, line feed and the upper ones; the others turn the reading direction.
const CONTROLS = /[^\P{Cc}\t\n\u0080-\u009f]/gu;
const DIRECTION_CHANGES = /[\u202a-\u202e\u2066-\u2069]/g;

export function sanitizeInboundBody(raw: unknown): string {
  if (typeof raw !== 'string') return '';
  const text = raw.replace(CONTROLS, '').replace(DIRECTION_CHANGES, '');
  const bytes = Buffer.from(text);
  if (bytes.length <= PERSISTENT_AGENT_MAX_MESSAGE_BYTES) return text;
  let end = PERSISTENT_AGENT_MAX_MESSAGE_BYTES - TRUNCATION_MARKER.length;
  while ((bytes[end]! & 0xc0) === 0x80) end -= 1; // in the middle of a character
  return bytes.toString('utf8', 0, end) + TRUNCATION_MARKER;
}

/** A time as every row holds it. */
export function normalizeIso<Fallback>(value: unknown, fallback: Fallback): string | Fallback {
  const isTime =
    (typeof value === 'number' && Number.isFinite(value)) || (typeof value === 'string' && value);
  if (!isTime) return fallback;
  const time = typeof value === 'number' ? new Date(value) : parseTimestamp(String(value));
  return Number.isNaN(time.getTime()) ? fallback : time.toISOString();
}
