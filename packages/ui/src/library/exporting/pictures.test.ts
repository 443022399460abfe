/*
 * Runs inlineBlobImages twice on one page and checks that the second run's rules leave the first
 * pictures alone.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { inlineBlobImages } from './pictures.ts';

afterEach(() => vi.unstubAllGlobals());

it('tells recurring pictures apart that come into a page one after another', async () => {
  // The bytes of each blob are its own address, so decoding a rule's base64 tells which picture it
  // holds.
  vi.stubGlobal('fetch', async (address: string) => ({ blob: () => new Blob([address]) }));
  const page = document.createElement('div');
  for (const address of ['blob:slides', 'blob:notes']) {
    // An address must be used twice to get a rule.
    page.insertAdjacentHTML('beforeend', `<img src="${address}"><img src="${address}">`);
    await inlineBlobImages(page);
  }
  const shown = Array.from(page.querySelectorAll('img'), ({ dataset }) => {
    const rules = page.textContent.split('[data-picture=');
    return rules
      .filter((rule) => rule.startsWith(`"${dataset.picture}"]`))
      .map((rule) => atob(/base64,([^"]+)/.exec(rule)![1]!));
  });
  expect(shown).toEqual([['blob:slides'], ['blob:slides'], ['blob:notes'], ['blob:notes']]);
});
