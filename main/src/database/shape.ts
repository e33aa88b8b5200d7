/** What a table looks like right now. Steps that have no ledger row act by it. */
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';

export interface ColumnInfo {
  name: string;
  type: string;
  notnull: 0 | 1;
  dflt_value: string | null;
}

export function hasTable(db: Pick<DatabaseLike, 'prepare'>, table: string): boolean {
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

/** For looking at a database while debugging. */
export function getTableStructure(db: DatabaseLike, logger: LoggerLike, table: string) {
  logger.info(`[Database] Getting structure for table: ${table}`);
  const structure = {
    columns: columnsOf(db, table),
    foreignKeys: db.prepare<[string]>('SELECT * FROM pragma_foreign_key_list(?)').all(table),
    indexes: db
      .prepare<[string]>(
        "SELECT name, tbl_name, sql FROM sqlite_master WHERE type = 'index' AND tbl_name = ?",
      )
      .all(table),
  };
  logger.info(`[Database] Table structure for ${table}:\n${JSON.stringify(structure, null, 2)}`);
  return structure;
}
