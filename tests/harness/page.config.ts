// How a single test page is built: like the application's pages, but without their content policy.
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { pdfAssets } from '../../scripts/pages/pdf-assets.ts';

export default defineConfig({
  base: './',
  logLevel: 'error',
  plugins: [react(), pdfAssets()],
  build: { target: 'chrome140', emptyOutDir: true, minify: false, reportCompressedSize: false },
});
