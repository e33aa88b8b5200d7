/**
 * Stamps that order edits made on different computers. A stamp is the time of an edit, a counter for edits of the same
 * millisecond, and the device; every computer and the service must order them alike.
 */
import { SYNC_LIMITS } from '../../../../shared/types/remoteSyncWire';
import { byCodeUnit } from '../../../../shared/utils/byCodeUnit';

export interface HlcStamp {
  ms: number;
  ctr: number;
  deviceId: string;
}

const MAX_COUNTER = 99_999;

export function formatHlc({ ms, ctr, deviceId }: HlcStamp): string {
  return `${String(ms).padStart(13, '0')}:${String(ctr).padStart(5, '0')}:${deviceId}`;
}

export function parseHlc(text: string): HlcStamp | null {
  const [, ms, ctr, deviceId] = /^(\d+):(\d+):(.+)$/s.exec(text) ?? [];
  return deviceId === undefined ? null : { ms: Number(ms), ctr: Number(ctr), deviceId };
}

export function compareHlc(one: string, other: string): -1 | 0 | 1 {
  const [a, b] = [parseHlc(one), parseHlc(other)];
  if (!a || !b) return byCodeUnit(one, other);
  return sign(a.ms - b.ms) || sign(a.ctr - b.ctr) || byCodeUnit(a.deviceId, b.deviceId);
}

/** The stamp of an edit of which only the time is known, as SQLite or ISO 8601 write it. */
export function hlcFromIso(text: string, deviceId: string): string | null {
  const isSqlite = /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d/.test(text);
  const ms = Date.parse(isSqlite ? `${text.replace(' ', 'T')}Z` : text);
  return Number.isNaN(ms) ? null : formatHlc({ ms, ctr: 0, deviceId });
}

/** Issues stamps that sort after each one that it has issued or seen. */
export class HlcClock {
  private latest: { ms: number; ctr: number };

  constructor(
    private readonly deviceId: string,
    private readonly options: { now: () => number; last: string | null },
  ) {
    this.latest = parseHlc(options.last ?? '') ?? { ms: 0, ctr: 0 };
  }

  /** The latest stamp, to be kept for the next start. */
  get last(): string {
    return formatHlc({ ...this.latest, deviceId: this.deviceId });
  }

  next(): string {
    const now = this.options.now();
    const { ms, ctr } = this.latest;
    if (now > ms) this.latest = { ms: now, ctr: 0 };
    else this.latest = ctr < MAX_COUNTER ? { ms, ctr: ctr + 1 } : { ms: ms + 1, ctr: 0 };
    return this.last;
  }

  /** Takes in a stamp that came from elsewhere. One out of the far future would make every later edit here win. */
  see(text: string): void {
    const seen = parseHlc(text);
    if (!seen || seen.ms > this.options.now() + SYNC_LIMITS.maxClockSkewMs) return;
    const { ms, ctr } = this.latest;
    if (seen.ms > ms || (seen.ms === ms && seen.ctr > ctr)) this.latest = { ms: seen.ms, ctr: seen.ctr };
  }
}

function sign(difference: number): -1 | 0 | 1 {
  return difference < 0 ? -1 : difference > 0 ? 1 : 0;
}
