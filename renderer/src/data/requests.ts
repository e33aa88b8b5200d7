/**
 * The page's way over the bridge, beside the RPC tree of mainProcess.ts. Nothing else in the page touches it: an answer
 * that nobody opens would hide its refusal.
 */
import { type DesktopApi, mapMethods, PUSH_CHANNELS, REQUEST_CHANNELS } from '../../../shared/bridge';
import type { WebTabInput } from '../../../shared/types/webViewer';
import { type Opened, openAnswer } from './openAnswer';

/** Those members of the bridge that a table of channels names. */
type Bridged<Channels> = {
  readonly [Group in keyof Channels]: {
    readonly [Method in keyof Channels[Group]]: Group extends keyof DesktopApi
      ? DesktopApi[Group][Method & keyof DesktopApi[Group]]
      : never;
  };
};

type Opening<Requests> = {
  readonly [Group in keyof Requests]: {
    readonly [Method in keyof Requests[Group]]: Requests[Group][Method] extends (
      ...args: infer Args
    ) => Promise<infer Answer>
      ? (...args: Args) => Promise<Opened<Answer>>
      : never;
  };
};

/** The named requests: `requests.sessions.stop(id)`. Each answers its data, or rejects with why it was refused. */
export const requests = mapMethods(
  REQUEST_CHANNELS,
  (_, group, method) =>
    async (...args: unknown[]) =>
      openAnswer(await bridged(group, method)(...args)),
) as unknown as Opening<Bridged<typeof REQUEST_CHANNELS>>;

/** What the main process tells by itself: `pushes.sessions.onDeleted(tell)`. Each answers the way to stop listening. */
export const pushes = mapMethods(
  PUSH_CHANNELS,
  (_, group, method) =>
    (...args: unknown[]) =>
      bridged(group, method)(...args),
) as unknown as Bridged<typeof PUSH_CHANNELS>;

/** Where a file or a folder lies that the person dropped on the page. */
export const pathOfFile = (file: File): Promise<string> => window.desktopApi.getPathOfFile(file);

/** Hands a browser tab what the person does in its picture. */
export const sendToTab = (tabId: string, input: WebTabInput): void =>
  window.desktopApi.webTabs.send(tabId, input);

/** Counts how often something is used, and nothing of what is done there. Goes nowhere without the person's consent. */
export const countUse = (eventName: string, properties?: Record<string, string>): void =>
  window.desktopApi.telemetry.track({ eventName, properties });

function bridged(group: string, method: string): (...args: unknown[]) => unknown {
  const groups = window.desktopApi as unknown as Record<string, Record<string, () => unknown>>;
  return groups[group]![method]!;
}
