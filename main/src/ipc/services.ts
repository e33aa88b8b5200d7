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

type OptionalService = {
  [Name in keyof AppServices]-?: undefined extends AppServices[Name] ? Name : never;
}[keyof AppServices];

/**
 * Their features come late, or can be missing from a run of the program. Until then they read as undefined, while
 * reading any other service that is not there yet is a wiring fault.
 */
const OPTIONAL_SERVICES: Record<OptionalService, undefined> = {
  runControl: undefined,
  cloudAccount: undefined,
  remoteSync: undefined,
  trackerSync: undefined,
  endHostedRuns: undefined,
  loadIdeaPage: undefined,
  getRunTokens: undefined,
  reapPrototypeServers: undefined,
  reapRunArtifacts: undefined,
  fleetWorkers: undefined,
  listHostShells: undefined,
  runExecutor: undefined,
  runLauncher: undefined,
  sessionSummaryScheduler: undefined,
  interactiveCliManager: undefined,
  codexSdkManager: undefined,
  codexPtyManager: undefined,
  ompSdkManager: undefined,
  ompPtyManager: undefined,
  piSdkManager: undefined,
  piPtyManager: undefined,
};

/** The record that the boot slots fill. */
export function createAppServices(): AppServices {
  return new Proxy({ ...OPTIONAL_SERVICES } as AppServices, {
    get(services, name) {
      if (typeof name === 'symbol' || name in services) return Reflect.get(services, name);
      throw new Error(`The service "${name}" is read before it was created.`);
    },
  });
}

/** The services and some more. They stay the same record: what is created later is there too, unlike in a copy. */
export function extendServices<Services extends object, More extends object>(
  services: Services,
  more: More,
): Services & More {
  return Object.create(services, Object.getOwnPropertyDescriptors(more));
}
