/*
 * Builds the runtime, relay client, connector and doorbell of the Bridge, joins them by callbacks
 * and registers the connector. Changes of status flow from the runtime to the context and the
 * doorbell, and sweep requests become kicks for the connections of this connector. Nothing runs
 * until the returned start is called; from then on a short interval checks whether the connections
 * are due for a refresh.
 */
import type { Environment } from '../../../../utils/spawnMarker';
import type { ConnectorWiring, ConnectorWiringContext } from '../../connectorWiring';
import { BridgeConnector } from './bridgeConnector';
import { Doorbell } from './doorbell';
import { type CreateDoorbellSocket, createDoorbellSocket } from './doorbellSocket';
import { RelayClient } from './relayClient';
import { BRIDGE_CONNECTOR_ID, BRIDGE_DEFINITION } from './remote';
import { BridgeRuntime, type BridgeStatus } from './runtime';

export interface BridgeOptions {
  /** Null for none. */
  createWebSocket?: CreateDoorbellSocket | null;
  env?: Environment;
  now?: () => number;
  random?: () => number;
}

/** How often it is looked whether connections have ended on the other side. */
const REFRESH_MS = 5 * 60_000;
/** While somebody may be typing in a pairing code. */
const PAIRING_REFRESH_MS = 5_000;
const PAIRING_WATCH_MS = 10 * 60_000;

/** Reaches agents over the relay of the cloud. Without a cloud there is nothing to register. */
export function wireBridgeConnector(
  context: ConnectorWiringContext,
  options: BridgeOptions = {},
): ConnectorWiring {
  const { cloud, logger, captureSeamError } = context;
  if (!cloud) return { start() {}, stop() {} };
  const { createWebSocket = createDoorbellSocket, env, now, random } = options;
  const { fetch, appVersion } = cloud;
  const listHandles = () => context.listHandles(BRIDGE_CONNECTOR_ID);
  const reportGone = (connectionId: string, reason: string) => {
    context.reportConnectionGone(connectionId, reason).catch((error) => {
      logger.warn('[bridge] a lost connection is not noted', { connectionId, error: String(error) });
    });
  };

  let lastKey = '';
  const runtime: BridgeRuntime = new BridgeRuntime({
    ...{ cloud, env, now },
    // The doorbell is declared further down, which works because the runtime calls back only while
    // it is started.
    onStatus(status) {
      // The runtime also reports mere changes of the doorbell. Leaving them out of this key keeps
      // them from waking all traffic and from reconciling the doorbell over its own state.
      const key = JSON.stringify([withoutDoorbell(status), runtime.availability()]);
      if (key === lastKey) return;
      lastKey = key;
      context.notifyAvailabilityChanged();
      doorbell.reconcile();
    },
    onSweepRequested() {
      context.kickAll(({ connectorId }) => connectorId === BRIDGE_CONNECTOR_ID);
      doorbell.reconcile();
    },
  });
  const relay = new RelayClient({
    ...{ cloud, fetch, appVersion, logger, captureSeamError, now, hooks: runtime },
    // Handed over as functions, because each start of the runtime replaces both budget and signal.
    budget: () => runtime.budget,
    abortSignal: () => runtime.signal,
  });
  const connector = new BridgeConnector({
    ...{ runtime, relay, cloud, logger, captureSeamError, now },
    reportRemotePatch: context.reportRemotePatch,
    reportConnectionGone: reportGone,
  });
  const doorbell = new Doorbell({
    ...{ createSocket: createWebSocket, cloud, runtime, relay, listHandles, appVersion, logger, now, random },
    findLocalId: (relayId) => context.findConnectionIdByRemoteId(BRIDGE_CONNECTOR_ID, relayId),
    kick: context.kick,
    reportConnectionGone: reportGone,
  });
  doorbell.pause(); // until the Bridge starts
  context.register({ definition: BRIDGE_DEFINITION, factory: () => connector });

  let refresh: NodeJS.Timeout | undefined;
  let refreshedAt = 0;
  const refreshWhenDue = () => {
    const clock = (now ?? Date.now)();
    const handles = listHandles();
    const isPairing = handles.some(({ state, remote }) => {
      const issuedAt = Date.parse(String(remote['pairingIssuedAt']));
      // A missing or unreadable date parses to NaN, and the comparison is then false, so such a
      // connection does not speed up the refresh.
      return state === 'pending' && clock - issuedAt < PAIRING_WATCH_MS;
    });
    // With a code issued 3 minutes ago, each tick of 5 seconds refreshes; without one, 5 minutes
    // must pass. As refreshedAt begins at 0, the first tick after the start delay refreshes too.
    if (!runtime.isSettled || (!isPairing && clock - refreshedAt < REFRESH_MS)) return;
    refreshedAt = clock;
    void connector.refreshConnections(handles, runtime.signal);
  };
  // Doubles as the mark of being started: empty means stopped.
  const undo: (() => void)[] = [];
  return {
    start() {
      if (undo.length > 0) return;
      runtime.start();
      doorbell.resume();
      undo.push(context.onConnectionsChanged(() => doorbell.reconcile()));
      refresh = setInterval(refreshWhenDue, PAIRING_REFRESH_MS).unref();
    },
    stop() {
      if (undo.length === 0) return;
      for (const end of undo.splice(0)) end();
      clearInterval(refresh);
      doorbell.pause();
      runtime.stop();
      // Forgotten so that the next start announces its status even if it equals the last one. The
      // stopped runtime reports nothing, hence the notice below.
      lastKey = '';
      context.notifyAvailabilityChanged();
    },
  };
}

/** Whether it rings changes nothing for anybody else. */
function withoutDoorbell(status: BridgeStatus): object {
  // JSON.stringify leaves out properties that are undefined, so the key does not contain the
  // doorbell.
  return 'doorbell' in status ? { ...status, doorbell: undefined } : status;
}
