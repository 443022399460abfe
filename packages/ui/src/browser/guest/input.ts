/*
 * Turns the DOM events of a view and its hidden field into input for a page that is shown as a
 * picture. Mouse events go through `mouse`, which makes them relative to the view, records the
 * place in `pointer` and joins moves and wheel turns while one is under way. Keys go through
 * `key`, and text that lands in the field goes through `commit`, so a keystroke reaches the page
 * by one way and not both. One abort signal removes all the listeners.
 */
import type { CdpMouse, KeyMod } from '@lumivane/core/channels';
import { handsBackKey } from '../../frame/guest-keys/index.ts';
import { isComposing } from '../../kit/controls/index.ts';
import { comboOf } from '../../kit/shortcuts/index.ts';
import type { GuestPage } from './page.ts';

const BUTTONS = ['left', 'middle', 'right'] as const;
const PASTE = ['Mod+V', 'Shift+Mod+V', 'Shift+Insert'];
const LINE_HEIGHT = 40;

function modsOf(event: MouseEvent | KeyboardEvent): KeyMod[] {
  // Windows reports the key for third characters as Control and Alt.
  const isThird = event.getModifierState('AltGraph');
  // With AltGraph held, neither Control nor Alt is reported, so a third character does not look
  // like a shortcut.
  const held = {
    alt: event.altKey && !isThird,
    control: event.ctrlKey && !isThird,
    meta: event.metaKey,
    shift: event.shiftKey,
  };
  return (Object.keys(held) as KeyMod[]).filter((mod) => held[mod]);
}

/** A page that is shown as a picture. Without a member it can't do that. */
export type InputTarget = Pick<GuestPage, 'input'> & Partial<Pick<GuestPage, 'order' | 'drop' | 'store'>>;

/**
 * Passes on the pointer over `view`, and the keys and compositions that reach the hidden `field`. Moves wait for the answer to
 * the one before.
 */
export function forwardInput(page: InputTarget, view: HTMLElement, field: HTMLTextAreaElement, pointer: DOMPoint) {
  const listening = new AbortController();
  const { signal } = listening;
  const pressed = new Map<string, string>();

  /** Moves and wheel turns that come while one is on its way are joined, so that a busy page does not fall behind. */
  let waiting: CdpMouse | undefined;
  let isSending = false;
  function flush(): void {
    if (!waiting) return;
    // Taken out before sending, so events that arrive meanwhile gather in a new `waiting`, which
    // goes out after the answer.
    const mouse = waiting;
    waiting = undefined;
    isSending = true;
    void page.input({ mouse }).then(() => {
      isSending = false;
      flush();
    });
  }

  function mouse(kind: CdpMouse['kind'], event: MouseEvent, more?: Partial<CdpMouse>): void {
    const { left, top } = view.getBoundingClientRect();
    const next = { kind, x: event.clientX - left, y: event.clientY - top, mods: modsOf(event), ...more };
    Object.assign(pointer, { x: next.x, y: next.y });
    // A waiting event of another kind goes out first, which keeps the order: a press follows the
    // last move. Turns of the wheel are summed, 40 and 80 to 120, as dropping one would lose
    // distance; a newer move simply replaces the older.
    if (waiting?.kind !== kind) flush();
    else if (kind === 'wheel') Object.assign(next, { dx: next.dx! + waiting.dx!, dy: next.dy! + waiting.dy! });
    if (kind === 'down' || kind === 'up') return void page.input({ mouse: next });
    waiting = next;
    if (!isSending) flush();
  }

  function button(event: MouseEvent): void {
    event.preventDefault();
    const isDown = event.type === 'mousedown';
    // `preventDefault` above also stops the browser from moving the focus, so the field is focused
    // by hand; otherwise a click on the view would not bring the keys here.
    if (isDown) field.focus({ preventScroll: true });
    const button = BUTTONS[event.button];
    if (button) mouse(isDown ? 'down' : 'up', event, { button, clicks: event.detail });
    else {
      event.stopPropagation();
      // On release, button 3 goes back and a higher one forward.
      if (!isDown) void page.order?.({ go: event.button === 3 ? -1 : 1 });
    }
  }

  function key(event: KeyboardEvent): void {
    event.stopPropagation();
    const { key, code } = event;
    const isDown = event.type === 'keydown';
    // These come as text or as a paste, to the field.
    if (isComposing(event) || key === 'Dead' || PASTE.includes(comboOf(event))) return;
    // Keeps the character out of the field, where the `input` listener would send it a second
    // time.
    event.preventDefault();
    if (isDown && key === 'Escape' && page.store?.getState().fullScreen)
      return void page.input({ leaveFullScreen: true });
    // An up is sent only if its down was: `delete` is false for a key that was handed back, went
    // to a composition or was used to leave full screen.
    if (isDown ? handsBackKey(event) : !pressed.delete(code)) return;
    if (isDown) pressed.set(code, key);
    void page.input({ key: { kind: isDown ? 'down' : 'up', key, code, mods: modsOf(event) } });
  }

  function commit(text: string): void {
    field.value = '';
    // Empty text means that the composition was given up, so the page's copy of it is cleared.
    void page.input(text ? { text } : { composing: '' });
  }

  const onView = <K extends keyof HTMLElementEventMap>(type: K, listener: (event: HTMLElementEventMap[K]) => void) =>
    view.addEventListener(type, listener, { signal, passive: false });
  const onField: typeof onView = (type, listener) => field.addEventListener(type, listener, { signal });

  // A drag goes on outside the view.
  onView('pointerdown', (event) => view.setPointerCapture(event.pointerId));
  onView('mousedown', button);
  onView('mouseup', button);
  onView('mousemove', (event) => mouse('move', event));
  onView('mouseleave', (event) => mouse('move', event));
  onView('contextmenu', (event) => event.preventDefault());
  onView('wheel', (event) => {
    event.preventDefault();
    // The browser reports pixels, lines or pages: 3 lines become 120 pixels, and a page is the
    // view's height.
    const unit = [1, LINE_HEIGHT, view.clientHeight][event.deltaMode] ?? 1;
    mouse('wheel', event, { dx: event.deltaX * unit, dy: event.deltaY * unit });
  });

  onView('dragover', (event) => {
    // Drags without files go on to the listeners further up. For files, `preventDefault` marks the
    // view as a place to drop; without it no `drop` would follow.
    if (!event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    event.stopPropagation();
  });
  onView('drop', (event) => {
    const files = [...(event.dataTransfer?.files ?? [])];
    if (files.length === 0) return;
    event.preventDefault();
    event.stopPropagation();
    const { left, top } = view.getBoundingClientRect();
    void page.drop?.(event.clientX - left, event.clientY - top, files);
  });

  onField('keydown', key);
  onField('keyup', key);
  onField('contextmenu', (event) => event.preventDefault());
  onField('compositionupdate', ({ data }) => void page.input({ composing: data }));
  onField('compositionend', ({ data }) => commit(data));
  onField('input', (event) => !(event as InputEvent).isComposing && field.value && commit(field.value));
  onField('paste', async (event) => {
    event.preventDefault();
    event.stopPropagation();
    const [text = '', html = ''] = ['text/plain', 'text/html'].map((type) => event.clipboardData?.getData(type));
    const file = [...(event.clipboardData?.files ?? [])].find(({ type }) => type.startsWith('image/'));
    // Text and files are taken from the clipboard before this await, because its data can't be
    // read any more once the event has been handled.
    const image = file && { name: file.name, type: file.type, bytes: new Uint8Array(await file.arrayBuffer()) };
    void page.input({ paste: { text, html, image } });
  });
  onField('blur', () => {
    // After the focus is gone the ups would arrive elsewhere, and the page would take the keys as
    // still held.
    for (const [code, key] of pressed) void page.input({ key: { kind: 'up', key, code } });
    pressed.clear();
  });
  return () => listening.abort();
}
