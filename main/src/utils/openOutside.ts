import { spawn } from 'node:child_process';

const OPENERS: Partial<Record<NodeJS.Platform, [string, ...string[]]>> = {
  darwin: ['open'],
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
};

/** Opens an http or https address in the user's browser and refuses every other one. */
export async function openWebAddress(url: string): Promise<void> {
  if (!URL.canParse(url) || !['http:', 'https:'].includes(new URL(url).protocol)) {
    throw new Error('Only web addresses are opened in the browser.');
  }
  // The parsed form holds no blanks or quotes that a command line could trip over.
  await openOutside(new URL(url).href);
}

/** Hands an address or a folder to the system. What opens it outlives this program. */
export function openOutside(target: string): Promise<void> {
  const [command, ...args] = OPENERS[process.platform] ?? ['xdg-open'];
  return new Promise((resolve, reject) => {
    const opener = spawn(command, [...args, target], { detached: true, stdio: 'ignore' });
    opener.once('spawn', () => {
      opener.unref();
      resolve();
    });
    opener.once('error', (error) => reject(new Error(`${command} cannot be started.`, { cause: error })));
  });
}
