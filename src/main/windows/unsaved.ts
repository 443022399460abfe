import { type AppWindow, type QuitEvent, quit } from '@lumivane/runtime';
import { sendTo } from '../channels/index.ts';

/** Milliseconds after which asking once more closes the window anyway, since its page may hang. */
const INSISTING = 3000;

/** The windows that hold unsaved words, with what waits for their answer. */
const unsaved = new Map<AppWindow, { since: number; goOn: () => void } | null>();

/** Tells whether the window must be waited for; then `goOn` follows once its words are saved or given up. */
function waitsFor(window: AppWindow, goOn: () => void): boolean {
  const asked = unsaved.get(window);
  if (asked === undefined || (asked && performance.now() - asked.since > INSISTING)) return false;
  unsaved.set(window, { since: asked?.since ?? performance.now(), goOn });
  if (!asked) sendTo(window, 'menu:command', 'save-all');
  return true;
}

export function reportUnsaved(window: AppWindow, holdsWords: boolean | 'asking'): void {
  const asked = unsaved.get(window);
  // The question has a button for closing anyway, so nobody need insist.
  if (holdsWords === 'asking') {
    if (!asked) return;
    unsaved.set(window, { ...asked, since: Number.POSITIVE_INFINITY });
    // Quitting from the background asks as well.
    if (!window.isVisible()) void window.show();
  } else if (holdsWords) {
    // What a page says in its last moment may arrive after its window's end, and nobody would be left to answer.
    window.isDestroyed() || unsaved.set(window, null);
  } else if (unsaved.delete(window)) asked?.goOn();
}

/** Lets the window's page save its words, or ask the user, before the window closes. */
export function askBeforeClosing(window: AppWindow): void {
  window.on('close', (request) => waitsFor(window, () => window.close()) && request.hold());
  for (const event of ['loaded', 'crashed', 'closed'] as const) window.on(event, () => reportUnsaved(window, false));
}

/** Loads the window anew once its words are saved or given up. */
export function reloadWhenSaved(window: AppWindow): void {
  const reload = () => void window.reload().catch((error) => console.error(error));
  if (!waitsFor(window, reload)) reload();
}

/** The windows that save their words, or ask about them, before they close. */
export const closingWindows = (): AppWindow[] => [...unsaved].flatMap(([window, asked]) => (asked ? [window] : []));

export function askBeforeQuitting(request: QuitEvent): void {
  for (const window of unsaved.keys()) if (waitsFor(window, quit)) request.hold();
}
