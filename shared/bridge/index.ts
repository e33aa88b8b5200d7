/**
 * What the page finds in its global scope, and the channels behind it.
 *
 *   desktopRpc     carries the typed RPC tree; the page uses it through renderer/src/rpc.ts
 *   desktopApi     one method per named request or push channel, see channels.ts
 *   desktopBridge  the few requests whose channel is only known at run time, and the pushes per id
 *
 * Used by the page, the bridge script and the main process alike.
 */
import { WEB_TAB_PICTURE_PREFIX } from '../types/webViewer';
import type { DesktopApi, Unsubscribe } from './desktopApi';

export { mapMethods, PUSH_CHANNELS, REQUEST_CHANNELS } from './channels';
export type { DesktopApi, PushedValues, Unsubscribe } from './desktopApi';
export type { PageLogLine, Requests } from './requests';

/** Carries every message of the RPC tree, in both directions. */
export const RPC_CHANNEL = 'halvoran:rpc';

/** Pushes whose channel ends in the id of a run, a chat, a terminal or a browser tab. */
export const BRIDGED_EVENT_PREFIXES = [
  'halvoran:stream:',
  'halvoran:words:',
  'halvoran:pty:',
  'halvoran:shell:',
  WEB_TAB_PICTURE_PREFIX,
] as const;

export interface DesktopBridge {
  /** Rejects for every channel that is not on the bridge script's short list. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Subscribes to a per-id channel. Undefined for any other one, which is never subscribed. */
  on(channel: string, callback: (...args: never[]) => void): Unsubscribe | undefined;
}

export interface DesktopRpc {
  send(message: unknown): void;
  onMessage(callback: (message: unknown) => void): Unsubscribe;
}

declare global {
  interface Window {
    readonly desktopRpc: DesktopRpc;
    readonly desktopApi: DesktopApi;
    readonly desktopBridge: DesktopBridge;
  }
}
