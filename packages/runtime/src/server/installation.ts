import { origins } from './origins.ts';

const PAGE = '/.app';
const MANIFEST = '/.app.json';
/** One of the built pages' files. */
const ICON = '/app.png';
export const installAddress = `${origins.app}${PAGE}`;
export const iconAddress = `${origins.app}${ICON}`;

const manifest = {
  id: '/',
  name: 'Lumivane',
  short_name: 'Lumivane',
  start_url: PAGE,
  scope: '/',
  display: 'standalone',
  display_override: ['window-controls-overlay'],
  launch_handler: { client_mode: 'navigate-new' },
  theme_color: '#f5f4f1',
  background_color: '#f5f4f1',
  icons: [{ src: ICON, sizes: '256x256', type: 'image/png' }],
};

const parts = new Map([
  [PAGE, ['text/html', `<!doctype html><title>Lumivane</title><link rel="manifest" href="${MANIFEST}">`]],
  [MANIFEST, ['application/manifest+json', JSON.stringify(manifest)]],
] as const);

/** What the browser reads to install the application. It asks without its cookie, and nothing here is secret. */
export const installationPart = (path: string) => parts.get(path as typeof PAGE);
export const isIcon = (path: string): boolean => path === ICON;
