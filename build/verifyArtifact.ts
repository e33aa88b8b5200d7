import { statSync } from 'node:fs';
import { formatMegabytes } from './bundleLayout';
import { areBundleChecksSkipped } from './skipSwitch';

/** As the packager calls its hook for each file that it has written. */
export interface ArtifactContext {
  file: string;
  arch?: number | string;
  platform: string;
}

const MIB = 1024 * 1024;

export const DEFAULT_MIN_ARTIFACT_BYTES = 100 * MIB;

/** An installer packs tighter than a disk image. */
const WINDOWS_FLOOR = 50 * MIB;

const FLOORS: Partial<Record<string, number>> = {
  mac: DEFAULT_MIN_ARTIFACT_BYTES,
  windows: WINDOWS_FLOOR,
  win: WINDOWS_FLOOR,
};

/** Rejects when a file that people install is too small to hold the program. */
export async function verifyArtifact({ file, platform }: ArtifactContext): Promise<void> {
  const floor = FLOORS[platform];
  if (!floor || !shouldVerifyArtifact(file) || areBundleChecksSkipped()) return;
  const failure = verifyArtifactFile(file, floor);
  if (failure) throw new Error(failure);
}

/** False for what the packager writes beside the files that people install. */
export function shouldVerifyArtifact(file: string | undefined): boolean {
  return /\.(dmg|zip|exe)$/i.test(file ?? '');
}

/** Answers what is wrong with the file; null when it is large enough. */
export function verifyArtifactFile(file: string, floor: number): string | null {
  const { size } = statSync(file);
  if (size >= floor) return null;
  return `${file} is only ${formatMegabytes(size)}, and the floor is ${formatMegabytes(floor)}: that is a stub, not the application`;
}
