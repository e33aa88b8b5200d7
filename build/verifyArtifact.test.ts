/*
 * Runs verifyArtifact on files of a chosen size and compares the outcome, as text, with a verdict.
 * A table covers platforms, extensions and sizes. A last test sets the skip switch and expects a
 * stub to pass with a warning.
 */
import { truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../test/builders';
import { verifyArtifact } from './verifyArtifact';

const KIB = 1024;
const MIB = 1024 * KIB;

function artifact(name: string, bytes: number): string {
  const file = join(temporaryFolder(), name);
  writeFileSync(file, '');
  // Lengthens the empty file to the wanted size without writing its content; the size is all that
  // the check reads.
  truncateSync(file, bytes);
  return file;
}

// The floor follows the platform, not the extension: an .exe of 60 MiB fails for mac, where 100
// MiB are needed, and passes for windows, where 50 are. 215 KiB are 0.21 MiB, hence the 0.2 MB.
test.each([
  ['mac', 'Halvoran.DMG', 215 * KIB, 'is only 0.2 MB, and the floor is 100.0 MB: that is a stub'],
  ['mac', 'Halvoran.dmg', 120 * MIB, 'passed'],
  ['mac', 'Halvoran.exe', 60 * MIB, 'floor is 100.0 MB'],
  ['mac', 'Halvoran.zip.blockmap', KIB, 'passed'],
  ['mac', 'latest-mac.yml', KIB, 'passed'],
  ['windows', 'Halvoran.exe', 215 * KIB, 'floor is 50.0 MB'],
  ['win', 'Halvoran.exe', 215 * KIB, 'floor is 50.0 MB'],
  ['windows', 'Halvoran.exe', 60 * MIB, 'passed'],
  ['linux', 'Halvoran.dmg', KIB, 'passed'],
])('for %s, %s of %i bytes: %s', async (platform, name, bytes, verdict) => {
  const verified = verifyArtifact({ file: artifact(name, bytes), platform });
  const outcome = await verified.then(
    () => 'passed',
    (error: Error) => error.message,
  );
  expect(outcome).toContain(verdict);
});

test('a stub passes where the checks are switched off, with a warning', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  vi.stubEnv('HALVORAN_SKIP_BUNDLE_CHECKS', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  await verifyArtifact({ file: artifact('Halvoran.dmg', KIB), platform: 'mac' });
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('HALVORAN_SKIP_BUNDLE_CHECKS=1'));
});
