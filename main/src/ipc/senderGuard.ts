/**
 * Serves the program's own page and nobody else.
 *
 * The window also holds sub-frames with documents that agents made, so being the top frame counts first, and
 * the address second. The bridge script asks the same rule, so this module runs in the page, too.
 */
import type { MessageEvent, Messaging } from '../shell/messaging';

export interface SenderGuardConfig {
  /** The page comes from the development server instead of a file of the program. */
  isDevelopment: boolean;
  devRendererPort: string;
  /** The address of the packaged page document. */
  pageUrl: string;
}

export const DEFAULT_RENDERER_PORT = '4521';

export function resolveSenderGuardConfig(
  isDevelopment: boolean,
  pageUrl: string,
  env: Record<string, string | undefined>,
): SenderGuardConfig {
  return { isDevelopment, pageUrl, devRendererPort: env.HALVORAN_RENDERER_PORT || DEFAULT_RENDERER_PORT };
}

export function installIpcSenderGuard(messaging: Messaging, config: SenderGuardConfig): void {
  messaging.setGuard({ isAllowed: (event) => isTrustedSender(event, config), refusal: senderRejection });
}

export function isTrustedSender({ frame }: Pick<MessageEvent, 'frame'>, config: SenderGuardConfig): boolean {
  if (!frame || frame.isDestroyed() || frame.parent) return false;
  return isTrustedRendererFrameUrl(frame.url, config);
}

export function isTrustedRendererFrameUrl(url: string, config: SenderGuardConfig): boolean {
  if (!URL.canParse(url)) return false;
  const { protocol, hostname, port } = new URL(url);
  if (config.isDevelopment) {
    // Not 127.0.0.1: that host belongs to the servers of prototypes and widgets.
    return protocol === 'http:' && hostname === 'localhost' && port === config.devRendererPort;
  }
  return protocol === 'file:' && withoutQuery(url) === withoutQuery(config.pageUrl);
}

export function senderRejection(channel: string): Error {
  return new Error(`[halvoran] Refused "${channel}": only the application's own page may ask.`);
}

function withoutQuery(url: string): string {
  const address = new URL(url);
  address.search = '';
  address.hash = '';
  return address.href;
}
