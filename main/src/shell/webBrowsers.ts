import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { BrowserProcess } from './browserProcess';
import { whileItLasts } from './devToolsPipe';
import { BrowserWebPage, type OpenedTarget, type WebPage } from './webPage';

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

  private async openTarget(partition: string): Promise<OpenedTarget> {
    if (partition.startsWith(LASTING)) {
      const name = partition.slice(LASTING.length);
      const browser = await this.browser(name);
      return { browser, target: await browser.openPage(), downloads: this.downloadsOf(name) };
    }
    const browser = await this.browser(MEMORY);
    const jar = this.jars.get(partition) ?? this.openJar(browser);
    this.jars.set(partition, jar);
    const browserContextId = await jar;
    const target = await browser.openPage(browserContextId);
    return { browser, target, browserContextId, downloads: this.downloadsOf(MEMORY) };
  }

  private downloadsOf(browserName: string): string {
    return join(this.folder, `${browserName}.downloads`);
  }

  private async openJar({ session }: BrowserProcess): Promise<string> {
    const { browserContextId } = await session.send('Target.createBrowserContext');
    await harden(session, this.downloadsOf(MEMORY), browserContextId);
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
    const downloads = this.downloadsOf(name);
    rmSync(downloads, { recursive: true, force: true }); // nobody has wanted them
    for (const path of [profile, downloads]) mkdirSync(path, { recursive: true, mode: 0o700 });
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
    await harden(browser.session, downloads);
    return browser;
  }
}

/** Pages get nothing of this machine: files wait for the person, and all else is refused, but to copy a text. */
async function harden(
  session: BrowserProcess['session'],
  downloadPath: string,
  browserContextId?: string,
): Promise<void> {
  await Promise.all([
    session.send('Browser.setDownloadBehavior', {
      ...{ behavior: 'allowAndName', downloadPath, browserContextId },
      eventsEnabled: true,
    }),
    session.send('Browser.grantPermissions', { permissions: ['clipboardSanitizedWrite'], browserContextId }),
  ]);
}
