import { type DesktopApi, REQUEST_CHANNELS } from '../../../shared/bridge';
import { type Opened, openAnswer } from './openAnswer';

type Groups = typeof REQUEST_CHANNELS;

type Opening<Request> = Request extends (...args: infer Args) => Promise<infer Answer>
  ? (...args: Args) => Promise<Opened<Answer>>
  : never;

type Requests = {
  readonly [Group in keyof Groups]: {
    readonly [Method in keyof Groups[Group]]: Opening<DesktopApi[Group][Method & keyof DesktopApi[Group]]>;
  };
};

/**
 * The page's way to the named requests of the bridge: `requests.sessions.stop(id)`. Each answers its data, or rejects
 * with why it was refused, as `mainProcess` and `queries` do for the RPC tree.
 */
export const requests = Object.fromEntries(
  Object.entries(REQUEST_CHANNELS).map(([group, methods]) => [
    group,
    Object.fromEntries(Object.keys(methods).map((method) => [method, opening(group, method)])),
  ]),
) as unknown as Requests;

function opening(group: string, method: string) {
  return async (...args: unknown[]) => {
    const api = window.desktopApi as unknown as Record<
      string,
      Record<string, (...args: unknown[]) => unknown>
    >;
    return openAnswer(await api[group]?.[method]?.(...args));
  };
}
