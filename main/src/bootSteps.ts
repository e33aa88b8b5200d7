import type { AppServices } from './ipc/services';

export interface BootHooks {
  /** Repairs what the last run left behind; runs once every service stands. */
  recover?: () => unknown;
  /** Work that can wait until the window shows its page. */
  afterFirstPaint?: () => unknown;
  /** Ends what the step started; part of the quit drain. */
  stop?: () => unknown;
}

/** Creates services and puts them into the record. */
export type BootStep = (services: AppServices) => Promise<BootHooks | void> | BootHooks | void;

export interface BootSlot {
  name: string;
  /** Null until the feature is built. */
  step: BootStep | null;
  /** Whether the program cannot run without it. Other slots, in a packaged run, are logged and left out. */
  essential: boolean;
}

const essential = (name: string, step: BootStep | null): BootSlot => ({ name, step, essential: true });
const feature = (name: string, step: BootStep | null): BootSlot => ({ name, step, essential: false });

/** The start of the program, in order. A step uses directly only what the slots before it made. */
export const BOOT_SLOTS: readonly BootSlot[] = [
  essential('process', null),
  essential('settings and logger', null),
  essential('database', null),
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
  essential('window', null),
];
