/**
 * The browser's own commands that make no sense in an application window. The page gets each key first; only what
 * it leaves over is swallowed.
 */
const withControl = new Set('dghjnoprstu'.split(''));
const withControlAndShift = new Set([...'abdimnoprtw'.split(''), 'delete']);
const alone = new Set(['f1', 'f3', 'f5', 'f6', 'f7', 'f12']);

const isBrowserCommand = ({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean => {
  const name = key.toLowerCase();
  if (alone.has(name)) return true;
  if (altKey) return ['home', 'arrowleft', 'arrowright'].includes(name);
  return (ctrlKey || metaKey) && (shiftKey ? withControlAndShift : withControl).has(name);
};

/** Calls `last` after every listener of the page, so that it sees whether somebody used the event. */
export function afterThePage<K extends keyof WindowEventMap>(type: K, last: (event: WindowEventMap[K]) => void): void {
  addEventListener(
    type,
    () => {
      removeEventListener(type, last);
      addEventListener(type, last);
    },
    true,
  );
}

const isText = (target: EventTarget | null) =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'));

export function keepBrowserOut(): void {
  afterThePage('keydown', (event) => {
    if (!event.defaultPrevented && isBrowserCommand(event)) event.preventDefault();
  });
  // The browser's menu serves for text; elsewhere it offers reloading, printing and the like.
  afterThePage('contextmenu', (event) => {
    if (!event.defaultPrevented && !isText(event.target)) event.preventDefault();
  });
}
