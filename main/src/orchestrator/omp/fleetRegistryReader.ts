/*
 * Settles on one path, reads the file there afresh on each call and hands the parsed JSON to
 * `parseRegistrySnapshot`. A file that cannot be read or is not JSON comes back as a `malformed`
 * result, but a relative override in the environment makes `readSnapshot` reject, because the path
 * is resolved before the first `try`.
 */
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { NO_REGISTRY, type OmpControlPlaneAdapter, type RegistryResult } from '../../../../shared/types/omp';
import { malformed, parseRegistrySnapshot } from './registryContract';

/** Throws where the environment names a path that could mean several files. */
export function resolveDefaultFleetRegistryPath(): string {
  const chosen = process.env.OMP_FLEET_REGISTRY_PATH;
  // Only an unset variable gives the default. An empty one is not absolute, so it throws.
  if (chosen === undefined) return join(homedir(), '.omp', 'agent', 'fleet-registry.json');
  if (isAbsolute(chosen)) return chosen;
  throw new Error('OMP_FLEET_REGISTRY_PATH must be an absolute path (rejecting relative override)');
}

/** Looks into the file in which OMP keeps its fleet. Nothing is ever written there. */
export class FleetRegistryReader implements OmpControlPlaneAdapter {
  readonly authority = 'read';

  constructor(private readonly path?: string) {}

  async readSnapshot(): Promise<RegistryResult> {
    const path = this.path ?? resolveDefaultFleetRegistryPath();
    let text: string;
    try {
      text = await readFile(path, 'utf8');
    } catch (error) {
      // A file that does not exist gets an error of its own, so that callers can tell it from one
      // that is there but cannot be read.
      const isMissing = error instanceof Error && 'code' in error && error.code === 'ENOENT';
      return malformed(isMissing ? NO_REGISTRY : 'root: expected a readable file');
    }
    try {
      return parseRegistrySnapshot(JSON.parse(text));
    } catch {
      return malformed('root: expected JSON');
    }
  }
}
