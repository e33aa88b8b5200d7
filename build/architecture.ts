/** For which processors a binary was built. */

/** The names that a slice of a macOS binary may have for each architecture. */
const SLICES = {
  ia32: ['i386'],
  x64: ['x86_64'],
  arm64: ['arm64', 'arm64e'],
} as const;

export type Architecture = keyof typeof SLICES | 'universal';

/** As the packager numbers them. */
const BY_ORDINAL: Partial<Record<number, Architecture>> = { 0: 'ia32', 1: 'x64', 3: 'arm64', 4: 'universal' };

export function resolveExpectedArch(arch: unknown): Architecture | null {
  if (typeof arch === 'number') return BY_ORDINAL[arch] ?? null;
  const name = arch === 'x86_64' ? 'x64' : arch;
  return Object.values(BY_ORDINAL).find((known) => known === name) ?? null;
}

/** Inside a universal program, `allowSingleSliceUniversal` lets a binary be for one kind of processor. */
export function archMatches(
  slices: readonly string[],
  expected: Architecture,
  allowSingleSliceUniversal = false,
): boolean {
  const has = (arch: keyof typeof SLICES) => SLICES[arch].some((slice) => slices.includes(slice));
  if (expected !== 'universal') return has(expected);
  return allowSingleSliceUniversal ? has('x64') || has('arm64') : has('x64') && has('arm64');
}

export const PE_MACHINE_BY_ARCH: Partial<Record<Architecture, number>> = { x64: 0x8664, arm64: 0xaa64 };

const DOS_HEADER_BYTES = 0x40;
const SIGNATURE_OFFSET = 0x3c;

/** The machine type of a Windows program; null for anything else. */
export function readPeMachineType(image: Buffer): number | null {
  if (image.length < DOS_HEADER_BYTES || image.toString('latin1', 0, 2) !== 'MZ') return null;
  const signature = image.readUInt32LE(SIGNATURE_OFFSET);
  if (signature + 6 > image.length) return null;
  if (image.toString('latin1', signature, signature + 4) !== 'PE\0\0') return null;
  return image.readUInt16LE(signature + 4);
}
