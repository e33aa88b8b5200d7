import type { PushedValues } from '../../shared/bridge/desktopApi';
import { mainWindow } from './windowManager';

/** One way to the page of the one window, whichever that is at the moment. Dropped while there is none. */
export function pushToPage<Channel extends keyof PushedValues>(
  channel: Channel,
  ...values: PushedValues[Channel]
): void {
  mainWindow?.page.send(channel, ...values);
}

export type PushToPage = typeof pushToPage;
