/*
 * Runs the search for git on made-up machines, so that Windows rules can be tested anywhere. The
 * members given here are laid over those of the real machine, and the platform also picks the PATH
 * delimiter. The list of existence checks shows which places were tried and in what order.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { type GitFinderMachine, searchForGit } from './gitExecutable';

/** A machine that holds these files, and the questions it was asked. */
function machineWith(files: string[], more: Partial<GitFinderMachine>) {
  const asked: string[] = [];
  const machine: Partial<GitFinderMachine> = {
    existsSync(path) {
      asked.push(path);
      return files.includes(path);
    },
    accessSync: () => {},
    // Without variables the Windows search uses its built-in folders, such as "C:\Program Files".
    env: () => undefined,
    homeDir: () => 'C:\\Users\\ada',
    whereGit: () => null,
    ...more,
  };
  return { asked, machine };
}

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

test('the first git on the PATH of the login shell is taken', () => {
  // The empty entry between the colons is dropped; joined with "git" it would give a relative
  // path.
  const shellPath = () => '/usr/local/bin::/usr/bin';
  const { machine } = machineWith(['/usr/bin/git'], { platform: 'linux', shellPath });
  expect(searchForGit(machine)).toBe('/usr/bin/git');
});

test('outside Windows only the folders of the PATH are looked at', () => {
  const accessSync = vi.fn();
  const { machine, asked } = machineWith([], {
    platform: 'darwin',
    shellPath: () => '/usr/bin:/bin',
    // If the search went on to this answer, "/opt/git" would show up in `asked`.
    whereGit: () => '/opt/git',
    accessSync,
  });
  expect(searchForGit(machine)).toBe('git');
  expect(asked).toEqual(['/usr/bin/git', '/bin/git']);
  expect(accessSync).not.toHaveBeenCalled();
});

test('on Windows the usual places follow, and a copy that cannot run is passed over', () => {
  const installed = 'C:\\Users\\ada\\AppData\\Local\\Programs\\Git\\cmd\\git.exe';
  const broken = 'C:\\tools\\git.exe';
  const { machine, asked } = machineWith([broken, installed], {
    platform: 'win32',
    // Null sends the search to the PATH variable; an empty text would count as a PATH without
    // folders.
    shellPath: () => null,
    env: (name) => (name === 'PATH' ? 'C:\\tools' : undefined),
    accessSync(path) {
      if (path === broken) throw new Error('EACCES');
    },
  });
  expect(searchForGit(machine)).toBe(installed);
  // The search stops at the first usable copy, so the scoop folder, fourth in the list, is not
  // asked about.
  expect(asked).toEqual([
    broken,
    'C:\\Program Files\\Git\\cmd\\git.exe',
    'C:\\Program Files (x86)\\Git\\cmd\\git.exe',
    installed,
  ]);
});

test('on Windows the system is asked last', () => {
  const elsewhere = 'D:\\git\\git.exe';
  const { machine } = machineWith([elsewhere], {
    platform: 'win32',
    shellPath: () => '',
    whereGit: () => elsewhere,
  });
  expect(searchForGit(machine)).toBe(elsewhere);
});
