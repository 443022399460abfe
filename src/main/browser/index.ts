import { tx } from '@lumivane/core/i18n';
import { handle } from '../channels/index.ts';
import { hostGuest, registerGuests } from '../guests/index.ts';

/** Installs the requests; the browser itself starts with its first page. */
export function registerBrowser(): void {
  registerGuests();
  handle('guest:open', async ({ window }) => {
    if (!window) throw new Error(tx('网页只能在这台电脑的窗口里打开'));
    const guest = await (await (await import('./session.ts')).browserSession()).open();
    hostGuest(guest, window);
    return guest.id;
  });
}
