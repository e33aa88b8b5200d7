/**
 * One key of ours in the keychain of the operating system, through the program each system brings along.
 * Keys travel through pipes, never on a command line, which others can read.
 *
 * Every secret the program has stored depends on this key, so a new one is made only where there is surely none.
 */
import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

export type KeychainAnswer =
  | { kind: 'found'; key: Buffer }
  /** There is a keychain, and the user or the system keeps it locked. */
  | { kind: 'refused' }
  | { kind: 'none' };

export interface KeychainOptions {
  /** Windows has no keychain for programs, but encrypts a file for its user. */
  windowsKeyFile: string;
  platform?: NodeJS.Platform;
}

/** Makes the key when there is none yet. Ends when the user has decided, which can take minutes. */
export function findKey({
  platform = process.platform,
  windowsKeyFile,
}: KeychainOptions): Promise<KeychainAnswer> {
  if (platform === 'darwin') return findOnMac();
  if (platform === 'win32') return findOnWindows(windowsKeyFile);
  return findInSecretService();
}

interface Reply {
  /** Null when there is no such program. */
  status: number | null;
  stdout: string;
  stderr: string;
}

function ask(command: string, args: string[], input = ''): Promise<Reply> {
  return new Promise((resolve) => {
    const reply: Reply = { status: null, stdout: '', stderr: '' };
    const program = spawn(command, args, { windowsHide: true });
    program.stdout.setEncoding('utf8').on('data', (text) => (reply.stdout += text));
    program.stderr.setEncoding('utf8').on('data', (text) => (reply.stderr += text));
    program.on('error', () => resolve(reply));
    program.on('close', (status) => resolve({ ...reply, status }));
    program.stdin.on('error', () => {}); // it may end without reading
    program.stdin.end(input);
  });
}

/** Linux: the Secret Service. Without it there is no keychain, and a built-in password would protect nothing. */
async function findInSecretService(): Promise<KeychainAnswer> {
  const item = (type: string) => {
    const attributes = ['application', 'halvoran', 'type', type];
    return {
      lookup: () => ask('secret-tool', ['lookup', ...attributes]),
      search: () => ask('secret-tool', ['search', '--all', ...attributes]),
      store: (text: string) => ask('secret-tool', ['store', '--label=Halvoran', ...attributes], text),
      clear: () => ask('secret-tool', ['clear', ...attributes]),
    };
  };
  const key = item('secrets-key');
  const found = await key.lookup();
  if (found.status === 0) return keyIn(found.stdout);
  const problem = found.stderr.trim();
  if (found.status !== 1 || problem) return { kind: /\blocked\b/i.test(problem) ? 'refused' : 'none' };

  // A missing key and a dismissed prompt look alike. The search also tells of items that are locked.
  const listed = await key.search();
  if (listed.status !== 0 || listed.stdout.trim()) return { kind: 'refused' };

  // Some keychains hide everything until they are opened, as storing does, and storing the key would replace it.
  const opener = item('opens-keychain');
  await opener.store('open');
  if ((await opener.lookup()).status !== 0) return { kind: 'refused' };
  await opener.clear();
  if ((await key.lookup()).status !== 0) await key.store(newKey());
  return keyIn((await key.lookup()).stdout);
}

const MAC_ITEM_NOT_FOUND = 44;

async function findOnMac(): Promise<KeychainAnswer> {
  const item = ['-s', 'Halvoran', '-a', 'secrets-key'];
  const lookup = () => ask('security', ['find-generic-password', ...item, '-w']);
  let found = await lookup();
  if (found.status === MAC_ITEM_NOT_FOUND) {
    // Without -U it refuses to replace an item.
    await ask('security', ['-i'], `${['add-generic-password', ...item, '-w', newKey()].join(' ')}\n`);
    found = await lookup();
  }
  if (found.status === null) return { kind: 'none' };
  return found.status === 0 ? keyIn(found.stdout) : { kind: 'refused' };
}

async function findOnWindows(file: string): Promise<KeychainAnswer> {
  const convert = (verb: 'Protect' | 'Unprotect', input: string) =>
    ask(
      'powershell.exe',
      [
        '-NoProfile',
        '-Command',
        'Add-Type -AssemblyName System.Security; $in = [Convert]::FromBase64String([Console]::In.ReadToEnd()); ' +
          `[Convert]::ToBase64String([Security.Cryptography.ProtectedData]::${verb}($in, $null, 'CurrentUser'))`,
      ],
      input,
    );
  if (!existsSync(file)) {
    const sealed = await convert('Protect', Buffer.from(newKey(), 'hex').toString('base64'));
    if (sealed.status !== 0) return { kind: 'none' };
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(`${file}.new`, sealed.stdout.trim());
    renameSync(`${file}.new`, file);
  }
  const opened = await convert('Unprotect', readFileSync(file, 'utf8'));
  if (opened.status === null) return { kind: 'none' };
  if (opened.status !== 0) return { kind: 'refused' };
  return keyIn(Buffer.from(opened.stdout, 'base64').toString('hex'));
}

const KEY_BYTES = 32;

function newKey(): string {
  return randomBytes(KEY_BYTES).toString('hex');
}

function keyIn(text: string): KeychainAnswer {
  const key = Buffer.from(text.trim(), 'hex');
  return key.length === KEY_BYTES ? { kind: 'found', key } : { kind: 'none' };
}
