/**
 * What is reported when an agent asks again although its run still waits for the answer to an earlier question:
 * few distinct words, so that all reports count as one and tell nothing about the work.
 */
import { parseTimestamp } from '../../../../shared/utils/timestamps';

export interface SelfHealTags extends Record<string, string> {
  /** Whether the agents of the earlier questions were still connected. */
  healSource: 'none' | 'mixed' | 'in-memory' | 'orphan-sweep';
  priorGateCount: string;
  priorGateAge: string;
}

/** `inMemoryCount` of the earlier questions had an agent that still waited. */
export function buildSelfHealTags(
  wedgedCreatedAt: readonly unknown[],
  inMemoryCount: number,
  nowMs: number,
): SelfHealTags {
  const createdMs = wedgedCreatedAt.map(parseGateCreatedAtMs).filter((time) => time !== null);
  const ageSeconds = Math.max(0, (nowMs - Math.min(...createdMs)) / 1000);
  const knownAge = createdMs.length > 0 ? bucketGateAgeSeconds(ageSeconds) : 'unknown';
  return {
    healSource: healSourceOf(wedgedCreatedAt.length, inMemoryCount),
    priorGateCount: bucketPriorGateCount(wedgedCreatedAt.length),
    priorGateAge: wedgedCreatedAt.length === 0 ? 'none' : knownAge,
  };
}

function healSourceOf(count: number, inMemoryCount: number): SelfHealTags['healSource'] {
  if (count === 0) return 'none';
  const orphans = Math.max(0, count - inMemoryCount);
  if (orphans === 0) return 'in-memory';
  return inMemoryCount > 0 ? 'mixed' : 'orphan-sweep';
}

export function parseGateCreatedAtMs(value: unknown): number | null {
  const time = typeof value === 'string' ? parseTimestamp(value).getTime() : Number.NaN;
  return Number.isNaN(time) ? null : time;
}

/** Hooks of agents give up after 600 seconds unless told otherwise, so the time around it stands alone. */
export function bucketGateAgeSeconds(seconds: number): string {
  if (seconds < 60) return '<60s';
  if (seconds < 300) return '60-300s';
  if (seconds < 540) return '300-540s';
  if (seconds <= 660) return '540-660s';
  return seconds < 1800 ? '660-1800s' : '>1800s';
}

export function bucketPriorGateCount(count: number): string {
  if (count < 2) return String(count);
  return count < 5 ? '2-4' : '5+';
}
