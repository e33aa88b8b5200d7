/** What a command on another machine costs against the first one, which has to connect. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { SshTransport } from '../main/src/services/hosts';
import { shellPathKnown } from '../main/src/utils/shellPath';
import { startSshServer } from '../test/stand-ins/startSshServer';
import { median, report, timeAsync } from './tools/measure';

const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
const { env, switchOff } = await startSshServer(folder);
Object.assign(process.env, env);
await shellPathKnown(); // the program has long asked for it
const transport = new SshTransport(folder, console);
const ask = async () => {
  const { code, stderr } = await transport.exec('box', ['true'], { timeoutMs: 10_000 });
  if (code !== 0) throw new Error(stderr);
};
try {
  const first = await timeAsync(ask);
  const later: number[] = [];
  for (let count = 0; count < 9; count += 1) later.push(await timeAsync(ask));
  report('a later command on a machine, against the first', median(later), first, 0.33);
} finally {
  await switchOff();
  rmSync(folder, { recursive: true, force: true });
}
