import type { Plugin } from 'vite';

/** Holds the first paint until the page's entry has run, so that it never flashes in another look than the chosen one. */
export const firstPaint = (): Plugin => ({
  name: 'lumivane-first-paint',
  transformIndexHtml: {
    order: 'post',
    handler: (html) =>
      html.replaceAll('<script type="module" crossorigin', '<script type="module" blocking="render" crossorigin'),
  },
});
