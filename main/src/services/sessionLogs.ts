/*
 * Keeps the log lines of each session in memory; every new line pushes out the oldest ones once a
 * limit is passed.
 */
import type { SessionLogEntry } from '../../../shared/types/session';

/** For each session the newest entries, as long as the program runs. */
export const MAX_LOG_ENTRIES = 2_000;
/** Characters of all messages together. */
export const MAX_LOG_BYTES = 1_000_000;

interface SessionLog {
  entries: SessionLogEntry[];
  length: number;
}

const logs = new Map<string, SessionLog>();

export function addSessionLog(
  sessionId: string,
  level: SessionLogEntry['level'],
  message: string,
  source: string,
): void {
  let log = logs.get(sessionId);
  if (!log) logs.set(sessionId, (log = { entries: [], length: 0 }));
  log.entries.push({ timestamp: new Date().toISOString(), level, message, source });
  log.length += message.length;
  // Ends at the latest with an empty list, whose length is 0. A single message above the character
  // limit therefore removes everything, itself included.
  while (log.entries.length > MAX_LOG_ENTRIES || log.length > MAX_LOG_BYTES) {
    log.length -= log.entries.shift()!.message.length;
  }
}

/** Oldest first. */
export function getSessionLogs(sessionId: string): readonly SessionLogEntry[] {
  return logs.get(sessionId)?.entries ?? [];
}

export function cleanupSessionLogs(sessionId: string): void {
  logs.delete(sessionId);
}
