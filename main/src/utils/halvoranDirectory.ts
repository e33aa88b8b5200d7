import { chmodSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { resolvePackagedVariant } from './buildVariant';
import { errorMessage } from './errorMessage';
import { hostApplication } from './hostApplication';
import { OWNER_ONLY_FOLDER } from './ownerOnly';

const FLAG = '--halvoran-dir';

// A relative path given at the start means the folder the program was started in, wherever it works later.
const startFolder = process.cwd();

let override = '';

/**
 * The folder that holds everything the program owns outside the user's repositories. Nothing is created.
 *
 * Decided anew at each call, from the command line itself, so that code which runs before anything is set up
 * gets the same answer as everything after it.
 */
export function getHalvoranDirectory(): string {
  if (!chosenDirectory() && !hostApplication()?.isPackaged) {
    console.log('[Halvoran] Running development server, using ~/.halvoran_dev for isolation');
  }
  return locateHalvoranDirectory();
}

/** The same without a word, for the logs: there the word would ask for the folder again. */
export function locateHalvoranDirectory(): string {
  const chosen = chosenDirectory();
  if (chosen) return resolve(startFolder, chosen);
  if (!hostApplication()?.isPackaged) return join(homedir(), '.halvoran_dev');
  return join(homedir(), resolvePackagedVariant() === 'dev' ? '.halvoran_dev_dmg' : '.halvoran');
}

/** The path of something inside the data directory. Whoever writes there creates the folder. */
export function getHalvoranSubdirectory(...parts: string[]): string {
  return join(getHalvoranDirectory(), ...parts);
}

/**
 * Answers why nothing can be kept in the data directory, if so: it belongs to somebody else, or the disk is full.
 *
 * Shuts other users of the computer out of the conversations and settings that lie there; a folder from an earlier
 * release may be open to them. Who may enter a folder that the user has chosen is theirs to say.
 */
export function prepareHalvoranDirectory(): string | undefined {
  const folder = locateHalvoranDirectory();
  const trial = join(folder, `.trial-${process.pid}`);
  try {
    mkdirSync(folder, OWNER_ONLY_FOLDER);
    if (!chosenDirectory()) chmodSync(folder, 0o700);
    writeFileSync(trial, 'trial');
    rmSync(trial);
    return undefined;
  } catch (error) {
    return `Nothing can be written to the data folder ${folder}: ${errorMessage(error)}`;
  }
}

/** Points the whole program at another folder. */
export function setHalvoranDirectory(path: string): void {
  override = path;
}

function chosenDirectory(): string | undefined {
  return override || flagValue(process.argv) || process.env.HALVORAN_DIR;
}

/** Takes `--halvoran-dir PATH` and `--halvoran-dir=PATH`. */
function flagValue(commandLine: readonly string[]): string | undefined {
  const index = commandLine.findIndex((word) => word === FLAG || word.startsWith(`${FLAG}=`));
  const word = commandLine[index];
  return word === FLAG ? commandLine[index + 1] : word?.slice(FLAG.length + 1);
}
