/*
 * Checks how command scripts are told from programs on Windows, and how their command lines are
 * quoted. Nothing is started; the tests compare plans and strings, so they need no Windows.
 */
import { expect, test } from 'vitest';
import { cmdCommandLine } from './windowsCommandLine';
import { isWindowsShellShim, planWindowsShimVersionProbes, siblingNativeExecutable } from './windowsShim';

// Only the last ending counts, in either case. The neighbour's path is worked out from the ending
// alone, so Linux gets one too, though nothing is a shim there.
test.each<[string, NodeJS.Platform, boolean, string | null]>([
  ['C:\\bin\\claude.cmd', 'win32', true, 'C:\\bin\\claude.exe'],
  ['C:\\bin\\run.BAT', 'win32', true, 'C:\\bin\\run.exe'],
  ['C:\\bin\\claude.exe', 'win32', false, null],
  ['C:\\bin\\claude', 'win32', false, null],
  ['C:\\bin\\claude.cmd.exe', 'win32', false, null],
  ['/opt/bin/claude.cmd', 'linux', false, '/opt/bin/claude.exe'],
])('%s on %s is a shim: %s', (path, platform, isShim, native) => {
  expect(isWindowsShellShim(path, platform)).toBe(isShim);
  expect(siblingNativeExecutable(path)).toBe(native);
});

test('the program beside a shim is asked first, then the shim through the interpreter', () => {
  expect(planWindowsShimVersionProbes('C:\\my tools\\claude.cmd')).toEqual([
    { command: 'C:\\my tools\\claude.exe', args: ['--version'], windowsVerbatimArguments: false },
    {
      command: 'C:\\Windows\\System32\\cmd.exe',
      args: ['/d', '/v:off', '/e:on', '/s', '/c', '""C:\\my tools\\claude.cmd" "--version""'],
      windowsVerbatimArguments: true,
    },
  ]);
});

test('no argument can end its quotes or name a variable', () => {
  // In the fifth word the backslash stands before a quote, so it is doubled and then the quote is
  // as well. The backslash inside C:\dir stays single, the one at the end does not.
  expect(cmdCommandLine(['a b', '', 'x" & del *', 'C:\\dir\\', 'q\\"', '%PATH%'])).toBe(
    '"a b" "" "x"" & del *" "C:\\dir\\\\" "q\\\\""" "%%cd:~,%PATH%%cd:~,%"',
  );
  expect(() => cmdCommandLine(['one\ntwo'])).toThrow(/line break/);
});
