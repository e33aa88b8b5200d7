import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { BrowserProcess } from './browserProcess';
import { whileItLasts } from './devToolsPipe';
import { BrowserWebPage, type WebPage } from './webPage';

/** Begins the name of a partition whose cookies and stored data outlive the program. */
const LASTING = 'persist:';

const MEMORY = 'memory';

/**
 * The browsers in which foreign pages run, each started with its first page. One with a profile on the disk for each
 * lasting partition; all others share one, where each has a jar of its own.
 */
export class WebBrowsers {
  private readonly browsers = new Map<string, Promise<BrowserProcess>>();
  private readonly jars = new Map<string, Promise<string>>();

  constructor(
    private readonly folder: string,
    /** How many points of the screen a pixel has, so that the pictures are as sharp as what is around them. */
    private readonly readDensity: () => Promise<number>,
  ) {}

  open(partition: string): WebPage {
    return new BrowserWebPage(this.openTarget(partition));
  }

  /** Forgets all that the pages of a partition in memory have stored. They end, too. */
  forget(partition: string): void {
    const jar = this.jars.get(partition);
    this.jars.delete(partition);
    if (!jar) return;
    const emptied = Promise.all([this.browser(MEMORY), jar]).then(([{ session }, browserContextId]) =>
      session.send('Target.disposeBrowserContext', { browserContextId }),
    );
    whileItLasts(emptied);
  }

  async close(): Promise<void> {
    const running = await Promise.allSettled(this.browsers.values());
    await Promise.all(running.map((browser) => browser.status === 'fulfilled' && browser.value.close()));
  }

  private async openTarget(partition: string) {
    if (partition.startsWith(LASTING)) {
      const browser = await this.browser(partition.slice(LASTING.length));
      return { browser, target: await browser.openPage() };
    }
    const browser = await this.browser(MEMORY);
    const jar = this.jars.get(partition) ?? this.openJar(browser);
    this.jars.set(partition, jar);
    return { browser, target: await browser.openPage(await jar) };
  }

  private async openJar({ session }: BrowserProcess): Promise<string> {
    const { browserContextId } = await session.send('Target.createBrowserContext');
    await harden(session, browserContextId);
    return browserContextId;
  }

  private browser(name: string): Promise<BrowserProcess> {
    const known = this.browsers.get(name);
    if (known) return known;
    const browser = this.launch(name);
    this.browsers.set(name, browser);
    browser.catch(() => this.browsers.delete(name));
    return browser;
  }

  private async launch(name: string): Promise<BrowserProcess> {
    const profile = join(this.folder, name);
    mkdirSync(profile, { recursive: true, mode: 0o700 });
    const density = await this.readDensity();
    const browser = await BrowserProcess.launch({
      profile,
      startUrl: 'about:blank',
      headless: true,
      switches: [`--force-device-scale-factor=${density}`],
    });
    browser.on('exit', () => {
      this.browsers.delete(name);
      if (name === MEMORY) this.jars.clear();
    });
    await harden(browser.session);
    return browser;
  }
}

/** Pages get nothing of this machine: no file is saved, and all they may ask for is refused, but to copy a text. */
async function harden(session: BrowserProcess['session'], browserContextId?: string): Promise<void> {
  await Promise.all([
    session.send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId }),
    session.send('Browser.grantPermissions', { permissions: ['clipboardSanitizedWrite'], browserContextId }),
  ]);
}
