import { existsSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

const SYSTEM_FOLDERS = [
  '/opt/homebrew/bin',
  '/opt/homebrew/sbin',
  '/usr/local/bin',
  '/usr/bin',
  '/bin',
  '/snap/bin',
];

const HOME_FOLDERS = [
  '.local/bin',
  'bin',
  '.cargo/bin',
  '.bun/bin',
  '.deno/bin',
  '.volta/bin',
  '.npm-global/bin',
  '.yarn/bin',
  '.local/share/pnpm',
  'Library/pnpm',
  '.asdf/shims',
  '.local/share/mise/shims',
  'go/bin',
];

/** Version managers keep one folder for each version. Many shells load them only when they are first used. */
const VERSIONED_FOLDERS = [
  { versions: '.nvm/versions/node', tools: 'bin' },
  { versions: '.local/share/fnm/node-versions', tools: 'installation/bin' },
  { versions: 'Library/Application Support/fnm/node-versions', tools: 'installation/bin' },
];

/** The folders on this machine in which developers' tools usually lie. macOS and Linux. */
export function usualToolFolders(): string[] {
  const home = homedir();
  const versioned = VERSIONED_FOLDERS.flatMap(({ versions, tools }) =>
    newestFirst(join(home, versions)).map((version) => join(home, versions, version, tools)),
  );
  const folders = [...HOME_FOLDERS.map((folder) => join(home, folder)), ...versioned, ...SYSTEM_FOLDERS];
  return folders.filter((folder) => existsSync(folder));
}

function newestFirst(folder: string): string[] {
  try {
    return readdirSync(folder).sort((a, b) => b.localeCompare(a, 'en', { numeric: true }));
  } catch {
    return []; // this version manager is not installed
  }
}
