import { isRecord } from '../../../shared/utils/isRecord';
import { trackUsageFromRenderer } from '../services/telemetry';
import type { Messaging } from '../shell';

/** Counts what the page reports. Whether errors are reported, it knows from the bridge script. */
export function registerTelemetryHandlers(
  messaging: Pick<Messaging, 'on'>,
  track: typeof trackUsageFromRenderer = trackUsageFromRenderer,
): void {
  messaging.on('telemetry:track', (_event, payload: unknown) => {
    if (isRecord(payload) && typeof payload['eventName'] === 'string') {
      track(payload['eventName'], payload['properties']);
    }
  });
}
