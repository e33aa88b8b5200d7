import type { DatabaseLike } from '../../../shared/types/seams';

/** Gives the orchestration core the application's one connection, and never an earlier one. */
export function makeDatabaseLike(databaseService: { getDb(): DatabaseLike }): DatabaseLike {
  return {
    name: databaseService.getDb().name,
    prepare: (sql) => databaseService.getDb().prepare(sql),
    transaction: (work) => databaseService.getDb().transaction(work),
  };
}
