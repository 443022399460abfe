import { fileURLToPath } from 'node:url';
import sharp from 'sharp';
import type { Plugin } from 'vite';

const drawing = fileURLToPath(new URL('../../src/renderer/icon.svg', import.meta.url));
const draw = () => sharp(drawing, { density: 288 }).resize(256).png().toBuffer();

/** The icon as a picture, in which the desktop wants it, at `app.png`. */
export const appIcon = (): Plugin => ({
  name: 'lumivane-app-icon',
  configureServer(server) {
    server.middlewares.use('/app.png', async (_, response) => {
      response.setHeader('Content-Type', 'image/png').end(await draw());
    });
  },
  async generateBundle() {
    this.emitFile({ type: 'asset', fileName: 'app.png', source: await draw() });
  },
});
