/*
 * Plugs the telemetry functions and the settings into modules that offer a setter for them, so
 * that those need no access to the services. The settings go in as functions that ask
 * configManager on every call, not as copies. Queued bug reports wait until after the first paint.
 */
import { setAgentProviderAccessResolver } from '../../../shared/agents/providerGuard';
import type { AppServices } from '../ipc/services';
import { setSeamErrorSink, setTelemetrySink } from '../orchestrator/telemetrySink';
import { startPerfTracer } from '../services/perfTracer';
import {
  captureLostProcess,
  captureSeamError,
  drainQueuedBugReports,
  trackUsage,
} from '../services/telemetry';
import { installTimerCensus } from '../services/timerCensus';
import { setAdditionalPathsSource, shellPathKnown } from '../utils/shellPath';
import type { BootHooks } from './bootStep';

/** Connects what asks the settings, or reports, through a seam of its own. */
export function connectTelemetryAndSettings({ configManager, logger, shell }: AppServices): BootHooks {
  installTimerCensus();
  const stopTracer = startPerfTracer(logger);
  setTelemetrySink(trackUsage);
  setSeamErrorSink(captureSeamError);
  shell.app.on('childProcessGone', captureLostProcess);
  setAgentProviderAccessResolver((provider) => configManager.isAgentProviderEnabled(provider));
  setAdditionalPathsSource(() => configManager.getAdditionalPaths());
  void shellPathKnown(); // whoever needs it waits less
  // The tracer may have answered no stop function, hence the optional call. The sinks and
  // resolvers stay in place when the step stops.
  return { afterFirstPaint: drainQueuedBugReports, stop: () => stopTracer?.() };
}
