import type { OmpAuditSink } from '../../../shared/types/ompCommand';
import type { AppServices } from '../ipc/services';
import {
  FleetRegistryReader,
  OmpBridgeCommandAdapter,
  OmpBridgeHttpClient,
  OmpCommandStub,
  OmpSessionManager,
  OmpSupervisedAdapter,
  resolveOmpBridgeCommandConfig,
  resolveOmpPrincipal,
} from '../orchestrator/omp';
import type { BootHooks } from './bootStep';

declare module '../ipc/services' {
  interface AppServices {
    /** The workers of OMP's fleet with which people talk in chats. */
    fleetWorkers?: OmpSessionManager;
  }
}

/** Shows OMP's fleet, and commands it for whoever may. */
export function composeFleet(services: AppServices): BootHooks {
  const { configManager, rpcContext, logger } = services;
  const currentPrincipal = () => resolveOmpPrincipal(configManager.isVeskMode());
  const audit = createAuditSink(services);
  const bridge = resolveOmpBridgeCommandConfig();
  if (bridge) logger.info(`omp:command adapter configured for session ${bridge.sessionId}`);
  else logger.info('omp:command adapter unconfigured — commands will return unavailable');
  const commands = bridge
    ? new OmpSupervisedAdapter(
        new OmpBridgeCommandAdapter(new OmpBridgeHttpClient(bridge.url, bridge.token, bridge.sessionId)),
        currentPrincipal,
        audit,
      )
    : new OmpCommandStub();
  const fleetWorkers = new OmpSessionManager(commands, logger);

  services.fleetWorkers = fleetWorkers;
  rpcContext.ompControlPlane = new FleetRegistryReader();
  rpcContext.ompCommandAdapter = commands;
  rpcContext.isOmpFleetReachable = bridge !== undefined;
  rpcContext.ompAuditSink = audit;
  // Each call reads it anew, so that Vesk mode counts from the next one on.
  Object.defineProperty(rpcContext, 'capabilities', {
    enumerable: true,
    get: () => currentPrincipal().capabilities,
  });
  return { stop: () => fleetWorkers.stopAll() };
}

const REMEMBERED = 1000;

/** Writes who commanded what into the log. Router and adapter both tell of one command; the first is kept. */
function createAuditSink({ logger }: Pick<AppServices, 'logger'>): OmpAuditSink {
  const written = new Set<string>();
  return (record) => {
    const key = `${record.outcome} ${record.operationId}`;
    if (written.has(key)) return;
    written.add(key);
    const [oldest] = written;
    if (written.size > REMEMBERED && oldest) written.delete(oldest);
    logger.info('[OmpAudit] a command to the fleet', { ...record });
  };
}
