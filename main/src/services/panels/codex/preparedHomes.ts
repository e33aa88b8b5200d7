import { mkdirSync } from 'node:fs';
import { locateHalvoranDirectory } from '../../../utils/halvoranDirectory';
import { CodexAppServerClient, type CodexAppServerClientOptions } from './appServer/client';

type StartOptions = Pick<CodexAppServerClientOptions, 'command' | 'env'>;

const homes = new Map<string, Promise<void>>();

/**
 * Codex prepares its home when it starts there for the first time or in a new version, and any other one that starts
 * meanwhile ends without a word. So the first start in each home is one for itself. Never rejects: whoever starts next
 * hears what is wrong.
 */
export function prepareCodexHome(options: StartOptions): Promise<void> {
  const { env = {} } = options;
  const home = env['CODEX_HOME'] ?? env['HOME'] ?? '';
  let preparation = homes.get(home);
  if (!preparation) {
    preparation = startOnce(options).catch(() => void homes.delete(home));
    homes.set(home, preparation);
  }
  return preparation;
}

async function startOnce({ command, env }: StartOptions): Promise<void> {
  const cwd = locateHalvoranDirectory(); // where no repository has a say
  mkdirSync(cwd, { recursive: true });
  const client = new CodexAppServerClient({ command, env, cwd });
  client.start();
  try {
    const clientInfo = { name: 'halvoran', title: 'Halvoran', version: '0' };
    await client.initialize({
      clientInfo,
      capabilities: { experimentalApi: true, requestAttestation: false },
    });
  } finally {
    await client.stop();
  }
}
