/*
 * Builds the cloud account when agents are available, and places it on the shared services and in
 * the RPC context. Each change of its state is sent out as an event with the current status. A
 * change of the settings does the same and asks again for the delayed unlock.
 */
import { hostname } from 'node:os';
import type { AppServices } from '../ipc/services';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { emitCloudChanged } from '../orchestrator/rpc/events';
import {
  AccountsHttpClient,
  CloudAccountService,
  CloudAccountStore,
  createShellFetch,
} from '../services/cloud';
import { isPersistentAgentsKilled } from '../services/persistentAgents';
import { captureSeamError } from '../services/telemetry';
import { appVersion } from '../utils/buildInfo';
import { isDevBuild } from '../utils/buildVariant';
import type { BootHooks } from './bootStep';

/** A question of the keychain comes after the window. */
const CLOUD_BOOT_UNLOCK_DELAY_MS = 10_000;

declare module '../ipc/services' {
  interface AppServices {
    /** Absent in a release build, which knows no cloud. */
    cloudAccount?: CloudAccountService;
  }
}

/** Reads one row. Nothing is decrypted or asked before somebody needs it. */
export function composeCloudAccount(services: AppServices): BootHooks | void {
  const { configManager, databaseService, logger, rpcContext, safeStorageSecret, shell } = services;
  // No hooks are answered here and `services.cloudAccount` stays unset, so whoever reads it must
  // cope with its absence.
  if (!configManager.isAgentsAvailable()) return;
  const version = appVersion();
  const fetch = createShellFetch({
    getNet: () => shell.net,
    createFreshSessionFetch: () => (url, options) => shell.net.fetchOnFreshSession(url, options),
    logger,
  });
  // A function, so that each call sees the present setting and kill switch. Whether there is an
  // account at all was decided once, above.
  const isEnabled = () => configManager.isAgentsEnabled() && !isPersistentAgentsKilled();
  const account = new CloudAccountService({
    ...{ fetch, logger, isEnabled, isDevBuild, appVersion: version, platform: process.platform },
    store: new CloudAccountStore(makeDatabaseLike(databaseService)),
    secrets: safeStorageSecret,
    createHttpClient: (origin) => new AccountsHttpClient({ origin, fetch, appVersion: version }),
    openExternal: (address) => shell.desktop.openExternal(address),
    getConfiguredOrigin: () => configManager.getCloudOrigin(),
    // `studio.local` becomes `studio`, and a longer name is cut after 100 characters. `||` also
    // catches an empty name, which `??` would let through.
    defaultDeviceName: () =>
      hostname()
        .replace(/\.local$/, '')
        .slice(0, 100) || 'Computer',
    captureError: captureSeamError,
  });
  const tell = () => emitCloudChanged(account.getStatus());
  const onSettings = () => {
    tell();
    account.scheduleBootUnlock(CLOUD_BOOT_UNLOCK_DELAY_MS); // once in a run of the program, whenever it is wanted
  };
  // Listens before the unlock is scheduled, so that no change it brings about is missed.
  account.on('stateChanged', tell);
  configManager.on('config-updated', onSettings);
  account.scheduleBootUnlock(CLOUD_BOOT_UNLOCK_DELAY_MS);
  services.cloudAccount = account;
  rpcContext.cloud = account;
  return {
    pause() {
      // `off` needs the very function that `on` was given, hence the named `onSettings`. It goes
      // before the account stops; otherwise a late change of the settings could schedule an unlock
      // on a stopped account.
      configManager.off('config-updated', onSettings);
      account.stop();
    },
  };
}
