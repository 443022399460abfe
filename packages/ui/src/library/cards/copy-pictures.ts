import { type Card, textsOfCard } from '@lumivane/core/formats';
import { baseName } from '@lumivane/core/library';
import { useAppStore } from '../../frame/app/index.ts';

/** The paths of the pictures that a card shows beside its text. */
const picturesOf = ({ image, parts = [] }: Card): string[] =>
  [image, ...parts.map((part) => part.image)].filter((path) => path !== undefined);

/**
 * Copies the pictures of cards into another set. Gives their new paths by the set they come from and their old path; one
 * that can't be copied is left out.
 */
export async function copyPictures(cards: readonly Card[], into: string): Promise<Map<string, Record<string, string>>> {
  const { vault } = useAppStore.getState();
  const renames = new Map<string, Record<string, string>>();
  for (const card of cards) {
    if (card.set === into) continue;
    const renamed = renames.get(card.set) ?? {};
    renames.set(card.set, renamed);
    // Texts go on naming theirs as before.
    await vault?.copyPictures(card.set, textsOfCard(card).join('\n'), into).catch(() => {});
    for (const path of picturesOf(card)) {
      if (path in renamed) continue;
      try {
        const bytes = await vault?.readAsset(card.set, path);
        if (vault && bytes) renamed[path] = await vault.writeAsset(into, baseName(path), bytes);
      } catch {
        // The copy then names a picture that the set lacks.
      }
    }
  }
  return renames;
}
