/*
 * Builds the content security policy of the interface’s pages and writes it into their heads as a
 * meta tag. `pagePolicy` learns from Vite’s command whether pages are being served, and then also
 * admits scripts with the development nonce. `withScript` adds an inline script to a page and its
 * hash to the policy, so it must run after the policy is in the page.
 */
import { createHash } from 'node:crypto';
import { origins } from '@lumivane/runtime';
import type { Plugin } from 'vite';

const own = "'self'";
const loopback = ['localhost', '127.0.0.1'].flatMap((host) => [`http://${host}:*`, `ws://${host}:*`]);
const files = [origins['kq-media'], origins['kq-quick'], origins['kq-proj']];

/** Marks the scripts that the development server writes into the page. */
const developmentMark = 'development';

function policy(development: boolean): string {
  const sources = {
    'default-src': [own],
    'script-src': development ? [own, `'nonce-${developmentMark}'`] : [own],
    'style-src': [own, "'unsafe-inline'"],
    'img-src': [own, 'data:', 'blob:', 'https:', ...files],
    'font-src': [own, 'data:'],
    'worker-src': [own, 'blob:'],
    'connect-src': [own, 'blob:', 'data:', 'https:', ...loopback, ...files],
    'media-src': [own, 'blob:', 'data:', ...files],
    'frame-src': [own, origins['kq-pv'], origins.editor],
  };
  return Object.entries(sources)
    .map(([name, allowed]) => `${name} ${allowed.join(' ')}`)
    .join('; ');
}

/** Writes the content security policy into the pages that show the interface. */
export function pagePolicy(): Plugin {
  let development = false;
  return {
    name: 'page-policy',
    // Vite puts this nonce on its scripts; `policy` must name the same one, or the browser refuses
    // them.
    config: (_, { command }) => (command === 'serve' ? { html: { cspNonce: developmentMark } } : {}),
    configResolved(config) {
      development = config.command === 'serve';
    },
    transformIndexHtml(html, { path }) {
      if (path.endsWith('widget-host.html')) return;
      const meta = `<meta http-equiv="Content-Security-Policy" content="${policy(development)}" />`;
      // The policy stands right after this exact tag; a page that writes the tag otherwise gets
      // none.
      return html.replace('<meta charset="UTF-8" />', (charset) => `${charset}\n    ${meta}`);
    },
  };
}

/** Puts a script into a page's head, before what the page loads, and allows it there. */
export function withScript(html: string, script: string): string {
  // The browser hashes the text between the tags, so `script` must go into the page unchanged.
  const hash = createHash('sha256').update(script).digest('base64');
  // `script-src 'self'` becomes `script-src 'self' 'sha256-…'`; a further call appends another
  // hash. Functions as replacements keep a `$` in the script from being read as a pattern.
  return html
    .replace(/script-src [^;]*/, (allowed) => `${allowed} 'sha256-${hash}'`)
    .replace(/<meta name="viewport"/, (next) => `<script>${script}</script>\n    ${next}`);
}
