import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { codeSplitting } from './scripts/code-splitting.ts';
import { downloadWorkerPlugin } from './scripts/download-worker-plugin.ts';
import { kitPlugin } from './scripts/kit-plugin.ts';
import { licencesPlugin } from './scripts/licences/licences-plugin.ts';
import { colorMixFallback } from './scripts/pages/color-mix-fallback.ts';
import { deliveryPlugin } from './scripts/pages/delivery-plugin.ts';
import { sidePagesPlugin } from './scripts/pages/side-pages.ts';
import { sqlitePlugin } from './scripts/sqlite-plugin.ts';

export default defineConfig({
  plugins: [react(), downloadWorkerPlugin(), kitPlugin(), licencesPlugin(), deliveryPlugin(), sidePagesPlugin()],
  cacheDir: '.cache/vite',
  // Pre-bundling would part the module from the .wasm file beside it.
  optimizeDeps: { exclude: ['@sqlite.org/sqlite-wasm'] },
  // The budget that counts is the sign-in page's, gzipped; a test holds it.
  build: {
    // The lowest versions that can keep the database. What they lack is in public/stand-ins.js.
    target: ['chrome109', 'edge109', 'firefox111', 'safari16.4'],
    chunkSizeWarningLimit: 700,
    // A style sheet with a face's letters in it would bring alphabets that nobody reads there.
    assetsInlineLimit: (file) => (/@fontsource|ghana-letters/.test(file) ? false : undefined),
    rolldownOptions: {
      output: { codeSplitting },
      // What one screen loads late, another may need at once.
      checks: { ineffectiveDynamicImport: false, bundlerTimings: false },
    },
  },
  worker: { format: 'es', plugins: () => [sqlitePlugin(), licencesPlugin()] },
  css: { modules: { localsConvention: 'camelCaseOnly' }, postcss: { plugins: [colorMixFallback] } },
});
