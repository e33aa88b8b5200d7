import type { LoggerLike } from '../../../shared/types/seams';

/**
 * Every long-lived service of the main process. A boot slot creates its members, and only later slots may
 * read them directly; what is created later still is read when it is needed.
 */
export interface AppServices {
  logger: LoggerLike;
}

/** The record that the boot slots fill. Reading a service before its slot has run is a wiring fault. */
export function createAppServices(): AppServices {
  return new Proxy({} as AppServices, {
    get(services, name) {
      if (typeof name === 'symbol' || name in services) return Reflect.get(services, name);
      throw new Error(`The service "${name}" is read before it was created.`);
    },
  });
}
