// npm run bench [NAME …]: the measurements of bench/, each a ratio against a baseline of the same run.
import { spawnSync } from 'node:child_process';
import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { ensureInstalled, root } from './installed.mjs';

await ensureInstalled();
const { build } = await import('esbuild');
const { buildMain } = await import('./build.mjs');
const wanted = process.argv.slice(2);
const programs = readdirSync(join(root, 'bench'))
  .filter((file) => file.endsWith('.ts'))
  .map((file) => file.slice(0, -3))
  .filter((name) => wanted.length === 0 || wanted.includes(name));

// Measurements stand beside the entry of the main process, where what ships with the program is found.
const program = join(root, 'dist/bench');
await buildMain(program);

for (const name of programs) {
  console.log(`\n${name}`);
  const file = join(program, `main/bench-${name}.mjs`);
  try {
    await build({
      entryPoints: [join(root, 'bench', `${name}.ts`)],
      outfile: file,
      bundle: true,
      platform: 'node',
      target: 'node20',
      format: 'esm',
      packages: 'external',
      logLevel: 'warning',
    });
    spawnSync(process.execPath, ['--expose-gc', file], { cwd: root, stdio: 'inherit' });
  } finally {
    rmSync(file, { force: true });
  }
}
