// Input over the debugging protocol, for people, agents and bots alike.
import type { CdpKey, CdpMouse, KeyMod } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import type { Guest } from '@lumivane/runtime/guests';

export const CDP_MS = 10_000;

/**
 * The order counts as well as the bits: `sendKey` unpacks the values as alt, control, meta, shift.
 */
const MOD_BITS: Record<KeyMod, number> = { alt: 1, control: 2, meta: 4, shift: 8 };
const MOD_KEYS: Record<KeyMod, string> = { alt: 'Alt', control: 'Control', meta: 'Meta', shift: 'Shift' };
const BUTTON_BITS = { left: 1, right: 2, middle: 4 };
/**
 * Short names that `key` accepts. `keyEvent` does not translate them and needs the DOM names.
 */
const DOM_KEYS = new Map(
  Object.entries({ Down: 'ArrowDown', Up: 'ArrowUp', Left: 'ArrowLeft', Right: 'ArrowRight', Space: ' ' }),
);

/**
 * Without a code of its own, an entry uses its name as the code. Those without text, such as Tab,
 * are sent as raw presses.
 */
const NAMED = new Map<string, [virtualKey: number, code?: string, text?: string]>([
  ['Enter', [13, 'Enter', '\r']],
  ['Escape', [27]],
  ['Tab', [9]],
  ['Backspace', [8]],
  ['Delete', [46]],
  ['Insert', [45]],
  ['ArrowDown', [40]],
  ['ArrowUp', [38]],
  ['ArrowLeft', [37]],
  ['ArrowRight', [39]],
  ['PageDown', [34]],
  ['PageUp', [33]],
  ['Home', [36]],
  ['End', [35]],
  [' ', [32, 'Space', ' ']],
  ['Shift', [16, 'ShiftLeft']],
  ['Control', [17, 'ControlLeft']],
  ['Alt', [18, 'AltLeft']],
  ['Meta', [91, 'MetaLeft']],
  ['CapsLock', [20]],
  ['ContextMenu', [93]],
]);

const PUNCTUATION = new Map(
  Object.entries({
    ...{ Semicolon: 186, Equal: 187, Comma: 188, Minus: 189, Period: 190, Slash: 191, Backquote: 192 },
    ...{ BracketLeft: 219, Backslash: 220, BracketRight: 221, Quote: 222, Space: 32 },
  }),
);

/** What Americans type with those keys. Dvorak and French keyboards have some of it where others have letters. */
const SIGNS = new Map(
  Object.entries({ ';': 186, ':': 186, ',': 188, '<': 188, '.': 190, '>': 190, "'": 222, '"': 222 }),
);

/** On macOS a key that the protocol sends becomes no editing command by itself. */
const MAC_COMMANDS = new Map(Object.entries({ a: 'selectAll', c: 'copy', x: 'cut', z: 'undo' }));

/**
 * Finds the code, virtual key and text for a key. "a" gives KeyA, 65 and "a"; "7" gives Digit7, 55
 * and "7". A longer name that is not known gets virtual key 0 and no text.
 */
function describeKey(key: string, code?: string): { code: string; virtualKey: number; text?: string } {
  const named = NAMED.get(key);
  if (named) return { code: code || (named[1] ?? key), virtualKey: named[0], text: named[2] };
  // F5 becomes 111 + 5 = 116.
  if (/^F(?:[1-9]|1\d|2[0-4])$/.test(key)) return { code: code || key, virtualKey: 111 + Number(key.slice(1)) };
  if ([...key].length !== 1) return { code: code ?? '', virtualKey: 0 };
  if (/^[a-z\d]$/i.test(key)) {
    const upper = key.toUpperCase();
    return { code: code || (/\d/.test(key) ? 'Digit' : 'Key') + upper, virtualKey: upper.charCodeAt(0), text: key };
  }
  // For other characters the place on the keyboard decides: "!" on Digit1 gives 49, the code of
  // "1". Without a known place it is 0.
  const place = /^(?:Key|Digit)(\w)$/.exec(code ?? '')?.[1]?.charCodeAt(0) ?? PUNCTUATION.get(code ?? '') ?? 0;
  // Signs matter only where the place is a letter key. Otherwise ";" on KeyZ would count as Z, and
  // Ctrl with it as undo.
  const virtualKey = (code?.startsWith('Key') && SIGNS.get(key)) || place;
  return { code: code ?? '', virtualKey, text: key };
}

/** Whether the key would paste this computer's clipboard. */
export function hostPaste(key: string, code?: string, mods: KeyMod[] = [], platform = process.platform): boolean {
  const { virtualKey } = describeKey(key, code);
  // 86 is V and 45 is Insert. Comparing virtual keys also catches a V key that types a letter of
  // another script.
  const pastes = (virtualKey === 86 && mods.includes('control')) || (virtualKey === 45 && mods.includes('shift'));
  return pastes && platform !== 'darwin';
}

/**
 * On Linux desktops a middle click pastes the primary selection.
 */
export const middlePaste = (button?: string, platform = process.platform): boolean =>
  button === 'middle' && platform !== 'darwin' && platform !== 'win32';

/** Fails after ten seconds, so that a stuck page holds nobody for longer. */
export async function cdpSend(guest: Guest, method: string, params?: Record<string, unknown>) {
  if (guest.isDestroyed()) throw new Error(mt('这个标签页已经关了', 'This tab has been closed'));
  // The timeout ends the waiting, not the command, which may still take effect in the page
  // afterwards.
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(
    () => late.reject(new Error(mt(`页面没有响应（${method}）`, `The page did not respond (${method})`))),
    CDP_MS,
  );
  return Promise.race([guest.send(method, params), late.promise]).finally(() => clearTimeout(timer));
}

/**
 * Control and shift give 2 | 8 = 10.
 */
const bitsOf = (mods: KeyMod[] = []) => mods.reduce((bits, mod) => bits | MOD_BITS[mod], 0);

function createInput(guest: Guest) {
  // The buttons held now, as bits. They outlast a call, so that moves between a press and its
  // release count as dragging.
  let buttons = 0;
  // Only grows. The view compares it with the value at the last download, to see whether the user
  // or an agent has pressed something since.
  let acts = 0;

  /** `isOwner`: the person at this computer, whose middle button may paste. */
  async function mouse(event: CdpMouse, isOwner = false): Promise<void> {
    const { kind, x, y, button = 'left', clicks = 1, dx = 0, dy = 0, mods } = event;
    // Reads `buttons` at the moment of sending, so a press or release has to update them first.
    const send = (type: string, fields: object) =>
      cdpSend(guest, 'Input.dispatchMouseEvent', { type, x, y, modifiers: bitsOf(mods), buttons, ...fields });
    if (kind === 'wheel') await send('mouseWheel', { button: 'none', deltaX: dx, deltaY: dy });
    else if (kind === 'move' || (!isOwner && middlePaste(button)))
      await send('mouseMoved', { button: Object.entries(BUTTON_BITS).find(([, bit]) => buttons & bit)?.[0] ?? 'none' });
    else {
      if (kind === 'down') acts++;
      // A press reports its own button as held, a release no longer does. With left and right held
      // (3), releasing left leaves 2.
      buttons = kind === 'down' ? buttons | BUTTON_BITS[button] : buttons & ~BUTTON_BITS[button];
      await send(kind === 'down' ? 'mousePressed' : 'mouseReleased', { button, clickCount: Math.max(1, clicks) });
    }
  }

  /** Without a native key code, what the page leaves over does not become a command of its browser. */
  async function sendKey({ kind, key, code: given, mods = [] }: CdpKey, isChord: boolean): Promise<void> {
    // Both press and release are dropped, and the press is not counted as an act.
    if (hostPaste(key, given, mods)) return;
    if (kind === 'down') acts++;
    const { code, virtualKey, text } = describeKey(key, given);
    const send = (type: string, more?: object) => {
      const fields = { key, code, windowsVirtualKeyCode: virtualKey, modifiers: bitsOf(mods) };
      return cdpSend(guest, 'Input.dispatchKeyEvent', { type, ...fields, ...more });
    };
    if (kind === 'up') return void (await send('keyUp'));
    const [alt, control, meta, shift] = Object.values(MOD_BITS).map((bit) => (bitsOf(mods) & bit) !== 0);
    // Text makes the press type something. With control or meta it is a shortcut and stays raw.
    // Alt suppresses text only in chords, since a person's Alt may be part of typing a sign, as
    // Option is on macOS.
    if (text && !control && !meta && !(isChord && alt))
      return void (await send('keyDown', { text, unmodifiedText: text }));
    // Shift may turn the key into a capital, hence the lower case; Meta+Shift+Z becomes redo.
    const command = process.platform === 'darwin' && meta && !control && !alt && MAC_COMMANDS.get(key.toLowerCase());
    await send('rawKeyDown', command ? { commands: [command === 'undo' && shift ? 'redo' : command] } : {});
  }

  return {
    mouse,
    /** How many keys and buttons have been pressed. */
    acts: () => acts,
    keyEvent: (event: CdpKey) => sendKey(event, false),
    // Inserts the whole text without key events, so it does not raise `acts`.
    text: async (text: string) => void (await cdpSend(guest, 'Input.insertText', { text })),

    async click(x: number, y: number): Promise<void> {
      // Forgets buttons still held from an earlier press, or the move to the point would drag.
      buttons = 0;
      for (const kind of ['move', 'down', 'up'] as const) await mouse({ kind, x, y });
    },

    /** One press and release, inside those of its modifiers. */
    async key(name: string, mods: KeyMod[] = []): Promise<void> {
      const key = DOM_KEYS.get(name) ?? name;
      // Each modifier goes down with those before it: control and shift report 2, then 10. They
      // come up in reverse, shift with 2 and control with 0.
      for (const [at, mod] of mods.entries())
        await sendKey({ kind: 'down', key: MOD_KEYS[mod], mods: mods.slice(0, at + 1) }, true);
      for (const kind of ['down', 'up'] as const) await sendKey({ kind, key, mods }, true);
      for (const [at, mod] of [...mods.entries()].reverse())
        await sendKey({ kind: 'up', key: MOD_KEYS[mod], mods: mods.slice(0, at) }, true);
    },
  };
}

export type CdpInput = ReturnType<typeof createInput>;

/**
 * One input for each guest, since everybody who acts on it must share the held buttons and the
 * count of acts. The weak map does not keep a guest in memory.
 */
const inputs = new WeakMap<Guest, CdpInput>();

/** Points are the page's CSS pixels. The guest must be kept awake meanwhile. */
export function cdpInput(guest: Guest): CdpInput {
  if (!inputs.has(guest)) inputs.set(guest, createInput(guest));
  return inputs.get(guest)!;
}
