import type Database from 'better-sqlite3';
import { insertRow } from './insertRow';

/**
 * Inserts a row that has a value of its own in every column, so that a copy which leaves one out or mixes
 * two up shows. `given` holds what has to fit a rule or another row; a text column `id` gets "a id".
 */
export function insertFullRow(
  db: Database.Database,
  table: string,
  given: Record<string, unknown>,
): Record<string, unknown> {
  const columns = db.pragma(`table_info(${table})`) as { name: string; type: string }[];
  const row = Object.fromEntries(
    columns.map(({ name, type }, position) => {
      const ownValue = ['INTEGER', 'REAL', 'BOOLEAN'].includes(type) ? position + 2 : `a ${name}`;
      return [name, name in given ? given[name] : ownValue];
    }),
  );
  insertRow(db, table, row);
  return row;
}
