import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { pdfAssets } from './scripts/pages/pdf-assets.ts';

const folder = (path: string) => fileURLToPath(new URL(path, import.meta.url));

export default defineConfig({
  root: folder('src/renderer'),
  base: './',
  cacheDir: folder('node_modules/.vite'),
  plugins: [react(), pdfAssets()],
  server: { port: 5199, strictPort: true, host: '127.0.0.1', fs: { allow: [folder('.')] } },
  build: {
    outDir: folder('dist/pages'),
    emptyOutDir: true,
    target: 'chrome140',
    chunkSizeWarningLimit: 4000,
    rolldownOptions: { input: { index: folder('src/renderer/index.html') } },
  },
});
