/** The pictures of a run, which its verifications bring together one by one. */
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';

/** Adds what one verification brings. Of each task the latest attempt tells how it came out. */
export function mergeScreenshots(stored: string | null, given: string): string {
  const before = asRecord(stored);
  const added = asRecord(given);
  const fileNames = [...new Set([...listOf(before['fileNames']), ...listOf(added['fileNames'])])];
  const reports = new Map<unknown, unknown>();
  for (const report of [...listOf(before['reports']), ...listOf(added['reports'])]) {
    if (!isRecord(report)) continue;
    const earlier = reports.get(report['taskRef']);
    if (!earlier || attemptOf(report) >= attemptOf(earlier)) reports.set(report['taskRef'], report);
  }
  return JSON.stringify({
    ...before,
    ...Object.fromEntries(Object.entries(added).filter(([, value]) => value !== null)), // no verdict yet
    fileNames,
    ...(reports.size > 0 && { reports: [...reports.values()] }),
  });
}

function asRecord(json: string | null): Record<string, unknown> {
  const value = parsedJson(json);
  return isRecord(value) ? value : {};
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

function attemptOf(report: unknown): number {
  const attempt = isRecord(report) ? report['attempt'] : undefined;
  return typeof attempt === 'number' ? attempt : 0;
}
