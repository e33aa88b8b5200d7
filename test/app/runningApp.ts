import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';
import { createRpcClient } from '../../renderer/src/rpc';
import { builtDevelopmentProgram, builtProgram } from '../build';
import { rpcThroughPage } from './rpcThroughPage';

export interface AppOptions {
  dataDirectory: string;
  /** Laid over an otherwise empty environment. */
  env?: Record<string, string>;
  /** The folder of a program that is built already. Tests share one. */
  program?: string;
  /** What is started in place of the built program's own entry. */
  script?: string;
  /** With the features that only developers see so far. */
  isDevelopmentBuild?: boolean;
  /** The button to press in what the program asks before it opens its window. */
  firstAnswer?: string;
}

const STARTING_MS = 30_000;
const QUITTING_MS = 8000;

/** One process of the program and its window. */
export class RunningApp {
  private readonly pageConsole: string[] = [];

  private constructor(
    readonly dataDirectory: string,
    readonly page: Page,
    readonly rpc: ReturnType<typeof createRpcClient>,
    private readonly browser: Browser,
    private readonly program: Program,
  ) {
    page.on('console', (message) => this.pageConsole.push(`${message.type()}: ${message.text()}`));
    page.on('pageerror', (error) => this.pageConsole.push(`error: ${error.stack ?? error.message}`));
  }

  static async start(options: AppOptions): Promise<RunningApp> {
    const build = options.isDevelopmentBuild ? builtDevelopmentProgram : builtProgram;
    const program = new Program(options.program ?? (await build()), options);
    try {
      const address = await program.debuggingAddress();
      const browser = await chromium.connectOverCDP(address);
      const [context = program.fail('The browser shows no window')] = browser.contexts();
      const page = context.pages()[0] ?? (await context.waitForEvent('page'));
      // Marks that turn are drawn sixty times a second, and a machine full of tests has better things to do.
      await page.emulateMedia({ reducedMotion: 'reduce' });
      if (options.firstAnswer) await page.getByRole('button', { name: options.firstAnswer }).click();
      await page.waitForFunction(() => 'desktopRpc' in window, undefined, { timeout: STARTING_MS });
      const rpc = createRpcClient(await rpcThroughPage(page));
      return new RunningApp(options.dataDirectory, page, rpc, browser, program);
    } catch (error) {
      program.kill();
      throw new Error(`The program did not start. It said:\n${program.output}`, { cause: error });
    }
  }

  /** Everything the program has printed so far. */
  get output(): string {
    return this.program.output;
  }

  /** Nothing answers the page until `goOn`, as on a computer that is very busy. */
  pause(): void {
    this.program.signal('SIGSTOP');
  }

  goOn(): void {
    this.program.signal('SIGCONT');
  }

  /** Quits as Ctrl-C does, and answers the exit code. */
  async quit(): Promise<number | null> {
    this.program.signal('SIGINT');
    return this.ended();
  }

  /** For the end of a test: quits, and no longer waits for a program that hangs. */
  async end(): Promise<void> {
    const patience = setTimeout(() => this.program.kill(), QUITTING_MS);
    await this.quit();
    clearTimeout(patience);
  }

  /** Ends the program at once, as a crash would. */
  async kill(): Promise<void> {
    this.program.kill();
    await this.ended();
  }

  /** Answers the exit code once the browser's last process has ended, too; until then it writes files. */
  async ended(): Promise<number | null> {
    const code = await this.program.ended;
    await this.browser.close().catch(() => {});
    while (spawnSync('pgrep', ['--full', this.dataDirectory]).status === 0) await wait(20);
    return code;
  }

  /** Keeps what a person needs to understand a failure. */
  async keepTraces(folder: string): Promise<void> {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'output.log'), this.output);
    writeFileSync(join(folder, 'page-console.log'), this.pageConsole.join('\n'));
    // A window that is gone has no picture.
    await this.page.screenshot({ path: join(folder, 'window.png'), timeout: 2000 }).catch(() => {});
  }
}

/** The main process as a child of the test. */
class Program {
  output = '';
  readonly ended: Promise<number | null>;
  private readonly child: ChildProcess;
  /** The browser writes down here where it takes visitors. */
  private readonly portFile: string;

  constructor(folder: string, options: AppOptions) {
    this.portFile = join(options.dataDirectory, 'browser/DevToolsActivePort');
    rmSync(this.portFile, { force: true }); // an earlier run's
    const { PATH = '', HOME = '' } = process.env;
    this.child = spawn(
      process.execPath,
      [options.script ?? join(folder, 'main/index.js'), '--remote-debugging-port=0'],
      {
        env: {
          PATH,
          HOME,
          LANG: 'C.UTF-8',
          NODE_ENV: 'test',
          HALVORAN_DIR: options.dataDirectory,
          ...options.env,
        },
        stdio: ['ignore', 'pipe', 'pipe'],
      },
    );
    for (const stream of [this.child.stdout, this.child.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => {
        this.output += text;
      });
    }
    this.ended = new Promise((resolve) => this.child.on('close', resolve));
  }

  async debuggingAddress(): Promise<string> {
    for (const start = Date.now(); Date.now() - start < STARTING_MS; await wait(20)) {
      if (this.child.exitCode !== null) this.fail('It has ended');
      const [port, path] = existsSync(this.portFile) ? readFileSync(this.portFile, 'utf8').split('\n') : [];
      // Whoever joins while the first page is being loaded can make it stand still for ever.
      if (port && path && (await hasLoadedPage(port))) return `ws://127.0.0.1:${port}${path}`;
    }
    return this.fail('Its browser did not start in time');
  }

  fail(reason: string): never {
    throw new Error(reason);
  }

  signal(signal: NodeJS.Signals): void {
    this.child.kill(signal);
  }

  kill(): void {
    this.child.kill('SIGKILL');
  }
}

async function hasLoadedPage(port: string): Promise<boolean> {
  const answer = await fetch(`http://127.0.0.1:${port}/json/list`).catch(() => undefined);
  const pages = (await answer?.json()) as { title: string }[] | undefined;
  return pages?.some(({ title }) => title === 'Halvoran') ?? false;
}
