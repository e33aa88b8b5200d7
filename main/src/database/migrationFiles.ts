import { readdirSync } from 'node:fs';

/** The number sets the order, the whole name identifies the file. */
const MIGRATION_FILE = /^\d{3}_.*\.sql$/;

/** In the order in which they are applied. Files that share a number are independent of each other. */
export function listMigrationFiles(folder: string): { migrations: string[]; others: string[] } {
  const names = readdirSync(folder).sort();
  return {
    migrations: names.filter((name) => MIGRATION_FILE.test(name)),
    others: names.filter((name) => !MIGRATION_FILE.test(name)),
  };
}

export function migrationNumber(file: string): number {
  return Number(file.slice(0, 3));
}

/** The schema version that this program brings a database to; 0 when its migrations cannot be read. */
export function newestMigrationNumber(folder: string): number {
  try {
    return Math.max(0, ...listMigrationFiles(folder).migrations.map(migrationNumber));
  } catch {
    return 0; // Then every existing database counts as newer than the program, and the user is asked.
  }
}
