/** The copy of everything the program knew on one day. */
export interface Backup {
  /** "2026-12-31", on the user's calendar. */
  day: string;
  /** Null for a file that cannot be read. */
  holds: BackupContents | null;
}

export interface BackupContents {
  projects: number;
  /** Without those that were put away. */
  sessions: number;
  /** The name of the session that was worked on last. */
  latestSession: string | null;
}

/** "2 projects, 5 sessions, the latest "fix-login"" */
export function contentsInWords({ projects, sessions, latestSession }: BackupContents): string {
  const counted = (count: number, thing: string) => `${count} ${thing}${count === 1 ? '' : 's'}`;
  const latest = latestSession === null ? '' : `, the latest "${latestSession}"`;
  return `${counted(projects, 'project')}, ${counted(sessions, 'session')}${latest}`;
}

/** "31 December" */
export const dayInWords = (day: string): string =>
  new Date(`${day}T12:00`).toLocaleDateString('en-GB', { day: 'numeric', month: 'long' });
