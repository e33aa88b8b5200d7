import { join } from 'node:path';
import { type ChildProcessGone, DesktopApp, type ShellApp } from './app';
import { BrowserHost } from './browserHost';
import { type Desktop, SystemDesktop } from './desktop';
import { MessageHub, type Messaging } from './messaging';
import { BrowserNet, type Net } from './net';
import { KeychainSecrets, type SecretStore } from './secrets';
import { WebBrowsers } from './webBrowsers';
import type { WebPage } from './webPage';
import { BrowserWindow, type Rectangle, type ShellWindow } from './window';

export interface ShellOptions {
  dataDirectory: string;
  /** Without a screen the browser runs all the same, and nobody sees it. */
  headless: boolean;
  /** Handed on to the browser, for whoever wants to look into it. */
  browserSwitches?: string[];
}

export interface WindowOptions {
  bounds: Rectangle;
  /** Runs ahead of the page's scripts and is its only way to the main process. */
  bridgeScript: string;
}

/** The desktop as the rest of the program sees it. */
export interface Shell {
  readonly app: ShellApp;
  readonly messaging: Messaging;
  readonly desktop: Desktop;
  readonly secrets: SecretStore;
  readonly net: Net;
  /**
   * Opens somebody else's page. Pages of one partition share cookies and stored data, which outlive the program where
   * its name begins with "persist:".
   */
  openWebPage(partition: string): WebPage;
  /** Forgets what the pages of a partition have stored, and ends them. Not for lasting ones. */
  forgetWebPartition(partition: string): void;
  /** The window stays hidden until `show`. */
  openWindow(options: WindowOptions): Promise<ShellWindow>;
}

/**
 * The window shows pages that agents have written, and no content policy keeps a script from calling somebody over
 * WebRTC. Whatever is not on this computer would have to be reached through a proxy that is not there.
 */
const STAYS_ON_THIS_COMPUTER = [
  '--proxy-server=http://127.0.0.1:9',
  '--proxy-bypass-list=127.0.0.1;localhost',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
];

/** It would only wait: the window's page is a file. */
const NO_NETWORK_PROCESS = '--enable-features=NetworkServiceInProcess2';

export function createShell({ dataDirectory, headless, browserSwitches = [] }: ShellOptions): Shell {
  const host = new BrowserHost({
    profile: join(dataDirectory, 'browser'),
    headless,
    switches: [...STAYS_ON_THIS_COMPUTER, NO_NETWORK_PROCESS, ...browserSwitches],
  });
  const webBrowsers = new WebBrowsers(join(dataDirectory, 'web'), async () =>
    Number(await host.inFirstPage('devicePixelRatio')),
  );
  const app = new DesktopApp(dataDirectory, host, webBrowsers);
  const messaging = new MessageHub();
  const net = new BrowserNet(join(dataDirectory, 'network'));
  net.on('crashed', (exitCode) => app.emit('childProcessGone', networkProcessGone(exitCode)));

  return {
    app,
    messaging,
    desktop: new SystemDesktop(host),
    secrets: new KeychainSecrets({ windowsKeyFile: join(dataDirectory, 'secrets.key') }),
    net,
    openWebPage: (partition) => webBrowsers.open(partition),
    forgetWebPartition: (partition) => webBrowsers.forget(partition),
    async openWindow({ bounds, bridgeScript }) {
      const browser = await host.start();
      const window = await BrowserWindow.open(browser, bounds, {
        bridgeScript,
        onMessage: (page, document, message) => messaging.receive(page, document, message),
      });
      window.page.on('renderProcessGone', ({ reason }) =>
        app.emit('childProcessGone', { type: 'page', reason, exitCode: 1 }),
      );
      window.on('closed', () => {
        void host.close().then(() => app.emit('allWindowsClosed'));
      });
      return window;
    },
  };
}

/** As whoever watches for it expects the end of the network to be told. */
function networkProcessGone(exitCode: number): ChildProcessGone {
  return { type: 'Utility', serviceName: 'network.mojom.NetworkService', reason: 'crashed', exitCode };
}
