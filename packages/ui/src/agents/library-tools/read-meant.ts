import { mapKey } from '@lumivane/core/formats';
import { setOf } from '@lumivane/core/library';
import { normalizeCardRef } from './card-lookups.ts';
import { type Args, app, library } from './library.ts';
import { normalizeMapRef, resolveSetRef } from './lookups.ts';
import { textArg } from './wording.ts';

const stringsIn = (value: unknown): string[] => {
  if (typeof value === 'string') return [value];
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(stringsIn) : [];
};

function setNamed(reference: unknown): string[] {
  try {
    return textArg(reference) ? [resolveSetRef(reference)] : [];
  } catch {
    // The tool says what is wrong with it.
    return [];
  }
}

/** Has all cards read that a call may be about: those of the sets, maps and cards that it names, and of the open set. */
export async function readMeant(args: Args): Promise<void> {
  const vault = library();
  const { set: open } = app();
  const sets = new Set([...setNamed(args.set), ...setNamed(args.to_set), ...(open === null ? [] : [open])]);
  const names = new Set(
    stringsIn(args).flatMap((text) => {
      const [, owner = ''] = /^link\s*[:：]\s*(.+)#\d+$/i.exec(text) ?? [];
      return [normalizeMapRef(text), normalizeCardRef(text), normalizeCardRef(owner)];
    }),
  );
  for (const name of names) if (vault.known.card(name)) sets.add(setOf(name));
  // Agents often ask without any name, and a library may have tens of thousands of cards.
  if (names.size > 0) {
    for (const map of vault.allMaps())
      if ([mapKey(map), map.id, map.title].some((name) => names.has(name))) sets.add(map.set);
    for (const { set, id } of vault.known.allCards()) if (names.has(id)) sets.add(set);
  }
  await Promise.all(Array.from(sets, (set) => vault.read(set)));
}
