import type { ShortcutEntry } from '../../kit/shortcuts/index.ts';

/** Whether keys would take letters, or the keys that move in a text, from somebody who is typing. */
export function blocksTyping({ outsideText }: ShortcutEntry, binding: string): boolean {
  if (outsideText) return false;
  const held = binding.split('+').slice(0, -1);
  return held.every((name) => name === 'Shift') && !/(?:^|\+)F\d+$/.test(binding);
}

const EDITING = ['Mod+A', 'Mod+C', 'Mod+V', 'Mod+X', 'Shift+Mod+V'];

/** Whether keys would take copying, pasting and the like from every text. Music's own work only beside texts. */
export const blocksEditing = ({ group }: ShortcutEntry, binding: string): boolean =>
  group !== '音乐' && EDITING.includes(binding);
