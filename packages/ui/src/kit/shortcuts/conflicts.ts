import { bindingOf } from './bindings.ts';
import { SHORTCUT_CATALOG, type ShortcutEntry, type ShortcutGroup, shortcutEntry } from './catalog.ts';
import { sameForm } from './combo.ts';
import { NOTE_KEYS } from './music-shortcuts.ts';

export interface ShortcutFeatures {
  bot: boolean;
  music: boolean;
  /** False while there is no such mode: its shortcuts then hold no keys. */
  zarize?: boolean;
  browser?: boolean;
}

/** Music keys work while the music editor shows, others while it doesn't, and the general ones always. */
const areApart = (a: ShortcutGroup, b: ShortcutGroup): boolean =>
  (a === '音乐') !== (b === '音乐') && a !== '通用' && b !== '通用';

/** The shortcut that holds a binding which another one asks for. */
export function findShortcutConflict(
  binding: string,
  id: string,
  features: ShortcutFeatures = { bot: true, music: false },
): ShortcutEntry | undefined {
  const asked = shortcutEntry(id);
  if (!asked || binding === '') return undefined;
  const wanted = sameForm(binding);
  if (asked.scope === 'typing' && NOTE_KEYS.includes(wanted)) return shortcutEntry('music.typing');
  return SHORTCUT_CATALOG.find(
    (entry) =>
      entry.id !== id &&
      (entry.mode === undefined || features[entry.mode] !== false) &&
      !areApart(entry.group, asked.group) &&
      (entry.group !== '音乐' || asked.group !== '音乐' || entry.scope === asked.scope) &&
      sameForm(bindingOf(entry.id)) === wanted,
  );
}
