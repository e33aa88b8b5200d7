import { spawn } from 'node:child_process';
import type { BrowserHost } from './browserHost';
import { whileItLasts } from './devToolsPipe';
import { type EventSource, Events } from './events';
import { InstanceLock, onSecondInstance } from './instanceLock';
import { ProcessMeter, type ProcessMetric } from './processMetrics';
import type { WebBrowsers } from './webBrowsers';
import type { Rectangle } from './window';

export interface BeforeQuitEvent {
  /** Cancels the quit. Works only while the listener runs. */
  preventDefault(): void;
}

export interface ChildProcessGone {
  type: string;
  serviceName?: string;
  reason: string;
  exitCode: number;
}

export type AppEvents = {
  /** Another start on the same data directory gave way to this process. */
  secondInstance: [];
  beforeQuit: [event: BeforeQuitEvent];
  allWindowsClosed: [];
  /** The process ends right after this, and until then nobody else may start on the data directory. */
  exiting: [];
  childProcessGone: [details: ChildProcessGone];
  /** The machine woke from sleep. */
  resume: [];
};

/** The program as one running application. Facts that need no running shell are in program.ts. */
export interface ShellApp extends EventSource<AppEvents> {
  /** False when another process runs on this data directory; that one then gets "secondInstance". */
  acquireInstanceLock(): boolean;
  /** Ends once the browser runs. */
  whenReady(): Promise<void>;
  /** Asks the "beforeQuit" listeners, then ends the process with code 0. */
  quit(): void;
  /** Closes the window and ends the process without asking anybody. */
  exit(code?: number): void;
  /** Starts the program anew, with these arguments, once this process has ended. Cannot be taken back. */
  relaunch(args: readonly string[]): void;
  /** The first display without its panels and docks. */
  primaryWorkArea(): Promise<Rectangle>;
  /** Every display. None where the browser is too old to tell. */
  screens(): Promise<Rectangle[]>;
  getProcessMetrics(): Promise<ProcessMetric[]>;
  /** The same for somebody who reads regularly: each reading counts from the last one of this meter alone. */
  createProcessMeter(): () => Promise<ProcessMetric[]>;
  /** The browser that draws the window. */
  getBrowser(): Promise<{ path: string; version: string }>;
  /** Shows a number on the program's icon, where the system has a place for it; "" takes it away. */
  setDockBadge(text: string): void;
}

const CLOCK_INTERVAL_MS = 10_000;
/** A clock that jumps further than this has slept. */
const SLEPT_MS = 30_000;

export class DesktopApp extends Events<AppEvents> implements ShellApp {
  private lock: InstanceLock | null = null;
  private relaunchArguments: readonly string[] | undefined;
  private isEnding = false;

  constructor(
    private readonly dataDirectory: string,
    private readonly host: BrowserHost,
    private readonly webBrowsers: WebBrowsers,
  ) {
    super();
  }

  acquireInstanceLock(): boolean {
    this.lock ??= InstanceLock.acquire(this.dataDirectory);
    if (!this.lock) return false;
    this.watchSleep();
    onSecondInstance(this.dataDirectory, () => this.emit('secondInstance'));
    return true;
  }

  async whenReady(): Promise<void> {
    await this.host.start();
  }

  quit(): void {
    let isCancelled = false;
    this.emit('beforeQuit', {
      preventDefault: () => {
        isCancelled = true;
      },
    });
    if (!isCancelled) this.exit();
  }

  exit(code = 0): void {
    if (this.isEnding) return;
    this.isEnding = true;
    void Promise.all([this.host.close(), this.webBrowsers.close()])
      .finally(() => this.emit('exiting'))
      .finally(() => {
        this.lock?.release();
        if (this.relaunchArguments) startAgain(this.relaunchArguments);
        process.exit(code);
      });
  }

  relaunch(args: readonly string[]): void {
    this.relaunchArguments = args;
  }

  async primaryWorkArea(): Promise<Rectangle> {
    const primary = (await this.readScreens()).find(({ isPrimary }) => isPrimary);
    if (primary) {
      const { availLeft: x, availTop: y, availWidth: width, availHeight: height } = primary;
      return { x, y, width, height };
    }
    const area =
      'x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight';
    return (await this.host.inFirstPage(`({ ${area} })`)) as Rectangle;
  }

  async screens(): Promise<Rectangle[]> {
    const screens = await this.readScreens();
    return screens.map(({ left, top, width, height }) => ({ x: left, y: top, width, height }));
  }

  /** None where the browser is too old to tell. */
  private async readScreens() {
    const { pipe, firstPage } = await this.host.start();
    try {
      return (await pipe.session(firstPage.sessionId).send('Emulation.getScreenInfos')).screenInfos;
    } catch {
      return [];
    }
  }

  readonly getProcessMetrics = this.createProcessMeter();

  createProcessMeter(): () => Promise<ProcessMetric[]> {
    const meter = new ProcessMeter();
    return async () => meter.read((await this.host.start()).session);
  }

  async getBrowser(): Promise<{ path: string; version: string }> {
    const { path, version } = await this.host.start();
    return { path, version };
  }

  setDockBadge(text: string): void {
    whileItLasts(
      this.host.inFirstPage(text ? `navigator.setAppBadge(${Number(text)})` : 'navigator.clearAppBadge()'),
    );
  }

  /** The clock jumps while the machine sleeps and no timer runs. */
  private watchSleep(): void {
    let lastTick = Date.now();
    const timer = setInterval(() => {
      const hasSlept = Date.now() - lastTick > CLOCK_INTERVAL_MS + SLEPT_MS;
      lastTick = Date.now();
      if (hasSlept) this.emit('resume');
    }, CLOCK_INTERVAL_MS);
    timer.unref();
  }
}

function startAgain(args: readonly string[]): void {
  const [program = process.execPath] = process.argv;
  spawn(program, [...process.execArgv, ...args], { detached: true, stdio: 'ignore' }).unref();
}
