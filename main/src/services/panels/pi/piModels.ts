/*
 * Asks the user's pi for its models and tells from the answer whether somebody is signed in.
 * detectPiAccount checks the tool first and then calls fetchPiModelCatalog, which checks it again
 * before running it; an empty list counts as signed out.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { ModelCatalog } from '../../../../../shared/types/modelCatalog';
import type { ToolDetection } from '../../../../../shared/types/onboardingDetection';
import { runToolCapture } from '../../../utils/commandRunner';
import { locateHalvoranDirectory } from '../../../utils/halvoranDirectory';
import { TOO_SLOW } from '../cli/cliVersionProbe';
import { PI_REQUIRED_SPAWN_FLAGS } from './piRun';
import { detectPiAvailability } from './piVersion';

const LIST_TIMEOUT_MS = 30_000;

/** The models of those vendors that somebody is signed in to. */
export async function fetchPiModelCatalog(): Promise<ModelCatalog> {
  const { available, path, error = 'unknown error' } = await detectPiAvailability();
  if (!available || !path) throw new Error(`Pi CLI not available: ${error}`);
  const folder = join(locateHalvoranDirectory(), 'pi'); // where no repository has a say
  mkdirSync(folder, { recursive: true });
  const args = ['--list-models', ...PI_REQUIRED_SPAWN_FLAGS];
  const { stdout } = await runToolCapture(path, folder, args, { timeout: LIST_TIMEOUT_MS });
  return { models: readModelTable(stdout), defaultModel: null };
}

/** One model to a line, in columns: the vendor, the model, and what nobody here needs. */
export function readModelTable(printed: string): ModelCatalog['models'] {
  return printed.split('\n').flatMap((line) => {
    // Two or more blanks part the columns, so a single one stays within a name: `acme  big one
    // 200K` gives the id `acme/big one`. The heading and lines with fewer than three columns are
    // left out.
    const [vendor, model, ...others] = line.trim().split(/\s{2,}/);
    if (!vendor || !model || others.length === 0 || vendor === 'provider') return [];
    return { id: `${vendor}/${model}`, label: `${model} (${vendor})` };
  });
}

export async function detectPiAccount(): Promise<ToolDetection> {
  const { available, path = null, version = null, error } = await detectPiAvailability();
  if (error?.includes(TOO_SLOW)) throw new Error(error); // whether it works is not known
  const runtime = { found: available, path, version };
  if (!available) {
    // A version without availability means that the tool is there but does not fit.
    return { state: version ? 'wrong-version' : 'not-installed', runtime, account: { found: false } };
  }
  // A listing that fails rejects the whole call, so it is not mistaken for being signed out.
  const found = (await fetchPiModelCatalog()).models.length > 0;
  return { state: found ? 'detected' : 'signed-out', runtime, account: { found } };
}
