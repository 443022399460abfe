import { origins } from './origins.ts';

export const ICON = '/app.png';
const MANIFEST = '/.app.json';
const installPath = '/.app';
export const installAddress = `${origins.app}${installPath}`;

const manifest = {
  id: '/',
  name: 'Lumivane',
  short_name: 'Lumivane',
  start_url: installPath,
  scope: '/',
  display: 'standalone',
  display_override: ['window-controls-overlay'],
  launch_handler: { client_mode: 'navigate-new' },
  theme_color: '#f5f4f1',
  background_color: '#f5f4f1',
  icons: [{ src: ICON, sizes: '256x256', type: 'image/png' }],
};

export const installation = (path: string) =>
  path === installPath
    ? { type: 'text/html', text: `<!doctype html><title>Lumivane</title><link rel="manifest" href="${MANIFEST}">` }
    : path === MANIFEST
      ? { type: 'application/manifest+json', text: JSON.stringify(manifest) }
      : undefined;
