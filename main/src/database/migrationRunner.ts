import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type Database from 'better-sqlite3';
import type { LoggerLike } from '../../../shared/types/seams';
import { errorMessage } from '../utils/errorMessage';
import { listMigrationFiles } from './migrationFiles';
import {
  backfillLegacyFileMigrationFlags,
  filesNotApplied,
  recordApplied,
  recordUnrepeatableFiles,
} from './migrationLedger';
import { moveChatsIntoPanels } from './predecessor';

/** What plain SQL cannot do for a file. It runs in the file's own transaction, after its statements. */
const CODE_AFTER_FILE: Record<string, (db: Database.Database) => void> = {
  '004_claude_panels.sql': moveChatsIntoPanels,
};

/** Applies every migration that the ledger does not list, in order. Never call it inside a transaction. */
export function runFileBasedMigrations(db: Database.Database, folder: string, logger: LoggerLike): void {
  const { migrations, others } = listMigrationFiles(folder);
  for (const name of others) logger.warn(`[Database] Skipping ${name}: migrations are named NNN_<name>.sql`);

  recordUnrepeatableFiles(db, folder, migrations, logger);
  backfillLegacyFileMigrationFlags(db, logger);
  for (const file of filesNotApplied(db, migrations)) applyFile(db, folder, file);
}

function applyFile(db: Database.Database, folder: string, file: string): void {
  const text = readFileSync(join(folder, file), 'utf8');
  // Inside a transaction SQLite ignores this pragma, so the file's own statement comes too late. Without it,
  // rebuilding a table would delete the rows that refer to it.
  const rebuildsTables = text.includes('PRAGMA foreign_keys=OFF');
  if (rebuildsTables) db.pragma('foreign_keys = OFF');
  try {
    db.transaction(() => {
      for (const statement of splitSqlStatements(text)) runUnlessApplied(db, statement);
      CODE_AFTER_FILE[file]?.(db);
      recordApplied(db, file);
    })();
  } catch (error) {
    throw new Error(`Migration ${file} failed: ${errorMessage(error)}`, { cause: error });
  } finally {
    if (rebuildsTables) db.pragma('foreign_keys = ON');
  }
}

function runUnlessApplied(db: Database.Database, statement: string): void {
  try {
    db.exec(statement);
  } catch (error) {
    if (!isAlreadyAppliedSchemaStatement(statement, error)) throw error;
  }
}

/** SQLite cannot add a column only when it is missing, so a second run is recognised by its error. */
export function isAlreadyAppliedSchemaStatement(statement: string, error: unknown): boolean {
  const message = errorMessage(error);
  const head = stripLeadingSqlComments(statement);
  if (message.includes('duplicate column name:')) return /^ALTER\s+TABLE\b.*\bADD\b/is.test(head);
  if (/\balready exists\b/i.test(message)) {
    return /^CREATE\s+(?:\w+\s+){0,2}(?:TABLE|INDEX|VIEW|TRIGGER)\b/i.test(head);
  }
  return false;
}

/** The statement from its first keyword on; empty when a comment never ends. */
export function stripLeadingSqlComments(statement: string): string {
  return statement.replace(/^(?:\s+|--[^\n]*(?:\n|$)|\/\*.*?(?:\*\/|$))+/s, '');
}

/** A text literal, a comment, the end of a statement, or anything else. A doubled quote reads as two literals. */
const SQL_PIECE = /'[^']*'?|--[^\n]*|\/\*.*?(?:\*\/|$)|;|[^'\-/;]+|[-/]/gs;

/** Comments stay with the statement that they stand before; comments alone are no statement. */
export function splitSqlStatements(text: string): string[] {
  const statements = [''];
  for (const [piece] of text.matchAll(SQL_PIECE)) {
    if (piece === ';') statements.push('');
    else statements[statements.length - 1] += piece;
  }
  return statements.filter((statement) => stripLeadingSqlComments(statement) !== '');
}
