import { resolve } from 'node:path';
import { defineConfig } from 'vite';
import { AIRPORT_CODES } from './app/src/core/capabilities';
import { airportPages } from './tools/pages/airport-pages';
import { BUNDLER_CHECKS, classicScripts } from './tools/pages/classic-scripts';
import { homePage } from './tools/pages/home-page';
import { addMissingNotices, NOTICES_FILE } from './tools/pages/missing-notices';

const root = import.meta.dirname;

// Markup is in public/, and code in app/src/. Markup refers to modules as "/app/src/…".
export default defineConfig({
  root: resolve(root, 'public'),
  // URLs below /static/ stay as they are, because the host serves these files itself
  publicDir: resolve(root, 'public'),
  resolve: { alias: { '/app/src': resolve(root, 'app/src') } },
  server: { fs: { allow: [root] } },
  plugins: [homePage(), airportPages(), classicScripts(resolve(root, 'app/src')), addMissingNotices()],
  build: {
    outDir: resolve(root, 'build/pages'),
    emptyOutDir: true,
    copyPublicDir: false,
    target: 'es2022',
    chunkSizeWarningLimit: 2000,
    license: { fileName: NOTICES_FILE },
    rolldownOptions: {
      checks: BUNDLER_CHECKS,
      input: [
        resolve(root, 'public/index.html'),
        ...AIRPORT_CODES.map((icao) => resolve(root, `public/airports/${icao}.html`)),
      ],
    },
  },
});
