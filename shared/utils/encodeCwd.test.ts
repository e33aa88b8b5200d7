/*
 * Pins the folder names for working directories, both short and beyond the 200-character limit.
 */
import { expect, test } from 'vitest';
import { encodeCwd } from './encodeCwd';

test('a working directory gives the folder name that Claude Code uses', () => {
  expect(encodeCwd('/home/ada/my project/.halvoran_1')).toBe('-home-ada-my-project--halvoran-1');
});

test('so does a very long one', () => {
  // Both as Claude Code 2.1.358 left them on the disk.
  const folder = `/tmp/w-1cb3lR/Mein Ordner_é${'a'.repeat(77)}`;
  const name = encodeCwd(`${folder}/${'b.c'.repeat(40)}`);
  // The cut after 200 characters falls behind "b-"; the second hyphen introduces the hash.
  expect(name).toBe(`-tmp-w-1cb3lR-Mein-Ordner--${'a'.repeat(77)}-${'b-c'.repeat(31)}b--1he7qk`);
});
