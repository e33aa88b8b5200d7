/**
 * The bridge script: runs in the window ahead of the page's own scripts and gives the page its only way to the
 * main process. Built as one script of its own.
 */
import {
  BRIDGED_EVENT_PREFIXES,
  type DesktopApi,
  type DesktopBridge,
  type DesktopRpc,
  mapMethods,
  PUSH_CHANNELS,
  REQUEST_CHANNELS,
  RPC_CHANNEL,
} from '../../shared/bridge';
import { CLAUDE_DETECT_CHANNEL, CODEX_DETECT_CHANNEL } from '../../shared/types/onboardingDetection';
import { WEB_TAB_INPUT_CHANNEL } from '../../shared/types/webViewer';
import { isTrustedRendererFrameUrl, type SenderGuardConfig } from './ipc/senderGuard';
import { type BridgePort, openBridgePort } from './shell/bridgePort';

/** What holds for the whole run and is written into the script when the window opens. */
export interface BridgeFacts {
  senderGuard: SenderGuardConfig;
  isSentryActive: boolean;
}

declare const bridgeFacts: BridgeFacts;

/** The channels whose name the page only knows at run time. Everything else has a method in `desktopApi`. */
const GENERIC_INVOKE_CHANNELS: ReadonlySet<string> = new Set([
  'projects:refresh-git-status',
  CLAUDE_DETECT_CHANNEL,
  CODEX_DETECT_CHANNEL,
]);

const port = openBridgePort((url) => isTrustedRendererFrameUrl(url, bridgeFacts.senderGuard));
if (port) {
  port.expose('desktopRpc', rpcOver(port));
  port.expose('desktopApi', apiOver(port));
  port.expose('desktopBridge', bridgeOver(port));
}

function rpcOver(port: BridgePort): DesktopRpc {
  return {
    send: (message) => port.send(RPC_CHANNEL, message),
    onMessage: (callback) => port.on(RPC_CHANNEL, callback),
  };
}

function apiOver(port: BridgePort): DesktopApi {
  const requests = mapMethods(
    REQUEST_CHANNELS,
    (channel) =>
      (...args: unknown[]) =>
        port.invoke(channel, ...args),
  );
  const pushes = mapMethods(PUSH_CHANNELS, (channel) => (callback: () => void) => port.on(channel, callback));
  const groups = new Set([...Object.keys(requests), ...Object.keys(pushes)]);
  return {
    ...Object.fromEntries([...groups].map((group) => [group, { ...requests[group], ...pushes[group] }])),
    invoke: (channel: string, ...args: unknown[]) => invokeAllowlistedChannel(port, channel, args),
    getPathOfFile: (file: File) => port.pathOf(file),
    webTabs: {
      send: (tabId: string, input: unknown) => port.send(WEB_TAB_INPUT_CHANNEL, tabId, input),
    },
    telemetry: {
      track: (event: unknown) => port.send('telemetry:track', event),
      isSentryActive: () => bridgeFacts.isSentryActive,
    },
  } as DesktopApi;
}

function bridgeOver(port: BridgePort): DesktopBridge {
  return {
    invoke: (channel, ...args) => invokeAllowlistedChannel(port, channel, args),
    on: (channel, callback) =>
      BRIDGED_EVENT_PREFIXES.some((prefix) => channel.startsWith(prefix))
        ? port.on(channel, callback as (...args: unknown[]) => void)
        : undefined,
  };
}

async function invokeAllowlistedChannel(
  port: BridgePort,
  channel: string,
  args: unknown[],
): Promise<unknown> {
  if (GENERIC_INVOKE_CHANNELS.has(channel)) return port.invoke(channel, ...args);
  throw new Error(
    `[halvoran] Blocked IPC channel "${channel}": not permitted through the generic invoke bridge. Add a typed ` +
      'wrapper method, or add the channel to GENERIC_INVOKE_CHANNELS in main/src/preload.ts if the dynamic form ' +
      'is genuinely required.',
  );
}
