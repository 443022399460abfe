// What the editor's page hands back to the application: its shortcuts, and links that lead outside.
import { randomBytes } from 'node:crypto';
import type { ForwardedKey, GuestKeyLists } from '@lumivane/core/channels';
import { keyName, writesSign } from '@lumivane/core/shortcuts';
import { type AppWindow, openOutside, origins } from '@lumivane/runtime';
import { sendTo } from '../channels/index.ts';

/**
 * The lists go into the page's script as it is built, and serve again here to check the keys the
 * page reports.
 */
let lists: Required<Pick<GuestKeyLists, 'all' | 'soft'>> = { all: [], soft: [] };
const hosts = new Map<string, AppWindow>();

export function setGuestKeys({ all, soft = [] }: GuestKeyLists): void {
  lists = { all, soft };
}

export const guestKeys = () => lists;

/** By this secret a frame proves which window it is shown in. */
export function hostSecret(window: AppWindow): string {
  // A window keeps one secret for its whole life, so frames loaded earlier in it stay valid when
  // another asks.
  const known = [...hosts].find(([, host]) => host === window)?.[0];
  if (known) return known;
  const secret = randomBytes(16).toString('hex');
  hosts.set(secret, window);
  // Without this the map would hold on to closed windows and still find them by their secrets.
  window.on('closed', () => hosts.delete(secret));
  return secret;
}

/**
 * Undefined for null, and for a secret whose window has closed.
 */
export const hostOf = (secret: string | null): AppWindow | undefined => hosts.get(secret ?? '');

/**
 * Passed as an argument, since the page has no imports: the script there builds an object of the
 * same shape from the functions' source.
 */
const keys = { keyName, writesSign };

/** Also runs in the editor's page, from its source text: it may use nothing but its arguments. */
function isShortcut(press: ForwardedKey, { all, soft }: typeof lists, rules: typeof keys, isMac: boolean): boolean {
  const { code, key, keyCode, shift, alt, meta, control } = press;
  // Back to the names of a DOM keyboard event, which both rules read.
  const event = { code, key, keyCode, shiftKey: shift, altKey: alt, metaKey: meta, ctrlKey: control };
  // Mod is Command on a Mac and Control elsewhere. The other of the two is added below under its
  // own name, so the parts stand in a fixed order: Shift, Alt, Mod, then Ctrl or Meta, then the
  // key.
  const held = [shift && 'Shift', alt && 'Alt', (isMac ? meta : control) && 'Mod'];
  const name = rules.keyName(event);
  const combo = [...held, isMac ? control && 'Ctrl' : meta && 'Meta', name].filter(Boolean).join('+');
  // A soft shortcut gives way where the key types something: one ASCII letter or punctuation mark,
  // or any key of the number pad. Digits of the top row are outside the pattern, so they still
  // count as shortcuts, as do named keys such as ArrowLeft.
  const isTyping = soft.includes(combo) && (/^[!-/:-~]$/.test(key) || code.startsWith('Numpad'));
  return all.includes(combo) && !isTyping && !rules.writesSign(event, isMac);
}

/**
 * Taken from this process and written into the script as a literal, so both sides judge a press
 * alike.
 */
const isMac = process.platform === 'darwin';

/**
 * Judges the key again by the present lists, because the page fetches them only on focus and may
 * hold older ones.
 */
export async function takeFromGuest(host: AppWindow, said: { key?: ForwardedKey; open?: string }): Promise<void> {
  if (said.key && isShortcut(said.key, lists, keys, isMac)) sendTo(host, 'shortcut:forward', said.key);
  // Gives null rather than throwing where the text is absent or no full address.
  const link = URL.parse(said.open ?? '');
  // Only web links outside the editor's own origin are opened; others are dropped silently.
  if (link && /^https?:$/.test(link.protocol) && link.origin !== origins.editor) await openOutside(link.href);
}

/**
 * The script sends its reports here by POST and fetches the lists with a plain GET, on the
 * editor's own origin.
 */
export const GUEST_PATH = '/.lumivane';

/** The secret comes in the first address, and outlasts the editor's own navigations as the frame's name. */
export const guestScript = (): string => `(() => {
  if (parent !== top) return;
  window.name = new URLSearchParams(location.search).get('host') ?? window.name;
  const address = '${GUEST_PATH}?host=' + window.name;
  const say = (what) => void fetch(address, { method: 'POST', body: JSON.stringify(what) }).catch(() => {});
  const keys = { keyName: ${keyName}, writesSign: ${writesSign} };
  const isShortcut = ${isShortcut};
  let lists = ${JSON.stringify(lists)};
  addEventListener('focus', () => fetch(address).then(async (answer) => (lists = await answer.json())).catch(() => {}));
  addEventListener('keydown', (event) => {
    const { code, key, keyCode, altKey: alt, shiftKey: shift, metaKey: meta, ctrlKey: control, repeat } = event;
    const press = { code, key, keyCode, alt, shift, meta, control, repeat };
    if (!isShortcut(press, lists, keys, ${isMac})) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    say({ key: press });
  }, true);
  const leave = (link) => say({ open: new URL(link, location.href).href });
  // The editor also opens an empty window first, and sends it to the address afterwards.
  window.open = (link) => (link ? (leave(link), null) : { location: { set href(late) { leave(late); } } });
  addEventListener('click', (event) => {
    const link = event.target.closest?.('a[href]');
    if (event.defaultPrevented || !/^https?:/.test(link?.href) || link.origin === location.origin) return;
    event.preventDefault();
    leave(link.href);
  });
})();`;
