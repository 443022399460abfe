import type { Platform } from '../../kit/platform/index.ts';
import { comboOf, guestKeyLists, isMac, ownBindings, writesSign } from '../../kit/shortcuts/index.ts';
import { availableModes, useAppStore } from '../app/index.ts';

type ForwardedKey = Parameters<Parameters<NonNullable<Platform['guestKeys']>['on']>[0]>[0];

/** A key pressed in an embedded page, as one of this page's own. */
function press({ code, key, keyCode, alt, shift, meta, control, repeat }: ForwardedKey): void {
  const held = { altKey: alt, shiftKey: shift, metaKey: meta, ctrlKey: control };
  document.body.dispatchEvent(
    new KeyboardEvent('keydown', { code, key, keyCode, ...held, repeat, bubbles: true, cancelable: true }),
  );
}

const availableIds = () => availableModes(useAppStore.getState()).map(({ id }) => id);

const listsFor = (modes: string[]) =>
  guestKeyLists(modes.includes('bot'), modes.includes('music'), modes.includes('browser'));

/** Takes a key that was meant for a page of the browser, if it is one of the application's shortcuts. */
export function handsBackKey(event: KeyboardEvent): boolean {
  const { code, key, keyCode, altKey: alt, shiftKey: shift, metaKey: meta, ctrlKey: control, repeat } = event;
  const { all, web, soft } = listsFor(availableIds());
  const combo = comboOf(event);
  const isSoft = soft.includes(combo) && (/^[!-/:-~]$/.test(key) || code.startsWith('Numpad'));
  if (isSoft || writesSign(event, isMac()) || !(all.includes(combo) || web.includes(combo))) return false;
  press({ code, key, keyCode, alt, shift, meta, control, repeat });
  return true;
}

/** Keeps the main process told which keys embedded pages must hand back, while a mode shows such pages. */
export function shareShortcuts({ guestKeys }: Platform): undefined | (() => void) {
  if (!guestKeys) return undefined;
  let sent = '';
  const send = () => {
    const modes = availableIds();
    if (!modes.includes('browser') && !modes.includes('zarize')) return;
    const lists = listsFor(modes);
    if (JSON.stringify(lists) === sent) return;
    sent = JSON.stringify(lists);
    guestKeys.set(lists).catch((error: unknown) => console.error('[guest keys]', error));
  };
  send();
  const ends = [ownBindings.subscribe(send), useAppStore.subscribe(send), guestKeys.on(press)];
  return () => {
    for (const end of ends) end();
  };
}
