import type { RpcContext } from '../orchestrator/rpc/context';
import type { Shell, ShellWindow } from '../shell';

/**
 * Every long-lived service of the main process. These members stand before the first boot slot; each composition
 * file in boot/ declares the ones that it creates. Only later slots may read them directly, and what is
 * created later still is read when it is needed.
 */
export interface AppServices {
  shell: Shell;
  /** Null between two windows. Never keep the answer. */
  getMainWindow: () => ShellWindow | null;
  /** What the RPC procedures may use. Each step adds what its feature answers with. */
  rpcContext: Partial<RpcContext>;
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
