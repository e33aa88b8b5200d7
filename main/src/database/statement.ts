import type { DatabaseLike, StatementLike } from '../../../shared/types/seams';

/**
 * A statement that is prepared on first use and kept for as long as its database handle lives. The text may depend
 * on the columns that the database has. Free of the SQLite binding, so that the orchestration core can use it.
 */
export function statement<Params extends unknown[] = unknown[], Row = unknown>(
  sql: string | ((db: DatabaseLike) => string),
): (db: DatabaseLike) => StatementLike<Params, Row> {
  const prepared = new WeakMap<DatabaseLike, StatementLike<Params, Row>>();
  return (db) => {
    let found = prepared.get(db);
    if (!found) {
      found = db.prepare<Params, Row>(typeof sql === 'string' ? sql : sql(db));
      prepared.set(db, found);
    }
    return found;
  };
}
