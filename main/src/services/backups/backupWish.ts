/** The user's wish to go back to a backup. It travels to the next start, since no database may be open then. */
const FLAG = '--restore-backup=';

export const wishForBackup = (day: string): string => `${FLAG}${day}`;

export const readBackupWish = (args: readonly string[]): string | undefined =>
  args.find((arg) => arg.startsWith(FLAG))?.slice(FLAG.length);

/** For the starts after that one. */
export const withoutBackupWish = (args: readonly string[]): string[] =>
  args.filter((arg) => !arg.startsWith(FLAG));
