// The window needs a Chromium-family browser. Finds one, or installs Debian's, never silently.
import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { delimiter, join } from 'node:path';
import { canInstallPackages, installPackage, isDebian, run } from './debianPackages.mjs';

/**
 * Commands to look for in the folders of PATH. The order of folders counts before the order of
 * names, and macOS has none because its browsers are found as app bundles below.
 */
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

/**
 * Full paths tried after PATH. On macOS each browser is looked for in /Applications first, then in
 * the Applications folder of the user's home.
 */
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
  // Kept as a function so that playwright-core is loaded only when no other candidate exists. It
  // tells where its browser would be, downloaded or not, hence the existence check on its answer
  // too.
  const installedByPlaywright = () =>
    createRequire(import.meta.url)('playwright-core').chromium.executablePath();
  const candidates = [preferred, ...onPath, ...(PLACES[process.platform] ?? [])];
  return candidates.find((path) => path && existsSync(path)) ?? [installedByPlaywright()].find(existsSync);
}

/**
 * Returns only when a browser can be found; otherwise the process ends with code 1.
 */
export function ensureBrowser() {
  if (findBrowser()) return;
  if (canInstallPackages()) {
    console.log("No Chromium-family browser found. Installing Debian's package chromium …");
    installPackage('chromium');
  } else {
    console.log('No Chromium-family browser found. Installing one of its own …');
    run(process.execPath, [
      createRequire(import.meta.url).resolve('playwright-core/cli.js'),
      'install',
      'chromium',
    ]);
  }
  // The same search decides after installing, so a browser put where it does not look still counts
  // as none.
  if (findBrowser()) return;
  const command = isDebian() ? 'sudo apt-get install chromium' : 'npx playwright-core install chromium';
  console.error(`Halvoran's window needs Chrome, Chromium, Edge or Brave. Install one with: ${command}`);
  process.exit(1);
}
