/*
 * Bundles a small program, runs it in a Node process of its own and compares the stack it prints
 * with the places in its source.
 */
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/builders';

test('a stack of the built program names the places in its sources', async () => {
  const folder = temporaryFolder();
  const source = join(folder, 'tea.ts');
  writeFileSync(
    source,
    `import { nameSourcesInStacks } from ${JSON.stringify(join(import.meta.dirname, 'sourceStacks'))};
    interface Tea { isHot: boolean }
    const pour = ({ isHot }: Tea) => { if (!isHot) Buffer.from(5 as never); };
    nameSourcesInStacks();
    try { pour({ isHot: false }); } catch (error) { console.log((error as Error).stack); }`,
  );
  const outfile = join(folder, 'built/tea.mjs');
  // The map lands beside the bundle as `tea.mjs.map`, where it is looked up. Without the
  // whitespace, unmapped positions would not match the source.
  await build({
    entryPoints: [source],
    outfile,
    bundle: true,
    platform: 'node',
    format: 'esm',
    minifyWhitespace: true,
    sourcemap: true,
  });
  // The skipped line is the frame inside Node's own `Buffer.from`, which has no map.
  const [what, , where, caller] = execFileSync(process.execPath, [outfile], { encoding: 'utf8' }).split('\n');
  expect(what).toMatch(/^TypeError: The first argument /);
  // Column 59 is where `from` begins in the third line of the source.
  expect(where).toBe(`    at pour (${source}:3:59)`);
  expect(caller).toBe(`    at ${source}:5:11`);
});
