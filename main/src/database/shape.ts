/** What a table looks like right now. Steps that have no ledger row act by it. */
import type { DatabaseLike } from '../../../shared/types/seams';

export interface ColumnInfo {
  name: string;
  type: string;
  notnull: 0 | 1;
  dflt_value: string | null;
}

export function hasTable(db: DatabaseLike, table: string): boolean {
  const found = db
    .prepare<[string]>("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?")
    .get(table);
  return found !== undefined;
}

/** Empty for a table that does not exist. */
export function columnsOf(db: DatabaseLike, table: string): ColumnInfo[] {
  return db.prepare<[string], ColumnInfo>('SELECT * FROM pragma_table_info(?)').all(table);
}

export function hasColumn(db: DatabaseLike, table: string, column: string): boolean {
  return columnsOf(db, table).some((known) => known.name === column);
}
