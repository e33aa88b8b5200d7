import { openDatabase } from './databaseComposition';
import type { AppServices } from './ipc/services';
import { createSettingsAndLogger } from './settingsComposition';
import { openMainWindow } from './windowComposition';

export interface BootHooks {
  /** Repairs what the last run left behind; runs once every service stands. */
  recover?: () => unknown;
  /** Work that can wait until the window shows its page. */
  afterFirstPaint?: () => unknown;
  /** Ends what the step started; part of the quit drain. */
  stop?: () => unknown;
}

/** Creates services and puts them into the record. `hooks` holds what the steps so far have answered. */
export type BootStep = (
  services: AppServices,
  hooks: readonly BootHooks[],
) => Promise<BootHooks | void> | BootHooks | void;

export interface BootSlot {
  name: string;
  /** Null until the feature is built. */
  step: BootStep | null;
  /** Whether the program cannot run without it. Other slots, in a packaged run, are logged and left out. */
  essential: boolean;
}

const essential = (name: string, step: BootStep | null): BootSlot => ({ name, step, essential: true });
const feature = (name: string, step: BootStep | null): BootSlot => ({ name, step, essential: false });

/**
 * The start of the program, in order. A step uses directly only what the slots before it made. The process
 * itself, its data directory and its desktop stand before the first slot, see index.ts.
 */
export const BOOT_SLOTS: readonly BootSlot[] = [
  essential('settings and logger', createSettingsAndLogger),
  essential('database', openDatabase),
  essential('telemetry and provider access', null),
  essential('panels and sessions', null),
  essential('run queues', null),
  essential('chokepoints', null),
  essential('orchestrator socket', null),
  essential('agent managers', null),
  essential('workflow registry', null),
  feature('verification', null),
  feature('runs', null),
  feature('features', null),
  feature('RPC setters', null),
  essential('request handlers', null),
  essential('event forwarding', null),
  essential('boot recovery', null),
  essential('window', openMainWindow),
];

/**
 * Runs the steps one after the other and collects their hooks in `hooks`, which later steps and the quit read.
 * `isForgiving` lets the program start without a feature that fails.
 */
export async function runBootSlots(
  slots: readonly BootSlot[],
  services: AppServices,
  hooks: BootHooks[],
  isForgiving: boolean,
): Promise<void> {
  for (const { name, step, essential } of slots) {
    try {
      const answered = await step?.(services, hooks);
      if (answered) hooks.push(answered);
    } catch (error) {
      if (essential || !isForgiving) throw new Error(`The start failed at "${name}".`, { cause: error });
      services.logger.error(`[Main] "${name}" is unavailable in this run`, { error: String(error) });
    }
  }
}
