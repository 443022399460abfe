/** The shortcuts of the frame. */
const BINDINGS: Record<string, string> = {
  undo: 'Mod+KeyZ',
  redo: 'Shift+Mod+KeyZ',
  sidebar: 'Mod+Backslash',
  search: 'Mod+KeyK',
  settings: 'Mod+Comma',
  immersive: 'Shift+Mod+KeyF',
  'web.closeTab': 'Mod+KeyW',
};

const isMac = (): boolean => document.documentElement.dataset.os === 'mac';

/**
 * Modifiers must match exactly and in this order: with Shift held, Mod+Z gives `Shift+Mod+KeyZ`,
 * which is `redo` and not `undo`. An unknown `id` never matches.
 */
export function matchShortcut(event: KeyboardEvent, id: string): boolean {
  const mod = isMac() ? event.metaKey : event.ctrlKey;
  const pressed = [event.shiftKey && 'Shift', event.altKey && 'Alt', mod && 'Mod', event.code];
  return BINDINGS[id] === pressed.filter(Boolean).join('+');
}
