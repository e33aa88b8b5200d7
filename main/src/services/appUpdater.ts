import type { RequestEnvelope } from '../../../shared/types/requestEnvelope';
import type { LoggerLike } from '../../../shared/types/seams';
import type { UpdateCheck, UpdaterEvent } from '../../../shared/types/updater';
import { isNewerVersion } from '../../../shared/utils/versionOrder';
import type { ChildProcessGone, ShellApp } from '../shell';
import { inBackground } from '../utils/background';
import { errorMessage } from '../utils/errorMessage';
import { isProxyOrCertTransportFailure, type UpdateTransport } from './processHttpExecutor';
import {
  downloadUpdate,
  hasUpdateFeed,
  type InstallCommand,
  installCommand,
  type OfferedUpdate,
  readOffer,
  type ShellHttpExecutor,
} from './updates';

export interface AppUpdaterDeps {
  app: Pick<ShellApp, 'on'>;
  isPackaged: boolean;
  currentVersion: string;
  /** A setting of the build. */
  feedUrl: string | undefined;
  /** Where an update waits to be installed. Emptied before each download. */
  folder: string;
  processTransport: UpdateTransport;
  shellTransport: ShellHttpExecutor;
  send: (event: UpdaterEvent) => void;
  /** Ends the program, and runs the command after its end. */
  quitAndRun: (command: InstallCommand) => void;
  logger: LoggerLike;
  platform?: NodeJS.Platform;
  executable?: string;
}

const INITIAL_CHECK_DELAY_MS = 30_000;
const PERIODIC_CHECK_INTERVAL_MS = 24 * 60 * 60_000;
const MAX_TRANSPORT_RECOVERIES = 3;

type Recovery = 'switch' | 'rebind';

/**
 * Finds, fetches and installs newer versions of the program. Begins on this process's own network client. Where
 * only the system's proxy or certificates lead out, it goes on with the desktop's, and stays there.
 */
export class AppUpdater {
  private readonly platform: NodeJS.Platform;
  private timers: NodeJS.Timeout[] = [];
  private offer: OfferedUpdate | undefined;
  private downloaded: { version: string; file: string } | undefined;
  private isDownloading = false;
  private usesShell = false;
  /** How often the desktop's network has crashed, and after which crash our session on it began. */
  private crashGeneration = 0;
  private sessionGeneration = 0;

  constructor(private readonly deps: AppUpdaterDeps) {
    this.platform = deps.platform ?? process.platform;
  }

  /** Looks for updates from now on, unless this is a run that cannot have any. */
  init(): void {
    const { logger, app } = this.deps;
    const obstacle = this.obstacle();
    if (obstacle) return logger.debug(`[AppUpdater] ${obstacle} — auto-updater disabled`);
    if (this.timers.length > 0) return;
    app.on('childProcessGone', (details) => this.watchNetworkService(details));
    const update = () => inBackground('[AppUpdater] scheduled check', logger, () => this.checkAndDownload());
    this.timers = [
      setTimeout(update, INITIAL_CHECK_DELAY_MS).unref(),
      setInterval(update, PERIODIC_CHECK_INTERVAL_MS).unref(),
    ];
  }

  stop(): void {
    for (const timer of this.timers) clearTimeout(timer);
  }

  /** Never fails: trouble is told to the page, and means that there is no update for now. */
  async check(): Promise<UpdateCheck> {
    const { currentVersion, feedUrl, send } = this.deps;
    if (this.obstacle() || !feedUrl) return { supported: false, currentVersion, updateAvailable: false };
    try {
      const offer = await this.runWithRecovery('check', (transport) => {
        send({ kind: 'checking' });
        return readOffer(transport, feedUrl, this.platform);
      });
      const { version, releaseDate, releaseNotes } = offer;
      const updateAvailable = isNewerVersion(version, currentVersion);
      this.offer = updateAvailable ? offer : undefined;
      if (!updateAvailable) send({ kind: 'not-available', version });
      else send({ kind: 'available', version, releaseDate, ...(releaseNotes && { releaseNotes }) });
      const waiting = this.downloaded && { downloadedVersion: this.downloaded.version };
      return { supported: true, currentVersion, updateAvailable, latestVersion: version, ...waiting };
    } catch (error) {
      this.reportFailure('check', error);
      return { supported: true, currentVersion, updateAvailable: false };
    }
  }

  /** Fetches what the last check found. Never fails; whoever asks twice watches the same download. */
  async download(): Promise<void> {
    const { feedUrl, folder, send } = this.deps;
    const { offer } = this;
    if (this.isDownloading || !offer || !feedUrl) return;
    this.isDownloading = true;
    try {
      if (this.downloaded?.version !== offer.version) {
        this.downloaded = undefined; // its file goes now
        const file = await this.runWithRecovery('download', (transport) =>
          downloadUpdate(transport, feedUrl, offer, folder, (progress) =>
            send({ kind: 'download-progress', ...progress }),
          ),
        );
        this.downloaded = { version: offer.version, file };
      }
      send({ kind: 'downloaded', version: offer.version });
    } catch (error) {
      this.reportFailure('download', error);
    } finally {
      this.isDownloading = false;
    }
  }

  /** Ends the program and starts it as the version that was downloaded. Nothing else ever installs one. */
  install(): RequestEnvelope {
    const { quitAndRun, executable = process.execPath } = this.deps;
    if (!this.downloaded) return { success: false, error: 'No update is waiting to be installed.' };
    const command = installCommand(this.downloaded.file, this.platform, executable);
    if (!command)
      return { success: false, error: 'Halvoran cannot replace itself in the place where it lies.' };
    quitAndRun(command);
    return { success: true };
  }

  private async checkAndDownload(): Promise<void> {
    const { updateAvailable } = await this.check();
    if (updateAvailable) await this.download();
  }

  private obstacle(): string | undefined {
    if (!this.deps.isPackaged) return 'dev build';
    if (!hasUpdateFeed(this.platform)) return 'no update feed for this platform';
    return this.deps.feedUrl ? undefined : 'no update feed in this build';
  }

  /** Repeats the whole operation, as long as another way to the net promises a better end. */
  private async runWithRecovery<Result>(
    label: string,
    run: (transport: UpdateTransport) => Promise<Result>,
  ): Promise<Result> {
    for (let recoveries = 0; ; recoveries += 1) {
      try {
        return await run(this.usesShell ? this.deps.shellTransport : this.deps.processTransport);
      } catch (error) {
        const recovery = recoveries < MAX_TRANSPORT_RECOVERIES ? this.planRecovery(error) : null;
        if (!recovery) throw error;
        const [failed, next] =
          recovery === 'switch'
            ? ['the process transport', "retrying over the shell's network stack"]
            : ["the shell's network stack", 'retrying on a session younger than its crash'];
        this.deps.logger.warn(`[AppUpdater] ${label} failed on ${failed}; ${next}`, {
          error: errorMessage(error),
        });
        this.rebindShellSession(); // a crash may have come before the first use
        this.usesShell = true;
      }
    }
  }

  private planRecovery(error: unknown): Recovery | null {
    if (!this.usesShell) return isProxyOrCertTransportFailure(error) ? 'switch' : null;
    const isSessionDead = this.sessionGeneration !== this.crashGeneration;
    return isSessionDead && errorMessage(error).includes('net::ERR') ? 'rebind' : null;
  }

  private rebindShellSession(): void {
    if (this.sessionGeneration === this.crashGeneration) return;
    this.deps.shellTransport.rebind();
    this.sessionGeneration = this.crashGeneration;
  }

  private watchNetworkService({ type, serviceName, reason, exitCode }: ChildProcessGone): void {
    const isNetwork = type === 'Utility' && serviceName === 'network.mojom.NetworkService';
    if (!isNetwork || reason === 'clean-exit') return;
    this.crashGeneration += 1;
    this.deps.logger.error(
      "[AppUpdater] The shell's network process is gone; its sessions so far fail until relaunch. Updates use " +
        'the process transport and go on',
      { reason, exitCode },
    );
  }

  private reportFailure(label: string, error: unknown): void {
    this.deps.logger.error(`[AppUpdater] ${label} failed`, { error: errorMessage(error) });
    this.deps.send(this.errorEventOf(error));
  }

  private errorEventOf(error: unknown): UpdaterEvent {
    const message = errorMessage(error);
    const isNetworkLost = this.crashGeneration > 0 && message.includes('net::ERR');
    return { kind: 'error', message: isNetworkLost ? NETWORK_LOST : message };
  }
}

const NETWORK_LOST =
  "The app's network process crashed earlier this session, so update checks can't reach the server. Quit and " +
  'relaunch Halvoran, then check again.';
