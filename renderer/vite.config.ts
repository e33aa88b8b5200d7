import { createHash } from 'node:crypto';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

/**
 * The page as one classic, deferred script and one style sheet: from a file: address the browser refuses
 * module scripts and everything marked crossorigin. Fonts become data: addresses for the same reason.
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

const INLINE_SCRIPT = /<script(?![^>]*\ssrc=)[^>]*>([\s\S]*?)<\/script>/g;

/** Fills in the page's content policy, and makes its script one that runs from a file: address. */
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
      name: 'halvoran:page-policy',
      enforce: 'post',
      transformIndexHtml: {
        order: 'post',
        handler: (html) => {
          const document = html
            .replace(/<script type="module" crossorigin/g, '<script defer')
            .replace(/<link rel="stylesheet" crossorigin/g, '<link rel="stylesheet"');
          // The hashes cover each script exactly as it stands in the finished document.
          const inlineScripts = [...document.matchAll(INLINE_SCRIPT)].map(([, text = '']) => text);
          return document.replace('%CONTENT_SECURITY_POLICY%', contentSecurityPolicy(inlineScripts));
        },
      },
    },
  ];
}
