import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { readFile, rename } from 'node:fs/promises';
import type { AppConfig, TelemetrySettings } from '../../../../shared/types/config';
import { NOTIFICATION_DEFAULTS } from '../../../../shared/types/config';
import { DEFAULT_PERMISSION_MODE } from '../../../../shared/types/permissionMode';
import type { LoggerLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { getHalvoranSubdirectory } from '../../utils/halvoranDirectory';
import { hostApplication } from '../../utils/hostApplication';
import { replaceFile } from '../../utils/replaceFile';

export const settingsPath = (): string => getHalvoranSubdirectory('config.json');

/** What a new file holds, apart from the installation id. Everything else waits until somebody sets it. */
export function seededSettings(): AppConfig {
  return {
    verbose: false,
    defaultPermissionMode: DEFAULT_PERMISSION_MODE,
    defaultModel: 'sonnet',
    notifications: { ...NOTIFICATION_DEFAULTS },
    telemetry: {
      errorReportingEnabled: isTelemetryOnByDefault(),
      usageMetricsEnabled: isTelemetryOnByDefault(),
      installId: '',
    },
  };
}

/** A developer's own runs would drown what users meet. */
function isTelemetryOnByDefault(): boolean {
  return hostApplication()?.isPackaged === true;
}

/**
 * The consent to telemetry, for the one moment at which nothing else is loaded yet. Never throws: a file that
 * cannot be read says nothing.
 */
export function readTelemetryConfigSync(): TelemetrySettings {
  const { telemetry } = seededSettings();
  try {
    const stored = parseSettings(readFileSync(settingsPath(), 'utf8')).telemetry;
    if (!isRecord(stored)) return telemetry;
    const { errorReportingEnabled, usageMetricsEnabled, installId } = stored;
    if (typeof errorReportingEnabled === 'boolean') telemetry.errorReportingEnabled = errorReportingEnabled;
    if (typeof usageMetricsEnabled === 'boolean') telemetry.usageMetricsEnabled = usageMetricsEnabled;
    if (typeof installId === 'string') telemetry.installId = installId;
  } catch {
    // No file yet, or one that start-up will set aside and report.
  }
  return telemetry;
}

/** The settings with what the file says over them. A file that is no settings file is set aside, not lost. */
export async function loadSettings(path: string, logger: LoggerLike): Promise<AppConfig> {
  const seeded = seededSettings();
  try {
    const stored = parseSettings(await readFile(path, 'utf8'));
    return {
      ...seeded,
      ...stored,
      notifications: { ...seeded.notifications, ...(isRecord(stored.notifications) && stored.notifications) },
      telemetry: { ...seeded.telemetry, ...(isRecord(stored.telemetry) && stored.telemetry) },
    };
  } catch (error) {
    if (!isMissing(error)) await setAside(path, error, logger);
    return seeded;
  }
}

export function withInstallId(settings: AppConfig): AppConfig {
  return { ...settings, telemetry: { ...settings.telemetry, installId: randomUUID() } };
}

/** Writes the settings one time after the other, always the newest, so that no older state can win. */
export class SettingsWriter {
  private lastWrite: Promise<void> = Promise.resolve();
  private nextWrite: Promise<void> | undefined;

  constructor(
    private readonly path: string,
    private readonly readSettings: () => AppConfig,
  ) {}

  /** Ends once the settings of this moment, or newer ones, are in the file. */
  save(): Promise<void> {
    this.nextWrite ??= this.lastWrite
      .catch(() => {}) // its own callers were told
      .then(() => {
        this.nextWrite = undefined; // whoever changes something from here on needs another write
        return replaceFile(this.path, `${JSON.stringify(this.readSettings(), null, 2)}\n`);
      });
    this.lastWrite = this.nextWrite;
    return this.nextWrite;
  }
}

function parseSettings(text: string): Record<string, unknown> {
  const settings: unknown = JSON.parse(text.replace(/^\uFEFF/, '')); // some editors begin a file with a mark
  if (isRecord(settings)) return settings;
  throw new Error('The file holds no JSON object.');
}

async function setAside(path: string, error: unknown, logger: LoggerLike): Promise<void> {
  const date = new Date().toISOString().replaceAll(':', '-');
  const kept = path.replace(/\.json$/, `.unreadable-${date}.json`);
  await rename(path, kept);
  const message = `[ConfigManager] ${path} cannot be read. It is kept as ${kept}, and the defaults apply`;
  logger.warn(message, { error: String(error) });
}

function isMissing(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'ENOENT';
}
