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
import { settingsPath } from '../settings';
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

/**
 * What the program is called with when it starts anew. A demonstration that was asked for on the command line got a
 * data directory of its own; whoever leaves it returns to theirs.
 */
export function nextStartArguments(args: readonly string[]): readonly string[] {
  if (!args.includes('--demo') || readIsDemoWanted()) return args;
  const folder = args.indexOf('--halvoran-dir');
  return args.filter(
    (arg, index) => arg !== '--demo' && (folder < 0 || index < folder || index > folder + 1),
  );
}

/** Never throws: without its sandbox the program starts on the user's own data. */
function resolveDemoBoot(): DemoBoot {
  try {
    return { environment: isDemoWanted() ? resetDemoEnvironment() : null, error: null };
  } catch (error) {
    return { environment: null, error: errorMessage(error) };
  }
}

function readIsDemoWanted(): boolean {
  try {
    return isDemoWanted();
  } catch {
    return true; // a damaged file says nothing about a wish to leave
  }
}

function isDemoWanted(): boolean {
  const settings: unknown = existsSync(settingsPath()) && JSON.parse(readFileSync(settingsPath(), 'utf8'));
  return isRecord(settings) && settings['demoMode'] === true;
}
