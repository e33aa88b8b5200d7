/*
 * Checks how a shell is chosen and how text is quoted for it. The Windows cases inject a machine
 * and the PowerShell script is only compared as text, so both run on any system. The POSIX command
 * line really runs, in a temporary folder where a stray `touch` would leave a trace.
 */
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/builders';
import { quoteForPowerShell } from './powerShell';
import { PS_STOP_ON_ERROR, ShellDetector, type WindowsShellMachine } from './shellDetector';
import { escapeShellArg } from './shellEscape';

const SYSTEM_POWERSHELL = 'C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe';

test.each<[string, Partial<WindowsShellMachine>, string, string[]]>([
  [
    'an installed PowerShell 7',
    { exists: () => true },
    'C:\\Program Files\\PowerShell\\7\\pwsh.exe',
    ['-NoLogo'],
  ],
  ['one on the PATH', { isRunnable: (path) => path.startsWith('D:') }, 'D:\\tools\\pwsh.exe', ['-NoLogo']],
  ['the one of Windows', { exists: (path) => path === SYSTEM_POWERSHELL }, SYSTEM_POWERSHELL, ['-NoLogo']],
  ['cmd.exe as the last resort', {}, 'C:\\Windows\\System32\\cmd.exe', []],
])('a Windows terminal opens %s', (_, machine, path, args) => {
  // The empty entry must be dropped: joined with `pwsh.exe` it would give a bare relative name. No
  // `ProgramFiles` is set, so the default folder is searched.
  const env = { PATH: 'C:\\store;;D:\\tools' };
  const found = ShellDetector.detectWindowsShell({
    env,
    exists: () => false,
    isRunnable: () => false,
    ...machine,
  });
  expect(found).toMatchObject({ path, args });
  expect(ShellDetector.commandShellPath(found)).toBe(found.name === 'cmd' ? SYSTEM_POWERSHELL : path);
});

test('a command line hands values to the shell unread and stops at the first failure', () => {
  const folder = temporaryFolder();
  // Were any part of this read as code, `touch` would create `stolen` in the working folder.
  const value = `it's "$(touch stolen)" \`touch stolen\`; touch stolen\n&& ’x \\' \\\\ \\`;
  const run = (lines: string[]) => {
    const { shell, args } = ShellDetector.getShellCommandArgs(
      ShellDetector.buildCommandString({ VALUE: value, EMPTY: '' }, lines),
    );
    return execFileSync(shell, args, { cwd: folder, encoding: 'utf8', stdio: 'pipe' });
  };
  // `printf "%s"` adds no newline, so the output can equal the value exactly.
  expect(run([`cd ${escapeShellArg(folder)}`, 'printf "%s" "$VALUE$EMPTY"'])).toBe(value);
  expect(() => run(['false', 'touch stolen'])).toThrow(/^Command failed/);
  expect(existsSync(join(folder, 'stolen'))).toBe(false);
});

test('no backslash stands between quotes, where fish would read it', () => {
  expect(['', "it's", 'C:\\dir', '$(touch x)'].map(escapeShellArg)).toEqual([
    "''",
    "'it'\\''s'",
    "'C:'\\\\'dir'",
    "'$(touch x)'",
  ]);
});

test('a PowerShell script doubles every quote that could end a text, and checks each line', () => {
  // Only the lines get a check after them, the assignments none.
  expect(ShellDetector.buildCommandString({ A: "it's" }, ['cd x', 'make'], 'win32').split('\n')).toEqual([
    "$env:A = 'it''s'",
    'cd x',
    PS_STOP_ON_ERROR,
    'make',
    PS_STOP_ON_ERROR,
  ]);
  // PowerShell takes typographic single quotes for quotes, too, so they are doubled like the plain
  // one.
  expect(quoteForPowerShell('‘a’ ‚b‛')).toBe("'‘‘a’’ ‚‚b‛‛'");
});
