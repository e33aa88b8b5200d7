import { existsSync } from 'node:fs';
import Database from 'better-sqlite3';

/**
 * Whether the file holds a user's data. Looks at the beginning of every table, which takes a few milliseconds and
 * tells of a file that was cut, or that lies beside the journal of another one.
 */
export function judgeDatabase(path: string): 'usable' | 'empty' | 'damaged' {
  if (!existsSync(path)) return 'empty';
  const db = new Database(path);
  try {
    const tables = db
      .prepare<[], string>("SELECT name FROM sqlite_schema WHERE type = 'table'")
      .pluck()
      .all();
    for (const table of tables) db.prepare(`SELECT * FROM "${table}" LIMIT 1`).get();
    return tables.length > 0 ? 'usable' : 'empty';
  } catch (error) {
    const { code } = error as { code?: string };
    if (code && /^SQLITE_(CORRUPT|NOTADB)/.test(code)) return 'damaged';
    throw error;
  } finally {
    db.close();
  }
}
