import { createHash } from 'node:crypto';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

/**
 * The page as one classic script and two style sheets: from a file: address the browser refuses module scripts and
 * everything marked crossorigin. Fonts become data: addresses for the same reason.
 *
 * First comes what draws the frame that stands in the document. The fonts of what is inside it and the script follow
 * once that is painted.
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
    rolldownOptions: { output: { format: 'iife', codeSplitting: false } },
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

/** Loads the rest of the page. A hidden window paints nothing, and does not wait for it. */
const afterFirstPaint = (script: string): string => `<script>
      {
        let load = () => {
          load = () => {};
          const fonts = document.createElement('link');
          fonts.rel = 'stylesheet';
          fonts.href = './${LATER_FONTS}';
          fonts.onload = () => {
            for (const name of ['Literata Variable', 'Commit Mono']) document.fonts.load(\`1em "\${name}"\`);
          };
          const script = document.createElement('script');
          script.src = '${script}';
          document.head.append(script, fonts); // there is time for the fonts while the script is parsed
        };
        requestAnimationFrame(() => setTimeout(() => load()));
        setTimeout(() => load(), 200);
      }
    </script>`;

const FONT = /@font-face\s*\{[^}]*\}/g;
const BUILT_SCRIPT = /<script type="module" crossorigin src="([^"]+)"><\/script>\s*/;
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
      name: 'halvoran:page-policy',
      enforce: 'post',
      transformIndexHtml: {
        order: 'post',
        handler: (html) => {
          const [tag = '', script] = html.match(BUILT_SCRIPT) ?? [];
          const document = script
            ? html
                .replace(tag, '')
                .replace('<link rel="stylesheet" crossorigin', '<link rel="stylesheet"')
                .replace('</body>', () => `  ${afterFirstPaint(script)}\n  </body>`)
            : html;
          // The hashes cover each script exactly as it stands in the finished document.
          const inlineScripts = [...document.matchAll(INLINE_SCRIPT)].map(([, text = '']) => text);
          return document.replace('%CONTENT_SECURITY_POLICY%', contentSecurityPolicy(inlineScripts));
        },
      },
    },
  ];
}
