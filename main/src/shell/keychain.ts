/**
 * One key of ours in the keychain of the operating system, through the program each system brings along.
 * Keys travel through pipes, never on a command line, which others can read.
 */
import { spawn, spawnSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

interface Question {
  command: string;
  args: string[];
  input?: string;
}

interface Reply {
  status: number | null;
  stdout: string;
  stderr: string;
}

/** Asks one program after the other, whether or not the caller can wait for it. */
type Search = Generator<Question, Buffer | null, Reply>;

export interface KeychainOptions {
  /** Windows has no keychain for programs, but encrypts a file for its user. */
  windowsKeyFile: string;
  platform?: NodeJS.Platform;
}

/** Null when the system has no keychain, or the user keeps it locked. Blocks until the user has decided. */
export function findKeyNow(options: KeychainOptions): Buffer | null {
  const search = searchOn(options);
  let step = search.next();
  while (!step.done) {
    const { command, args, input = '' } = step.value;
    const { status, stdout, stderr } = spawnSync(command, args, {
      input,
      encoding: 'utf8',
      windowsHide: true,
    });
    step = search.next({ status, stdout: stdout ?? '', stderr: stderr ?? '' });
  }
  return step.value;
}

/** The same without blocking. */
export async function findKey(options: KeychainOptions): Promise<Buffer | null> {
  const search = searchOn(options);
  let step = search.next();
  while (!step.done) step = search.next(await ask(step.value));
  return step.value;
}

function ask({ command, args, input = '' }: Question): Promise<Reply> {
  return new Promise((resolve) => {
    const reply: Reply = { status: null, stdout: '', stderr: '' };
    const program = spawn(command, args, { windowsHide: true });
    program.stdout.setEncoding('utf8').on('data', (text) => (reply.stdout += text));
    program.stderr.setEncoding('utf8').on('data', (text) => (reply.stderr += text));
    program.on('error', () => resolve(reply)); // there is no such program
    program.on('close', (status) => resolve({ ...reply, status }));
    program.stdin.on('error', () => {}); // it may end without reading
    program.stdin.end(input);
  });
}

function searchOn({ platform = process.platform, windowsKeyFile }: KeychainOptions): Search {
  if (platform === 'darwin') return searchMac();
  if (platform === 'win32') return searchWindows(windowsKeyFile);
  return searchSecretService();
}

/** Linux: the Secret Service. Without it there is no keychain, and a built-in password would protect nothing. */
function* searchSecretService(): Search {
  const attributes = ['application', 'halvoran', 'type', 'secrets-key'];
  const lookup = { command: 'secret-tool', args: ['lookup', ...attributes] };
  const found = yield lookup;
  if (found.status === 0) return asKey(found.stdout);
  // A keychain without our key fails silently. One that is locked or absent says why, and must keep its key.
  if (found.status !== 1 || found.stderr.trim()) return null;
  yield { command: 'secret-tool', args: ['store', '--label=Halvoran', ...attributes], input: newKey() };
  return asKey((yield lookup).stdout);
}

const MAC_ITEM_NOT_FOUND = 44;

function* searchMac(): Search {
  const item = ['-s', 'Halvoran', '-a', 'secrets-key'];
  const lookup = { command: 'security', args: ['find-generic-password', ...item, '-w'] };
  const found = yield lookup;
  if (found.status === 0) return asKey(found.stdout);
  if (found.status !== MAC_ITEM_NOT_FOUND) return null;
  const store = ['add-generic-password', ...item, '-w', newKey()].join(' ');
  yield { command: 'security', args: ['-i'], input: `${store}\n` };
  return asKey((yield lookup).stdout);
}

function* searchWindows(file: string): Search {
  const convert = (verb: 'Protect' | 'Unprotect', input: string): Question => ({
    command: 'powershell.exe',
    args: [
      '-NoProfile',
      '-Command',
      'Add-Type -AssemblyName System.Security; $in = [Convert]::FromBase64String([Console]::In.ReadToEnd()); ' +
        `[Convert]::ToBase64String([Security.Cryptography.ProtectedData]::${verb}($in, $null, 'CurrentUser'))`,
    ],
    input,
  });
  if (!existsSync(file)) {
    const sealed = yield convert('Protect', Buffer.from(newKey(), 'hex').toString('base64'));
    if (sealed.status !== 0) return null;
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, sealed.stdout.trim());
  }
  const opened = yield convert('Unprotect', readFileSync(file, 'utf8'));
  return opened.status === 0 ? asKey(Buffer.from(opened.stdout, 'base64').toString('hex')) : null;
}

const KEY_BYTES = 32;

function newKey(): string {
  return randomBytes(KEY_BYTES).toString('hex');
}

function asKey(text: string): Buffer | null {
  const key = Buffer.from(text.trim(), 'hex');
  return key.length === KEY_BYTES ? key : null;
}
