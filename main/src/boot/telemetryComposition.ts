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
import { loadShellPath, setAdditionalPathsSource } from '../utils/shellPath';
import type { BootHooks } from './bootStep';

/** Connects what asks the settings, or reports, through a seam of its own. */
export async function connectTelemetryAndSettings({
  configManager,
  logger,
  shell,
}: AppServices): Promise<BootHooks> {
  installTimerCensus();
  const stopTracer = startPerfTracer(logger);
  setTelemetrySink(trackUsage);
  setSeamErrorSink(captureSeamError);
  shell.app.on('childProcessGone', captureLostProcess);
  setAgentProviderAccessResolver((provider) => configManager.isAgentProviderEnabled(provider));
  setAdditionalPathsSource(() => configManager.getAdditionalPaths());
  await loadShellPath(); // whoever needs it later would block everything while the login shell starts
  return { afterFirstPaint: drainQueuedBugReports, stop: () => stopTracer?.() };
}
