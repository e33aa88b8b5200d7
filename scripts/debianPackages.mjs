// Installs what tests and the window need from outside npm, never silently.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';

/**
 * The marker file is enough. Without it, /etc/os-release decides, where derivatives that mention
 * debian count too.
 */
export function isDebian() {
  return (
    existsSync('/etc/debian_version') ||
    (existsSync('/etc/os-release') && /debian/.test(readFileSync('/etc/os-release', 'utf8')))
  );
}

/**
 * `getuid` does not exist on Windows, where the optional call gives undefined and so the answer
 * false.
 */
export const canInstallPackages = () => isDebian() && process.getuid?.() === 0;

export function installPackage(name) {
  run('apt-get', ['update', '--quiet=2']);
  run('apt-get', ['install', '--yes', '--quiet=2', name]);
}

/**
 * A failing command does not throw here, so ensureSshServer looks for the program again
 * afterwards.
 */
export function run(command, args) {
  spawnSync(command, args, {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
}
