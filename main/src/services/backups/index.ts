/**
 * The backups of the database, and the way back from one.
 *
 * Start with `DatabaseBackupService` beside this folder: when a backup is made, and which ones stay.
 *   ../databaseBackupSnapshot.ts   makes one; ../databaseBackupArchive.ts keeps its events apart, as they only grow
 *   databaseBackupTask.ts          has that done in a thread of its own, which ../databaseBackupWorker.ts is
 *   backupFolder.ts                which days there are, and what each holds
 *   databaseRestore.ts             puts a backup in the place of the database; ../../boot/backupRestore.ts asks for it
 *
 * Import each module by its own path: the thread must not load the rest.
 */
export {};
