// Builds the program: `node scripts/build.mjs [--out FOLDER]`.
//   OUT/main/      the main process, its worker and helper scripts, and the files that ship with them
//   OUT/renderer/  the page
//   OUT/buildInfo.json  see buildInfo.mjs
import { chmodSync, cpSync, existsSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join, relative, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { buildInfo } from './buildInfo.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));
const source = join(root, 'main/src');

/** Files that are started by themselves, as a process or as a worker. What they load later or share are parts. */
const ENTRIES = ['index.ts', 'toolRunner.ts', 'database/logMover.ts', 'services/databaseBackupWorker.ts'];
const PART = 'part-';

/**
 * The agents' SDK has a file to itself, without a map and in plain ASCII. As the package brings it, V8 keeps all its
 * text with two bytes for each character.
 */
const SDK = 'services/panels/claude/claudeSdk.ts';
const SDK_NOTICE =
  '// (c) Anthropic PBC. All rights reserved. Use is subject to the Legal Agreements outlined here: https://code.claude.com/docs/en/legal-and-compliance.';
const sdkStandsBeside = {
  name: 'sdk-stands-beside',
  setup({ onResolve }) {
    onResolve({ filter: /^\.\/claudeSdk$/ }, () => ({ path: './claudeSdk.js', external: true }));
  },
};

/** Packages that stay as they are installed: native ones, and one that asks for more when it is loaded. */
const OUTSIDE = ['better-sqlite3', 'node-pty', 'ws'];

/** Its messages in sixty languages would be loaded at each start. We show the English ones. */
const zodInEnglish = {
  name: 'zod-in-english',
  setup({ onLoad }) {
    onLoad({ filter: /[\\/]zod[\\/]v4[\\/]locales[\\/]index\.js$/ }, () => ({ contents: '' }));
  },
};

/** Scripts that agents start, each whole by itself. They stay where `shippedFile()` finds them by their path. */
const AGENT_SCRIPTS = [
  'orchestrator/mcpServer/bridge/agentToolServer.ts',
  'orchestrator/shellHooks/conversationShellHook.ts',
  'orchestrator/shellHooks/openUrl.ts',
  'orchestrator/shellHooks/preToolUseShellHook.ts',
  'orchestrator/shellHooks/questionShellHook.ts',
  'orchestrator/shellHooks/stopShellHook.ts',
];

/** The same for agents that load them into their own process, as ES modules only. */
const AGENT_EXTENSIONS = ['services/panels/omp/gate/ompGateExtension.ts', 'services/panels/pi/piGate.ts'];

/** Files that run inside the page, each as one classic script. */
const PAGE_ENTRIES = ['preload.ts'];

/** Its time says which sources the whole program was built from. */
const STAMP = 'built';

/** What is read at run time and copied as it is. */
const SHIPPED = /\.(sql|md)$/;

/** A development build stops at mistakes that a shipped one only logs (shared/utils/failWhileDeveloping.ts). */
export async function buildMain(out, { isDevelopment = false } = {}) {
  rmSync(join(out, STAMP), { force: true }); // `npm start` must not take a development build for its own
  const common = {
    define: { 'import.meta.env': JSON.stringify({ DEV: isDevelopment }) },
    outdir: join(out, 'main'),
    entryNames: '[name]', // all side by side, where shippedFile() looks
    bundle: true,
    logLevel: 'warning',
  };
  removeParts(join(out, 'main')); // their names change with what is in them
  await build({
    ...common,
    entryPoints: ENTRIES.map((entry) => join(source, entry)).filter(existsSync),
    platform: 'node',
    target: 'node20',
    format: 'esm',
    external: OUTSIDE,
    // A single character beyond Latin-1 doubles what the text takes in memory, so patterns have \u2014 for a dash.
    minifyWhitespace: true,
    sourcemap: true,
    sourcesContent: false, // read again at each start, and the sources lie beside
    splitting: true,
    chunkNames: `${PART}[name]-[hash]`,
    plugins: [sdkStandsBeside, zodInEnglish],
  });
  await build({
    ...common,
    entryPoints: [join(source, SDK)],
    banner: { js: SDK_NOTICE },
    platform: 'node',
    target: 'node20',
    format: 'esm',
    minifyWhitespace: true,
  });
  await build({
    ...common,
    entryPoints: PAGE_ENTRIES.map((entry) => join(source, entry)),
    platform: 'browser',
    format: 'iife',
  });
  for (const [entries, format, extension] of [
    [AGENT_SCRIPTS, 'cjs', '.cjs'],
    [AGENT_EXTENSIONS, 'esm', '.mjs'],
  ]) {
    await build({
      ...common,
      entryPoints: entries.map((entry) => join(source, entry)),
      entryNames: '[dir]/[name]',
      outbase: source,
      outExtension: { '.js': extension },
      platform: 'node',
      target: 'node20',
      format,
    });
  }
  chmodSync(join(out, 'main/orchestrator/shellHooks/openUrl.cjs'), 0o755); // started as a browser, without an interpreter
  for (const entry of readdirSync(source, { recursive: true, withFileTypes: true })) {
    const file = join(entry.parentPath ?? entry.path, entry.name);
    if (entry.isFile() && SHIPPED.test(entry.name)) cpSync(file, join(out, 'main', relative(source, file)));
  }
}

function removeParts(folder) {
  if (!existsSync(folder)) return;
  for (const name of readdirSync(folder)) if (name.startsWith(PART)) rmSync(join(folder, name));
}

export async function buildPage(out) {
  const config = join(root, 'renderer/vite.config.ts');
  if (!existsSync(config)) return;
  const { build: buildWithVite } = await import('vite');
  await buildWithVite({
    configFile: config,
    logLevel: 'warn',
    build: { outDir: join(out, 'renderer'), emptyOutDir: true },
  });
}

export async function buildProgram(out = join(root, 'dist')) {
  const startedAt = new Date();
  await Promise.all([buildMain(out), buildPage(out)]);
  writeFileSync(join(out, 'buildInfo.json'), JSON.stringify(buildInfo(root), null, 2));
  const stamp = join(out, STAMP);
  writeFileSync(stamp, '');
  utimesSync(stamp, startedAt, startedAt); // what changed during the build is still to be built
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const option = process.argv.indexOf('--out');
  await buildProgram(option > 0 ? resolve(process.argv[option + 1]) : undefined);
}
