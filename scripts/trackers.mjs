// npm run trackers: the scripted issue trackers of the tests, with a small team's issues, for a person to try.
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { ensureInstalled, root } from './installed.mjs';

ensureInstalled();
const { build } = await import('esbuild');
const file = join(root, 'node_modules/.cache/halvoran/trackers.mjs');
await build({
  entryPoints: [join(root, 'test/stand-ins/trackers/start.ts')],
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
