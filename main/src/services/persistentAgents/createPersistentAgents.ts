/*
 * Builds the store, the services and the workers for traffic, joins them and lets them run as the
 * settings allow. Connectors get a context object through which they register, look up connections
 * and report changes. Once started, followSettings runs at once and again on each
 * 'config-updated', and either begins a run or halts the present one. The first run also starts
 * the recovery of unfinished work, and pump and outbox receive its promise. Everything is built
 * once, so later runs use the same objects.
 */
import { randomUUID } from 'node:crypto';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { PersistentAgentStore } from '../../orchestrator/persistentAgents';
import {
  emitPersistentAgentsChanged,
  PERSISTENT_AGENTS_CHANNEL,
  persistentAgentEvents,
} from '../../orchestrator/rpc/events';
import type { FetchLike } from '../../utils/httpRequest';
import type { CloudAccountHandle } from '../cloud';
import type { ConfigManager } from '../configManager';
import { isPersistentAgentsKilled } from './agentSwitches';
import { ConnectionService } from './connectionService';
import { ConnectionSwitch } from './connectionSwitch';
import type { ConnectionHooks, TrafficDeps } from './connectorCalls';
import type { CaptureSeamError, ConnectorWiringContext, WireConnectors } from './connectorWiring';
import { CredentialService, type CredentialServiceDeps } from './credentialService';
import { orWarn } from './failures';
import { InboundPump } from './inboundPump';
import { OutboxWorker } from './outboxWorker';
import { PersistentAgentsService } from './persistentAgentsService';
import { ConnectorRegistry } from './registry';
import { RemoteRevokes } from './remoteRevokes';
import { TokenBuckets } from './tokenBuckets';

/**
 * An interval first fires after its full length, so a program closed every day would not reach a
 * daily sweep. This early one makes up for that.
 */
const RETENTION_FIRST_SWEEP_MS = 60_000;
const DAY_MS = 24 * 60 * 60 * 1000;
const RETENTION_SWEEP_INTERVAL_MS = DAY_MS;
const EVENT_RETENTION_MS = 30 * DAY_MS;

export interface PersistentAgentsInputs extends Pick<CredentialServiceDeps, 'encrypt' | 'decrypt'> {
  db: DatabaseLike;
  configManager: Pick<ConfigManager, 'isAgentsAvailable' | 'isAgentsEnabled' | 'getConfig' | 'on' | 'off'>;
  logger: TrafficDeps['logger'];
  /** Null in a build without it. */
  cloud: CloudAccountHandle | null;
  /** For connectors that speak to a vendor themselves. */
  fetch: FetchLike;
  captureSeamError: CaptureSeamError;
  /** Without it, no agent can be reached. */
  wireConnectors?: WireConnectors;
}

export interface PersistentAgents {
  service: PersistentAgentsService;
  /** Works from now on whenever the settings allow it. Until then, nothing runs and nothing is asked. */
  start(): void;
  stop(): void;
  /** Once what was under way when it stopped has been written. */
  settled(): Promise<void>;
}

/** All parts of the feature, put together. */
export function createPersistentAgents(inputs: PersistentAgentsInputs): PersistentAgents {
  const { db, configManager, logger, cloud, fetch, captureSeamError, encrypt, decrypt } = inputs;
  const now = () => new Date();
  // Read anew on each call, so the parts that receive it through shared see a changed setting or
  // kill switch without being rebuilt.
  const isRunning = () => configManager.isAgentsEnabled() && !isPersistentAgentsKilled();
  const store = new PersistentAgentStore({ db, now, newId: randomUUID });
  const credentials = new CredentialService({ store, encrypt, decrypt });
  const registry = new ConnectorRegistry({
    ...{ fetch, now, log: logger },
    secret: (credential) => credentials.reveal(credential),
  });
  const budget = new TokenBuckets(Date.now);

  // Traffic shows what becomes of connections, and connections need traffic, so one side has to be looked up late.
  const hooks: ConnectionHooks = {
    // The arrows touch connections and switches only when called. Passing their methods directly
    // would read constants that are not yet initialised, and throw.
    onAuthFailure: (id, error) => connections.onAuthFailure(id, error),
    onConnectionGone: (id, reason) => connections.onConnectionGone(id, reason),
    onConnectionVerified: (id) => switches.onConnectionVerified(id),
    onAgentSeen: (id) => connections.onAgentSeen(id),
  };
  const shared = { store, registry, budget, logger, captureSeamError, now, isRunning };
  const outbox = new OutboxWorker({ ...shared, connections: hooks });
  const pump: InboundPump = new InboundPump({
    ...{ ...shared, connections: hooks, outbox },
    revokes: { runRevokeRetries: () => revokes.runRevokeRetries() },
  });
  const revokes = new RemoteRevokes({ ...shared, pump });
  const connections = new ConnectionService({ ...shared, credentials, pump, outbox, revokes });
  const switches = new ConnectionSwitch({ ...shared, connections, revokes, pump, outbox });
  const service = new PersistentAgentsService({
    ...{ store, registry, connections, switches, credentials, pump, outbox, now },
    isAvailable: () => configManager.isAgentsAvailable(),
    isConfigEnabled: () => configManager.getConfig().agents?.enabled === true,
    isEnabled: () => configManager.isAgentsEnabled(),
  });

  const liveRows = (connectorId: string) => store.listHandleRows(connectorId);
  const context: ConnectorWiringContext = {
    ...{ cloud, logger, captureSeamError },
    register: (registration) => registry.register(registration),
    // Rows that yield no handle are dropped: flatMap flattens the empty array away.
    listHandles: (connectorId) => liveRows(connectorId).flatMap((row) => store.toHandle(row) ?? []),
    findConnectionIdByRemoteId: (connectorId, remoteId) =>
      store.listConnectionsForConnector(connectorId).find((row) => row.remote_id === remoteId)?.id ?? null,
    kick: (connectionId) => pump.kick(connectionId),
    kickAll: (filter) => pump.kickAll(filter),
    async reportRemotePatch(connectionId, patch) {
      await store.patchRemote(connectionId, patch);
      // Read after the patch has been written, because the state may have changed during the wait.
      const isPending = store.getConnectionRow(connectionId)?.state === 'pending';
      if (!isPending || !patch.pairedClient) return;
      // Not awaited, so the caller waits for the patch alone and not for what follows from seeing
      // the agent.
      void orWarn(logger, 'agent not asked', () => connections.onAgentSeen(connectionId), { connectionId });
    },
    reportConnectionGone: (connectionId, reason) => connections.onConnectionGone(connectionId, reason),
    notifyAvailabilityChanged() {
      pump.kickAll();
      outbox.sweep();
      emitPersistentAgentsChanged({ kind: 'connection', agentId: null });
    },
    // Compares the joined row ids of all registered connectors, so the listener hears when a live
    // row comes or goes. An event that leaves the ids alike stays silent.
    onConnectionsChanged(listener) {
      const listLive = () =>
        registry
          .list()
          .flatMap(({ id }) => liveRows(id).map((row) => row.id))
          .join();
      let known = listLive();
      const onChange = () => {
        const live = listLive();
        if (live === known) return;
        // Set before the listener runs, so an event it causes itself is not taken for the same
        // change again.
        known = live;
        listener();
      };
      persistentAgentEvents.on(PERSISTENT_AGENTS_CHANNEL, onChange);
      return () => void persistentAgentEvents.off(PERSISTENT_AGENTS_CHANNEL, onChange);
    },
  };
  // Called while building, not in run, so that connectors are registered before recover goes
  // through registry.list().
  const wiring = inputs.wireConnectors?.(context);

  /** Settles what the last run of the program left half done, before this one begins anything of the kind. */
  function recover(): Promise<void> {
    // This promise alone is returned. The pump and the outbox are given it, while the unfinished
    // connections are dealt with after it and on their own.
    const requeued = orWarn(logger, 'boot requeue failed', async () => {
      const count = await store.requeueInFlightAsAmbiguous();
      if (count > 0) logger.info('[persistent-agents] in-flight sends marked ambiguous at boot', { count });
    });
    for (const { id, version, capabilities } of registry.list()) {
      for (const row of store.listConnectionsForConnector(id)) {
        // A row of version 2 under a connector of version 3 gets the new capabilities; one of
        // version 3 or above is left alone.
        if (row.connector_version >= version) continue;
        store.refreshDescriptor(row.id, capabilities, version).catch(() => undefined); // the old one still serves
      }
    }
    // Read right away, before the pump, the outbox and the connectors start. Inside the callback
    // below, the list could already contain connections begun in this run, and those would be
    // aborted as interrupted.
    const unfinished = store.listUnfinishedConnections();
    void requeued.then(() =>
      orWarn(logger, 'boot recovery failed', async () => {
        await Promise.all(unfinished.map((row) => finishOrAbort(row.id, row.connect_state, row.swap_state)));
      }),
    );
    return requeued;
  }

  /** Leaves alone what has moved on since the start. */
  async function finishOrAbort(id: string, connectState: string | null, swapState: string | null) {
    // The list was taken before the requeue was awaited, so the row is read again and may be gone
    // or changed by now.
    const row = store.getConnectionRow(id);
    if (!row) return;
    if (connectState !== null) {
      // Another connect state than the listed one means that somebody has carried on with it, and
      // aborting would destroy that work.
      if (row.connect_state !== connectState) return;
      await store.abortConnectionCreate(id, 'Interrupted while connecting').catch(() => undefined);
    } else if (row.swap_state === swapState) {
      await switches.resumeSwap(row);
    }
  }

  let recovered: Promise<void> | undefined;
  let halt: (() => void) | undefined;

  function run(): () => void {
    // Kept for the life of this object: switching the feature off and on again passes the same
    // promise and repeats no recovery.
    recovered ??= recover(); // later, what is under way belongs to this run
    pump.start(recovered);
    outbox.start(recovered);
    wiring?.start();
    const dropOld = () =>
      void orWarn(logger, 'retention sweep failed', () =>
        store.deleteActivityBefore(new Date(Date.now() - EVENT_RETENTION_MS)),
      );
    const firstSweep = setTimeout(dropOld, RETENTION_FIRST_SWEEP_MS).unref();
    const sweeps = setInterval(dropOld, RETENTION_SWEEP_INTERVAL_MS).unref();
    return () => {
      // Traffic ends before the connectors it uses are stopped and disposed of. The stop of the
      // Bridge calls notifyAvailabilityChanged, so kickAll and sweep can still reach the pump and
      // the outbox after this.
      pump.stop();
      outbox.stop();
      void orWarn(logger, 'connectors not stopped', () => wiring?.stop());
      registry.disposeAll();
      clearTimeout(firstSweep);
      clearInterval(sweeps);
    };
  }

  // May be called at any time: halt is set exactly while a run is under way, so an update of some
  // other setting neither starts a second run nor disturbs the first. The event goes out in each
  // case, since the settings shown to the user may have changed.
  function followSettings(): void {
    if (isRunning()) {
      halt ??= run();
    } else {
      halt?.();
      // Cleared so that the ??= above can begin a new run later.
      halt = undefined;
    }
    emitPersistentAgentsChanged({ kind: 'agents', agentId: null });
  }

  return {
    service,
    start() {
      configManager.on('config-updated', followSettings);
      // The settings in force now bring no event of their own, so they are looked at once
      // directly.
      followSettings();
    },
    stop() {
      // Detached before the halt, so that no later update of the settings starts a new run. It has
      // to be the same function that start passed, or the emitter would not find it.
      configManager.off('config-updated', followSettings);
      halt?.();
      halt = undefined;
    },
    async settled() {
      // Covers the pump and the outbox; recovery and the retention sweep are not waited for.
      await Promise.all([pump.settled(), outbox.settled()]);
    },
  };
}
