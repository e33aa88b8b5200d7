// The window needs a Chromium-family browser. Finds one, or installs Debian's, never silently.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { delimiter, join } from 'node:path';

const NAMES = {
  linux: [
    'google-chrome',
    'google-chrome-stable',
    'chromium',
    'chromium-browser',
    'microsoft-edge',
    'brave-browser',
  ],
  darwin: [],
  win32: ['chrome.exe', 'msedge.exe', 'brave.exe'],
};

const PLACES = {
  linux: ['/opt/google/chrome/chrome', '/snap/bin/chromium', '/usr/lib/chromium/chromium'],
  darwin: ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser'].flatMap((name) =>
    ['', process.env.HOME ?? ''].map((home) => `${home}/Applications/${name}.app/Contents/MacOS/${name}`),
  ),
  win32: ['ProgramFiles', 'ProgramFiles(x86)', 'LocalAppData'].flatMap((folder) =>
    [
      'Google\\Chrome\\Application\\chrome.exe',
      'Chromium\\Application\\chrome.exe',
      'Microsoft\\Edge\\Application\\msedge.exe',
      'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
    ].map((path) => join(process.env[folder] ?? 'C:\\', path)),
  ),
};

/** The browser's path, or undefined. `preferred` is the user's own choice and wins when it exists. */
export function findBrowser(preferred = process.env.HALVORAN_BROWSER) {
  const onPath = (process.env.PATH ?? '')
    .split(delimiter)
    .filter(Boolean)
    .flatMap((folder) => (NAMES[process.platform] ?? NAMES.linux).map((name) => join(folder, name)));
  const installedByPlaywright = () =>
    createRequire(import.meta.url)('playwright-core').chromium.executablePath();
  const candidates = [preferred, ...onPath, ...(PLACES[process.platform] ?? [])];
  return candidates.find((path) => path && existsSync(path)) ?? [installedByPlaywright()].find(existsSync);
}

export function ensureBrowser() {
  if (findBrowser()) return;
  if (isDebian() && process.getuid?.() === 0) {
    console.log("No Chromium-family browser found. Installing Debian's package chromium …");
    run('apt-get', ['update', '--quiet=2']);
    run('apt-get', ['install', '--yes', '--quiet=2', 'chromium']);
  } else {
    console.log('No Chromium-family browser found. Installing one of its own …');
    run(process.execPath, [
      createRequire(import.meta.url).resolve('playwright-core/cli.js'),
      'install',
      'chromium',
    ]);
  }
  if (findBrowser()) return;
  const command = isDebian() ? 'sudo apt-get install chromium' : 'npx playwright-core install chromium';
  console.error(`Halvoran's window needs Chrome, Chromium, Edge or Brave. Install one with: ${command}`);
  process.exit(1);
}

function isDebian() {
  return (
    existsSync('/etc/debian_version') ||
    (existsSync('/etc/os-release') && /debian/.test(readFileSync('/etc/os-release', 'utf8')))
  );
}

function run(command, args) {
  spawnSync(command, args, {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
}
