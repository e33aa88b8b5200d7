import type { Backup } from '../../../../../shared/types/backup';

export interface BackupOps {
  /** The latest first. */
  list(): Backup[];
  /** Quits, and starts anew with the backup of that day. The user may still call the quit off. */
  restore(day: string): void;
}

declare module '../context' {
  interface RpcContext {
    backupOps?: BackupOps;
  }
}
