/**
 * The browser's own commands that make no sense in an application window. The page gets each key first; only what
 * it leaves over is swallowed.
 */
const withControl = new Set('dghjnoprstu');
const withControlAndShift = new Set([...'abcdijmnoprtw', 'delete']);
const alone = new Set(['f1', 'f3', 'f5', 'f6', 'f7', 'f12']);

/** Reloading and the browser's tools for developers stay where the pages are being developed. */
const isForDevelopers = (name: string, control: boolean, shift: boolean) =>
  name === 'f12' || name === 'f5' || (control && (shift ? 'cijr' : 'r').includes(name));

/** The browser goes by this code too: under other scripts only it still tells the letter. */
const nameOf = ({ key, keyCode }: KeyboardEvent): string =>
  (keyCode >= 65 && keyCode <= 90 ? String.fromCharCode(keyCode) : key).toLowerCase();

/** On macOS the browser would ask its pages, not the application. */
const isQuit = (event: KeyboardEvent): boolean =>
  navigator.platform.startsWith('Mac') &&
  event.metaKey &&
  !(event.ctrlKey || event.altKey || event.shiftKey) &&
  nameOf(event) === 'q';

function isBrowserCommand(event: KeyboardEvent, developing: boolean): boolean {
  const { ctrlKey, metaKey, altKey, shiftKey } = event;
  const name = nameOf(event);
  const control = ctrlKey || metaKey;
  if (developing && isForDevelopers(name, control, shiftKey)) return false;
  if (alone.has(name) || (name === 'escape' && shiftKey)) return true;
  if (altKey) return ['home', 'arrowleft', 'arrowright'].includes(name);
  return control && (shiftKey ? withControlAndShift : withControl).has(name);
}

/** Calls `last` after every listener of the page, so that it sees whether somebody used the event. */
export function afterThePage<K extends keyof WindowEventMap>(type: K, last: (event: WindowEventMap[K]) => void): void {
  addEventListener(
    type,
    (event) => {
      removeEventListener(type, last);
      addEventListener(type, last);
      // An event that the page stops never comes back here, yet the browser still acts on it.
      for (const name of ['stopPropagation', 'stopImmediatePropagation'] as const) {
        const stop = event[name];
        event[name] = () => {
          stop.call(event);
          queueMicrotask(() => last(event));
        };
      }
    },
    true,
  );
}

export const isTextField = (target: EventTarget | null) =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'));

export function keepBrowserOut(developing: boolean, quit: () => void): void {
  afterThePage('keydown', (event) => {
    if (event.defaultPrevented) return;
    if (isQuit(event)) quit();
    else if (!isBrowserCommand(event, developing)) return;
    event.preventDefault();
  });
  // The browser's menu serves for text; elsewhere it offers reloading, printing and the like.
  afterThePage('contextmenu', (event) => {
    if (!event.defaultPrevented && !developing && !isTextField(event.target)) event.preventDefault();
  });
}
