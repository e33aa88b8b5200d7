// npm run trackers, npm run cloud: a service that the tests play, for a person to try the program against.
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { ensureInstalled, root } from './installed.mjs';

await ensureInstalled();
const { build } = await import('esbuild');
const name = process.argv[2];
const file = join(root, `node_modules/.cache/halvoran/${name}.mjs`);
await build({
  entryPoints: [join(root, `test/stand-ins/${name}/start.ts`)],
  outfile: file,
  bundle: true,
  platform: 'node',
  target: 'node20',
  format: 'esm',
  packages: 'external',
  logLevel: 'warning',
});
try {
  await import(file);
} finally {
  rmSync(file, { force: true });
}
