import type { AppServices } from '../ipc/services';
import type { QuitHooks } from '../quitDrain';
import type { RecoveryPasses } from './bootRecovery';

/** What a step wants to have done later on; see bootRecovery.ts and quitDrain.ts for the order. */
export interface BootHooks extends QuitHooks {
  /** Settles what the last run left behind, once every service stands. */
  recover?: RecoveryPasses;
  /** Work that can wait until the window shows its page. */
  afterFirstPaint?: () => unknown;
  /** Tells what somebody needs who begins to listen to this channel in the middle. */
  pageListens?: (channel: string) => unknown;
  /** Ends what only a window can reach. Another window may follow. */
  windowClosed?: () => unknown;
}

/** Creates services and puts them into the record. `hooks` holds what the steps so far have answered. */
export type BootStep = (
  services: AppServices,
  hooks: readonly BootHooks[],
) => Promise<BootHooks | void> | BootHooks | void;

export interface BootSlot {
  name: string;
  /** Whether the program cannot run without it. Other steps, in a packaged run, are logged and left out. */
  isEssential: boolean;
  /** Each from a composition file beside this one. None until the feature is built. */
  steps: BootStep[];
}
