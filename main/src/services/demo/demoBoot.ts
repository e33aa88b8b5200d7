/**
 * Whether this process is a demonstration. That is decided once, at the first question, and stays so: the setting
 * may change while the program runs, the database it works on cannot.
 *
 * Whoever asks first must hold the data directory, because the answer may clear the last demonstration away.
 */
import { existsSync, readFileSync } from 'node:fs';
import { isRecord } from '../../../../shared/utils/isRecord';
import { errorMessage } from '../../utils/errorMessage';
import { getHalvoranSubdirectory } from '../../utils/halvoranDirectory';
import { settingsPath } from '../settingsFile';
import { type DemoEnvironment, resetDemoEnvironment } from './demoSandbox';

interface DemoBoot {
  environment: DemoEnvironment | null;
  /** Why a demonstration that was asked for is none. */
  error: string | null;
}

let boot: DemoBoot | undefined;

export function isDemoBootActive(): boolean {
  return getDemoBootEnvironment() !== null;
}

/** The one database of this process. */
export function getBootDatabasePath(): string {
  return getDemoBootEnvironment()?.databasePath ?? getHalvoranSubdirectory('sessions.db');
}

export function getDemoBootEnvironment(): DemoEnvironment | null {
  boot ??= resolveDemoBoot();
  return boot.environment;
}

export function getDemoBootError(): string | null {
  boot ??= resolveDemoBoot();
  return boot.error;
}

/** Never throws: without its sandbox the program starts on the user's own data. */
function resolveDemoBoot(): DemoBoot {
  try {
    const settings: unknown = existsSync(settingsPath()) && JSON.parse(readFileSync(settingsPath(), 'utf8'));
    const isDemo = isRecord(settings) && settings['demoMode'] === true;
    return { environment: isDemo ? resetDemoEnvironment() : null, error: null };
  } catch (error) {
    return { environment: null, error: errorMessage(error) };
  }
}
