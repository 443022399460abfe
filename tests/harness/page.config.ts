// How a single test page is built: like the application's pages, but without their content policy.
import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { OLDEST } from '../../packages/runtime/src/browser/versions.ts';
import { pdfAssets } from '../../scripts/pages/pdf-assets.ts';

export default defineConfig({
  base: './',
  logLevel: 'error',
  plugins: [react(), pdfAssets()],
  resolve: {
    alias: { '#english': fileURLToPath(new URL('../../packages/core/src/i18n/en/index.ts', import.meta.url)) },
  },
  build: { target: `chrome${OLDEST}`, emptyOutDir: true, minify: false, reportCompressedSize: false },
});
