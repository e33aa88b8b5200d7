import { createHash } from 'node:crypto';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

/**
 * The page as classic scripts and two style sheets: from a file: address the browser refuses module scripts and
 * everything marked crossorigin. Fonts become data: addresses for the same reason. Each script is one part of the
 * page, a function that is given `require` and `exports`, and the document has the few lines that load them.
 *
 * First comes what draws the frame that stands in the document. The fonts of what is inside it and the scripts follow
 * once that is painted, and those that the first screen can do without once it stands (see frame/later.ts).
 *
 * `--mode gallery` builds the component gallery instead; the development server has it at /gallery.
 */
export default defineConfig({
  root: import.meta.dirname,
  base: './',
  plugins: [react(), pageDocument()],
  server: { port: Number(process.env.HALVORAN_RENDERER_PORT ?? 4521), strictPort: true },
  build: {
    outDir: '../dist/renderer',
    emptyOutDir: true,
    cssCodeSplit: false,
    assetsInlineLimit: 1_000_000,
    chunkSizeWarningLimit: 4_000,
    modulePreload: false,
    rolldownOptions: {
      checks: { emptyImportMeta: false }, // what Vite puts around each import asks for it, and does without
      output: {
        format: 'cjs',
        codeSplitting: {
          includeDependenciesRecursively: false,
          groups: [
            {
              name: 'react',
              tags: ['$initial'],
              test: /node_modules.(@tanstack|@trpc|copy-anything|is-what|react|react-dom|scheduler|superjson)[\\/]/,
              priority: 4,
            },
            { name: 'libraries', tags: ['$initial'], test: /node_modules/, priority: 3 },
            { name: 'page', tags: ['$initial'], priority: 2 },
            { name: 'terminals', test: /@xterm/, priority: 1 },
            { name: 'rest' },
          ],
        },
      },
    },
  },
});

/** Everything the page may load. It reaches the main process through the bridge, so no remote source is named. */
function contentSecurityPolicy(inlineScripts: string[]): string {
  const hashes = inlineScripts.map(
    (text) => `'sha256-${createHash('sha256').update(text).digest('base64')}'`,
  );
  return Object.entries({
    'default-src': "'self'",
    'script-src': ["'self'", ...hashes].join(' '),
    'style-src': "'self' 'unsafe-inline'",
    'font-src': "'self' data:",
    'img-src': "'self' data: blob:",
    'media-src': "'self' data: blob:",
    'connect-src': "'self' data: blob:",
    'worker-src': "'self' blob:",
    'child-src': "'self' blob:",
    'frame-src': "'self' blob: http://localhost:* http://127.0.0.1:*",
    'object-src': "'none'",
    'base-uri': "'none'",
    'form-action': "'none'",
  })
    .map(([directive, sources]) => `${directive} ${sources}`)
    .join('; ');
}

const LATER_FONTS = 'assets/fonts.css';

/** As the others call it that stand beside it. */
const partName = (fileName: string): string => fileName.replace('assets/', './');

/**
 * Loads the rest of the page once its frame is painted. A hidden window paints nothing, and does not wait for it.
 * `needs` names for each part of the script those that it cannot run without. All come at once, since the browser
 * parses them side by side.
 */
const afterFirstPaint = (entry: string, needs: Record<string, string[]>): string => `<script>
      {
        const needs = ${JSON.stringify(needs)};
        const coming = {};
        const exported = {};
        const fetchPart = (name) =>
          new Promise((come, fail) => {
            const script = document.createElement('script');
            script.src = \`assets/\${name}\`;
            script.onload = () => come(script.run);
            script.onerror = () => fail(new Error(\`\${name} is missing\`));
            document.head.append(script);
          });
        const load = (name) =>
          (coming[name] ??= Promise.all([fetchPart(name), ...needs[name].map(load)]).then(
            ([run]) => {
              run(require, (exported[name] = {}));
              return exported[name];
            },
            (failure) => {
              delete coming[name]; // so that one can try again
              throw failure;
            },
          ));
        // A part that came later is asked for within a promise, and may be one itself.
        const require = (name) => exported[name] ?? load(name);
        let begin = () => {
          begin = () => {};
          load('${entry}');
          const fonts = document.createElement('link');
          fonts.rel = 'stylesheet';
          fonts.href = '${LATER_FONTS}';
          fonts.onload = () => {
            for (const name of ['Literata Variable', 'Commit Mono']) document.fonts.load(\`1em "\${name}"\`);
          };
          document.head.append(fonts); // there is time for the fonts while the script is parsed
        };
        requestAnimationFrame(() => setTimeout(() => begin()));
        setTimeout(() => begin(), 200);
      }
    </script>`;

const FONT = /@font-face\s*\{[^}]*\}/g;
const BUILT_SCRIPT = /<script type="module" crossorigin src="[^"]+"><\/script>\s*/;
const INLINE_SCRIPT = /<script(?![^>]*\ssrc=)[^>]*>([\s\S]*?)<\/script>/g;

/** Fills in the page's content policy, and makes it one that runs from a file: address and paints early. */
function pageDocument(): Plugin[] {
  let showsGallery = false;
  return [
    {
      name: 'halvoran:page-entry',
      configResolved: ({ mode }) => {
        showsGallery = mode === 'gallery';
      },
      transformIndexHtml: {
        order: 'pre',
        handler: (html, { originalUrl = '' }) =>
          showsGallery || originalUrl.startsWith('/gallery')
            ? html.replace('/src/main.tsx', '/src/gallery/main.tsx')
            : html,
      },
    },
    {
      name: 'halvoran:page-fonts',
      enforce: 'post',
      generateBundle(_, bundle) {
        for (const file of Object.values(bundle)) {
          if (file.type !== 'asset' || !file.fileName.endsWith('.css')) continue;
          const rules = String(file.source);
          file.source = rules.replace(FONT, '');
          this.emitFile({ type: 'asset', fileName: LATER_FONTS, source: (rules.match(FONT) ?? []).join('') });
        }
      },
    },
    {
      name: 'halvoran:page-parts',
      enforce: 'post',
      generateBundle(_, bundle) {
        for (const part of Object.values(bundle)) {
          if (part.type !== 'chunk') continue;
          part.code = `document.currentScript.run = (function (require, exports) {${part.code}});`;
        }
      },
    },
    {
      name: 'halvoran:page-policy',
      enforce: 'post',
      transformIndexHtml: {
        order: 'post',
        handler: (html, { bundle, chunk }) => {
          const parts = Object.values(bundle ?? {}).filter((file) => file.type === 'chunk');
          const needs = parts.map(({ fileName, imports }) => [partName(fileName), imports.map(partName)]);
          const document = chunk
            ? html
                .replace(BUILT_SCRIPT, '')
                .replace('<link rel="stylesheet" crossorigin', '<link rel="stylesheet"')
                .replace('</body>', () => {
                  return `  ${afterFirstPaint(partName(chunk.fileName), Object.fromEntries(needs))}\n  </body>`;
                })
            : html;
          // The hashes cover each script exactly as it stands in the finished document.
          const inlineScripts = [...document.matchAll(INLINE_SCRIPT)].map(([, text = '']) => text);
          return document.replace('%CONTENT_SECURITY_POLICY%', contentSecurityPolicy(inlineScripts));
        },
      },
    },
  ];
}
