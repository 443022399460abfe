/*
 * Answers the pages' requests for card fonts. A page's new request aborts its earlier one, as do
 * `fonts:cancel` and the closing of its window, which also hears the progress.
 */
import { handle, sendTo } from '../channels/index.ts';

export function registerCardFonts(): void {
  /** By page. */
  const fetching = new Map<number, AbortController>();
  const cancel = (page: number) => fetching.get(page)?.abort();

  handle('fonts:fetch', async ({ page, window }, files) => {
    cancel(page);
    const stop = new AbortController();
    fetching.set(page, stop);
    window?.on('closed', () => stop.abort());
    const { fetchFonts } = await import('./fetch.ts');
    return fetchFonts(files, stop.signal, (part) => window && sendTo(window, 'fonts:progress', part));
  });
  handle('fonts:cancel', ({ page }) => cancel(page));
}
