/*
 * Tries the small decisions behind the bundle checks without a real binary: architectures, machine
 * types, prebuild paths, crash output and property lists. Most cases pass plain values; collecting
 * add-ons and reading a property list need a few small files in a temporary folder.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../test/builders';
import { archMatches, readPeMachineType, resolveExpectedArch } from './architecture';
import {
  collectNativeAddons,
  collectNativeHelpers,
  parsePrebuildTarget,
  summarizeProbeStderr,
} from './nativeModules';
import { readBundleExecutableName } from './propertyList';

// Numbers are looked up and names compared with the known ones. `x86_64` is accepted as a second
// name for x64, and whatever is left becomes null, not an error.
test.each([
  [1, 'x64'],
  [3, 'arm64'],
  [4, 'universal'],
  [99, null],
  ['arm64', 'arm64'],
  ['x86_64', 'x64'],
  ['sparc', null],
  [undefined, null],
])('the packager means by %j the architecture %s', (given, arch) => {
  expect(resolveExpectedArch(given)).toBe(arch);
});

// An arm64 slice alone satisfies a universal target only when single slices are allowed. A file
// without slices fits nothing, even then.
test.each([
  [['x86_64'], 'x64', false, true],
  [['x86_64'], 'arm64', false, false],
  [['arm64e'], 'arm64', false, true],
  [['arm64'], 'universal', false, false],
  [['arm64'], 'universal', true, true],
  [['arm64', 'x86_64'], 'universal', false, true],
  [[], 'universal', true, false],
] as const)('a binary for %j in a program for %s (single: %s): %s', (slices, arch, allowsSingle, fits) => {
  expect(archMatches(slices, arch, allowsSingle)).toBe(fits);
});

test('only a whole Windows program has a machine type', () => {
  // 0x46 is the smallest size that works: the signature starts at 0x40, and its four bytes and the
  // two of the machine type end at 0x46.
  const image = Buffer.alloc(0x46);
  image.write('MZ');
  image.writeUInt32LE(0x40, 0x3c);
  image.write('PE\0\0', 0x40);
  image.writeUInt16LE(0xaa64, 0x44);
  expect(readPeMachineType(image)).toBe(0xaa64);
  // Buffer.from copies, so changing the signature here leaves `image` whole for the case that cuts
  // off its last byte.
  const unsigned = Buffer.from(image);
  unsigned.write('NE', 0x40);
  // In turn: another signature, one byte too few for the machine type, less than a DOS header, and
  // no `MZ` at the start.
  for (const other of [unsigned, image.subarray(0, 0x45), Buffer.from('MZ'), Buffer.alloc(0x90, 'text')]) {
    expect(readPeMachineType(other)).toBeNull();
  }
});

// The last `prebuilds` in a path decides, and the name after it may be a folder or the add-on
// itself. Without a dash there is no architecture.
test.each([
  ['/a/prebuilds/darwin-arm64/pty.node', { platform: 'darwin', arch: 'arm64' }],
  ['C:\\a\\prebuilds\\win32-x64.node', { platform: 'win32', arch: 'x64' }],
  ['/prebuilds/x/prebuilds/linux/a.node', { platform: 'linux' }],
  ['/a/build/Release/pty.node', null],
  ['/a/prebuilds', null],
])('%s was built for %j', (file, target) => {
  expect(parsePrebuildTarget(file)).toEqual(target);
});

test('what was built ahead for other machines does not count, and links are not followed', () => {
  const folder = temporaryFolder();
  const files = [
    'a/prebuilds/darwin-arm64/pty.node',
    'a/prebuilds/darwin-arm64/spawn-helper',
    'a/prebuilds/darwin-x64+arm64/both.node',
    'a/prebuilds/darwin-x64/pty.node',
    'a/prebuilds/win32-arm64/pty.node',
    'b/build/Release/b.node',
    'b/index.js',
  ];
  for (const file of files) {
    mkdirSync(dirname(join(folder, file)), { recursive: true });
    writeFileSync(join(folder, file), '');
  }
  // If links were followed, b.node would turn up a second time below `c`.
  symlinkSync(join(folder, 'b'), join(folder, 'c'));
  const named = (paths: string[]) => paths.map((path) => relative(folder, path)).sort();
  // The third file fits because `x64+arm64` is split at the plus. The one in build/Release names
  // no machine and so counts for each.
  expect(named(collectNativeAddons(folder, 'arm64', 'darwin'))).toEqual([files[0], files[2], files[5]]);
  // A universal target takes the darwin-x64 add-on as well, which makes four; the one for win32
  // stays out.
  expect(named(collectNativeAddons(folder, 'universal', 'darwin'))).toHaveLength(4);
  expect(named(collectNativeHelpers(folder, 'arm64', 'darwin'))).toEqual([files[1]]);
  expect(collectNativeAddons(join(folder, 'nowhere'), null)).toEqual([]);
});

test('of a crash the words for people survive', () => {
  const mismatch = 'was compiled against NODE_MODULE_VERSION 115, this one needs 127';
  // The line of 9000 characters is over the limit of 2000 and is dropped whole.
  expect(summarizeProbeStderr(`${'x'.repeat(9000)}\n\n${mismatch}\n`)).toBe(mismatch);
  // 2000 lines of 13 characters make 26,000, so the summary is cut to its last 4000 and keeps the
  // end.
  expect(summarizeProbeStderr(`${'at somewhere\n'.repeat(2000)}the end`)).toMatch(/the end$/);
});

test.each([
  ['<key>CFBundleExecutable</key>\n <string> Halvoran </string>', { name: 'Halvoran' }],
  ['bplist00…', { name: 'Binary' }],
  [
    '<key>CFBundleExecutable</key><string> </string>',
    { error: expect.stringContaining('declares no CFBundleExecutable') },
  ],
])('the property list %j names %j', (text, answer) => {
  const app = temporaryFolder();
  mkdirSync(join(app, 'Contents'));
  writeFileSync(join(app, 'Contents/Info.plist'), text);
  // Its answer differs from the names in the files, so `Binary` in the second row can only have
  // come through this call.
  const plutil = () => '<key>CFBundleExecutable</key><string>Binary</string>';
  expect(readBundleExecutableName(app, plutil)).toEqual(answer);
});
