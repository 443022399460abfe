import { handle } from '../channels/index.ts';

export function registerCardFonts(): void {
  handle('fonts:fetch', async (_, files) => (await import('./fetch.ts')).fetchFonts(files));
}
