/*
 * Turns the name of a built gate script into the path of an existing file, for OMP and for pi.
 * Both resolvers share one check, so a missing script ends in an exception and the caller never
 * receives a path that leads nowhere.
 */
import { existsSync } from 'node:fs';
import { shippedFile } from '../../../../utils/shippedFile';

export const OMP_GATE_EXTENSION_FILENAME = 'ompGateExtension.mjs';
const PI_GATE_FILENAME = 'piGate.mjs';

/** Fails without the file: an agent that has no gate is not started. */
export function resolveOmpGateExtensionPath(): string {
  return gatePath('OMP', `services/panels/omp/gate/${OMP_GATE_EXTENSION_FILENAME}`);
}

export function resolvePiGatePath(): string {
  return gatePath('pi', `services/panels/pi/${PI_GATE_FILENAME}`);
}

function gatePath(agent: string, path: string): string {
  const file = shippedFile(path);
  if (existsSync(file)) return file;
  throw new Error(
    `Cannot resolve the ${agent} gating extension in this build: ${file} does not exist. ` +
      `scripts/build.mjs should have built it. Refusing to spawn ${agent} without its policy gate.`,
  );
}
