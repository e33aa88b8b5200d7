import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { BrowserProcess, HIDDEN_POSITION } from './browserProcess';

/** What the window shows until its page is loaded. */
const EMPTY_PAGE = '<!doctype html><title>Halvoran</title>';

const QUESTION_SIZE = { width: 640, height: 360 };

export interface BrowserHostOptions {
  profile: string;
  headless: boolean;
  switches: string[];
}

/** The browser behind the one window. It ends with the window, and the next window starts another. */
export class BrowserHost {
  private browser: Promise<BrowserProcess> | null = null;

  constructor(private readonly options: BrowserHostOptions) {}

  get isHeadless(): boolean {
    return this.options.headless;
  }

  /** Without a screen there may still be somebody who looks in over the debugging port. */
  get isSeen(): boolean {
    return (
      !this.isHeadless || this.options.switches.some((name) => name.startsWith('--remote-debugging-port'))
    );
  }

  /** Starts the browser unless it runs. Worth calling early: it needs a moment. */
  start(): Promise<BrowserProcess> {
    this.browser ??= this.launch();
    return this.browser;
  }

  /** Shows the window, still empty, for as long as a script needs to ask the user something in it. */
  async askBeforeWindow(script: string): Promise<unknown> {
    const { session, firstPage } = await this.start();
    const { windowId } = await session.send('Browser.getWindowForTarget', { targetId: firstPage.targetId });
    const place = (left: number, top: number) =>
      session.send('Browser.setWindowBounds', { windowId, bounds: { left, top, ...QUESTION_SIZE } });
    await place(200, 200);
    try {
      await this.inFirstPage(`new Promise((done) =>
        document.readyState === 'complete' ? done() : addEventListener('load', () => done()))`);
      return await this.inFirstPage(script);
    } finally {
      await place(HIDDEN_POSITION, HIDDEN_POSITION);
    }
  }

  /** Runs a script in whatever the window shows, and answers its value. */
  async inFirstPage(expression: string): Promise<unknown> {
    const { pipe, firstPage } = await this.start();
    const { result, exceptionDetails } = await pipe
      .session(firstPage.sessionId)
      .send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  async close(): Promise<void> {
    const browser = await this.browser?.catch(() => null);
    await browser?.close();
  }

  private async launch(): Promise<BrowserProcess> {
    const { profile } = this.options;
    mkdirSync(profile, { recursive: true, mode: 0o700 });
    // A file, like the program's page: for an address of another kind the browser would start one more process.
    const emptyPage = join(profile, 'empty.html');
    writeFileSync(emptyPage, EMPTY_PAGE);
    const startUrl = pathToFileURL(emptyPage).href;
    const browser = await BrowserProcess.launch({ ...this.options, startUrl });
    // Only for the program's own page, which lies in a file. The browser would not even ask the user there, and refuses
    // from now on whatever is not named.
    await browser.session.send('Browser.grantPermissions', {
      origin: 'file://',
      permissions: ['notifications', 'clipboardSanitizedWrite'],
    });
    browser.on('exit', () => {
      this.browser = null;
    });
    return browser;
  }
}
