import { cpus, loadavg } from 'node:os';
import { loadCanonicalPrototypeHtml } from '../ipc/artifactHtml';
import { registerDesignPrototypeHandlers } from '../ipc/designPrototypes';
import { registerScriptedFrameOrigin, unregisterScriptedFrameOrigin } from '../ipc/frameNavigationGuard';
import type { AppServices } from '../ipc/services';
import { ArtifactRouter } from '../orchestrator/artifactRouter';
import { pushToPage } from '../pushToPage';
import { DesignFrameWatchdog, DesignPrototypeServerManager, FrameProcesses } from '../services/previews';
import type { BootHooks } from './bootStep';

/** Lets people shape a prototype together with an agent. */
export function composeDesignMode(services: AppServices): BootHooks {
  const { shell, logger } = services;
  const frames = new FrameProcesses(logger);
  const watchdog = new DesignFrameWatchdog({
    getTargets: () => prototypeServers.getTargets(),
    getFrames: () => frames.read(services.getMainWindow()?.page),
    getMetrics: shell.app.createProcessMeter(),
    killPid(pid) {
      frames.forget(pid);
      process.kill(pid, 'SIGKILL');
    },
    sendToRenderer: (event) => pushToPage('design:proto-server:event', event),
    cpuCount: cpus().length,
    getLoad: () => loadavg()[0] ?? 0,
    logger,
  });
  const prototypeServers = new DesignPrototypeServerManager({
    async loadHtml(runId) {
      const prototype = await ArtifactRouter.getInstance().findCurrentPrototype([runId]);
      return prototype && loadCanonicalPrototypeHtml(services, prototype);
    },
    watchdog,
    registerOrigin: registerScriptedFrameOrigin,
    unregisterOrigin: unregisterScriptedFrameOrigin,
    onServerStopped: (runId) => pushToPage('design:proto-server:event', { runId, kind: 'server-stopped' }),
    logger,
  });
  registerDesignPrototypeHandlers(shell.messaging, { prototypeServers, logger });
  return {
    windowClosed: () => prototypeServers.stopAll(),
    stop: () => prototypeServers.stopAll(),
  };
}
