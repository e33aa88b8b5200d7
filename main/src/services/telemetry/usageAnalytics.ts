import { randomInt } from 'node:crypto';
import { arch, release, type as systemName } from 'node:os';
import type { TelemetryProperties } from '../../orchestrator/telemetrySink';

/** What counts how the program is used. */
export interface UsageAnalytics {
  trackEvent(name: string, properties: TelemetryProperties): void;
}

export interface AptabaseOptions {
  /** Its second part names the region, as in "A-EU-0123456789". */
  appKey: string;
  appVersion: string;
  isDebug: boolean;
  /** Of the intake; by default the region's own. */
  origin?: string;
}

/** A new session begins when nothing was sent for this long. Sessions carry no id of the person or computer. */
const SESSION_IDLE_MS = 60 * 60_000;

const REQUEST_TIMEOUT_MS = 10_000;

/** Sends each event on its own and forgets it: a lost one changes no statistics worth having. */
export function createAptabaseAnalytics(options: AptabaseOptions): UsageAnalytics {
  const { appKey, appVersion, isDebug } = options;
  const region = appKey.split('-')[1]?.toLowerCase() ?? '';
  const origin = options.origin ?? `https://${region}.aptabase.com`;
  let sessionId = '';
  let lastEventMs = 0;

  return {
    trackEvent(eventName, props) {
      const nowMs = Date.now();
      if (nowMs - lastEventMs > SESSION_IDLE_MS) {
        sessionId = `${Math.floor(nowMs / 1000)}${String(randomInt(1e8)).padStart(8, '0')}`;
      }
      lastEventMs = nowMs;
      const event = {
        timestamp: new Date(nowMs).toISOString(),
        sessionId,
        eventName,
        props,
        systemProps: {
          isDebug,
          appVersion,
          osName: systemName(),
          osVersion: release(),
          locale: Intl.DateTimeFormat().resolvedOptions().locale,
          sdkVersion: `halvoran/${appVersion} (${arch()})`,
        },
      };
      fetch(`${origin}/api/v0/event`, {
        method: 'POST',
        headers: { 'App-Key': appKey, 'Content-Type': 'application/json' },
        body: JSON.stringify(event),
        signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
      }).catch(() => {}); // offline: the event is not worth keeping
    },
  };
}
