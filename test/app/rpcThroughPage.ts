import type { Page } from 'playwright-core';
import type { DesktopRpc } from '../../shared/bridge';
import type { RpcFromPage, RpcToPage } from '../../shared/rpcWire';

/** The page counts its own calls from 1; ours begin far above them. */
const FIRST_ID = 1_000_000_000;

/** Lets a test speak to the RPC tree as the page does, over the page's own bridge. */
export async function rpcThroughPage(page: Page): Promise<DesktopRpc> {
  const listeners = new Set<(message: unknown) => void>();
  await page.exposeFunction('__testRpcMessage', (message: RpcToPage) => {
    for (const listener of listeners) listener({ ...message, id: message.id - FIRST_ID });
  });
  const listen = () =>
    page.evaluate((firstId) => {
      const own = window as unknown as {
        __testRpcMessage?: (message: unknown) => void;
        __testListens?: true;
      };
      if (own.__testListens) return; // the document was only just parsed when we first came
      own.__testListens = true;
      window.desktopRpc.onMessage((message) => {
        if ((message as RpcToPage).id >= firstId) own.__testRpcMessage?.(message);
      });
    }, FIRST_ID);
  await listen();
  page.on('domcontentloaded', () => void listen().catch(() => {})); // it may be gone again by then
  return {
    send(message) {
      const own = message as RpcFromPage;
      void page.evaluate((sent) => window.desktopRpc.send(sent), { ...own, id: own.id + FIRST_ID });
    },
    onMessage(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
