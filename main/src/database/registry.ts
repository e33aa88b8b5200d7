/** The one database service of the process, for modules that nobody hands it to. */
import type { DatabaseService } from './database';

let registered: DatabaseService | undefined;

/** Called once by the start, after `initialize` has succeeded. */
export function setDatabaseService(service: DatabaseService): void {
  registered = service;
}

/** Looks every property up on the registered service at the moment it is read. */
export const databaseService: DatabaseService = new Proxy({} as DatabaseService, {
  get(_, property) {
    if (!registered) {
      throw new Error('DatabaseService used before index registered it (setDatabaseService)');
    }
    const value: unknown = Reflect.get(registered, property);
    return typeof value === 'function' ? value.bind(registered) : value;
  },
});
