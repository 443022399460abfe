/*
 * Connects the channels by which a window handles the guests it shows to their views. Each handler
 * first looks up the view through `ownView`, so a window reaches its own guests and no others.
 */
import { tx } from '@lumivane/core/i18n';
import type { Sender } from '@lumivane/runtime';
import { handle } from '../channels/index.ts';
import { findInPage, selectedText } from './find.ts';
import { viewOf } from './views.ts';

export { CDP_MS, type CdpInput, cdpInput, cdpSend } from './input.ts';
export { hostGuest, prepareViews, shownGuest, viewOf, wantsBackgroundTab } from './views.ts';

/**
 * A guest that is gone and one that belongs to another window look the same to callers: both give
 * undefined.
 */
export function ownView({ page }: Sender, guest: number) {
  const view = viewOf(guest);
  return view?.window.id === page ? view : undefined;
}

/** What is said to a guest that has just closed does nothing. */
export function registerGuests(): void {
  // Status has no neutral answer for a missing guest, so here it is an error.
  handle('guest:status', (sender, guest) => {
    const view = ownView(sender, guest);
    if (!view) throw new Error(tx('网页已经关了'));
    return view.status();
  });
  handle('guest:order', (sender, guest, order) => ownView(sender, guest)?.order(order));
  // A missing guest has nothing to lose and may be left. Anything but a literal true counts as not
  // asking the user.
  handle('guest:mayLeave', (sender, guest, asks) => ownView(sender, guest)?.mayLeave(asks === true) ?? true);
  handle('guest:show', (sender, guest, room) => ownView(sender, guest)?.show(room));
  handle('guest:input', (sender, guest, input) => ownView(sender, guest)?.input(input));
  handle('guest:find', (sender, guest, words, step) => {
    const view = ownView(sender, guest);
    return view ? findInPage(view.guest, words, step) : { index: 0, count: 0 };
  });
  handle('guest:selection', (sender, guest) => {
    const view = ownView(sender, guest);
    return view ? selectedText(view.guest) : '';
  });
  handle('guest:painted', (sender, guest) => ownView(sender, guest)?.painted());
}
