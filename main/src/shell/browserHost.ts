import { mkdirSync } from 'node:fs';
import { BrowserProcess } from './browserProcess';

/** What the window shows until its page is loaded. */
const EMPTY_PAGE = 'data:text/html,<title>Halvoran</title>';

export interface BrowserHostOptions {
  profile: string;
  headless: boolean;
  switches: string[];
}

/** The browser behind the one window. It ends with the window, and the next window starts another. */
export class BrowserHost {
  private browser: Promise<BrowserProcess> | null = null;

  constructor(private readonly options: BrowserHostOptions) {}

  /** Starts the browser unless it runs. Worth calling early: it needs a moment. */
  start(): Promise<BrowserProcess> {
    this.browser ??= this.launch();
    return this.browser;
  }

  async close(): Promise<void> {
    const browser = await this.browser?.catch(() => null);
    await browser?.close();
  }

  private async launch(): Promise<BrowserProcess> {
    mkdirSync(this.options.profile, { recursive: true, mode: 0o700 });
    const browser = await BrowserProcess.launch({ ...this.options, startUrl: EMPTY_PAGE });
    browser.on('exit', () => {
      this.browser = null;
    });
    return browser;
  }
}
