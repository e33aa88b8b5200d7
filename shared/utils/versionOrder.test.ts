import { expect, test } from 'vitest';
import { comparePrereleaseIds, isNewerVersion } from './versionOrder';

test('versions from oldest to newest', () => {
  const inOrder = [
    ...['1.0.0-1', '1.0.0-alpha', '1.0.0-alpha.1', '1.0.0-alpha.beta', '1.0.0-beta.2', '1.0.0-beta.10'],
    ...['1.0.0', '1.0.9', '1.0.10', '1.2.0', '2.0.0'],
  ];
  for (const [index, version] of inOrder.entries()) {
    for (const [otherIndex, other] of inOrder.entries()) {
      expect([version, other, isNewerVersion(version, other)]).toEqual([version, other, index > otherIndex]);
    }
  }
  expect(isNewerVersion('1.0.0+build.2', '1.0.0+build.1')).toBe(false);
  expect(isNewerVersion('latest', '1.0.0')).toBe(false);
  expect(comparePrereleaseIds([], [])).toBe(0);
});
