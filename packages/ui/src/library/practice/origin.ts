/*
 * Finds the place in the library that a practice item was made from, and gives its label with a
 * function that goes there. The first card that the vault still knows is preferred; failing that,
 * the item's passage is looked up among the sources of `set`. Opening closes practice before it
 * navigates.
 */
import { tx } from '@lumivane/core/i18n';
import type { PracticeItem } from '@lumivane/core/practice';
import { useAppStore } from '../../frame/app/index.ts';
import { sourceName } from '../sources/index.ts';

/** Where an item comes from. */
export interface Origin {
  label: string;
  /** Leaves practice for that place. */
  open(): void;
}

/** The item's main card, else its passage; nothing when both are gone. */
export function originOf({ cards, source, quote }: Pick<PracticeItem, 'cards' | 'source' | 'quote'>, set: string) {
  const { vault, patch, jumpTo, jumpToPlace, focusCard, openSet } = useAppStore.getState();
  const sourceAt = (id: string, path?: string) => vault?.sets.get(id)?.sources.find((entry) => entry.path === path);
  const leaving = (label: string, show: () => void): Origin => ({
    label,
    open() {
      patch({ practice: null });
      show();
    },
  });

  const key = cards.find((one) => vault?.known.card(one));
  const card = key === undefined ? undefined : vault?.known.card(key);
  if (key !== undefined && card) {
    const read = sourceAt(card.set, card.source);
    return leaving(read ? sourceName(read) : card.title || tx('卡片'), () => {
      // A card whose source is gone cannot be shown in its text, so its set opens with the card in
      // the inspector, and the `read` view gives way to the map.
      if (read) jumpTo(key);
      else {
        openSet(card.set);
        patch({
          inspectorOpen: true,
          inspectorTab: 'card',
          ...(useAppStore.getState().view === 'read' && { view: 'map' }),
        });
      }
      focusCard(key);
    });
  }
  const entry = sourceAt(set, source?.path);
  if (!source || !entry) return undefined;
  // A PDF is entered by page, other sources by section and quote.
  const place = entry.kind === 'pdf' ? { page: source.unit } : { section: source.unit, quote: quote ?? '' };
  return leaving(source.label || sourceName(entry), () => jumpToPlace(set, source.path, place));
}
