import { type Card, cardKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type EditOverlay, followPart, type Passage, splitPart, type UndoStep } from '@lumivane/core/library';
import {
  cleanErrorText,
  editOptimistically,
  keepSaving,
  requireTypedSaved,
  useAppStore,
} from '../../frame/app/index.ts';
import { isDeletedHere } from './deleted-here.ts';

/** A card's longer texts: its excerpt, its note, or the excerpt of the merged part with that index. */
export type CardText = 'excerpt' | 'note' | number;

export const textOf = (card: Card, text: CardText): string =>
  (typeof text === 'number' ? card.parts?.[text]?.excerpt : card[text]) ?? '';

/** Changes a card as one step to undo; nothing happens when it is gone or stays the same. */
export function changeCard(
  key: string,
  label: string,
  change: (card: Card) => Card,
  mergeWith?: (previous: UndoStep) => boolean,
): Promise<void> {
  return useAppStore.getState().edit(
    label,
    (overlay) => {
      const card = overlay.card(key);
      const changed = card && change(card);
      if (changed && changed !== card) overlay.putCard({ ...changed, updated: new Date().toISOString() });
    },
    mergeWith,
  );
}

/** Gives a card a colour, or none. It shows at once. */
export function colorCard(key: string, color: string | undefined): void {
  const updated = new Date().toISOString();
  editOptimistically(tx('修改颜色'), (overlay) => {
    const card = overlay.card(key);
    if (card && card.color !== color) overlay.putCard({ ...card, color, updated });
  });
}

/** Saves a typed title, now or as soon as the disk takes it. One whose card is gone stays for the user to copy. */
export function saveCardTitle(key: string, title: string, passage?: Passage): void {
  const { vault } = useAppStore.getState();
  if (vault && title && !vault.known.card(key) && !isDeletedHere(vault, key)) {
    const isHomeless = () => !vault.known.card(key);
    const save = async () => {
      if (isHomeless()) throw new Error(tx('这张卡片在别处被删掉了'));
      saveCardTitle(key, title, passage);
    };
    void keepSaving(`${key} title`, { save, text: () => title, isHomeless });
    return;
  }
  let last: { from?: Card; to?: Card } = {};
  const change = (overlay: EditOverlay) => {
    const from = overlay.card(key);
    if (!from || (from.title ?? '') === title) return;
    if (last.from !== from)
      last = { from, to: { ...from, title: title || undefined, updated: new Date().toISOString() } };
    overlay.putCard(last.to as Card);
  };
  editOptimistically(tx('修改标题'), change, title, passage);
  vault?.beingWritten.delete(key);
}

/** Makes a card of its own from a part of the node's card, with what was typed there just before. */
export async function splitOffPart(map: string, node: string, card: Card, index: number): Promise<void> {
  const { edit, showToast } = useAppStore.getState();
  try {
    await requireTypedSaved();
    await edit(tx('拆成子卡片'), (overlay) => {
      // Another window may have split off an earlier one meanwhile.
      const now = followPart(card.parts ?? [], index, overlay.card(cardKey(card))?.parts ?? []);
      splitPart(overlay, map, node, now ?? -1);
    });
  } catch (error) {
    showToast(cleanErrorText(error));
  }
}

let tagChanges = 0;

export const changeTags = (key: string, change: (tags: string[]) => string[]): Promise<void> =>
  keepSaving(`${key} tags ${++tagChanges}`, {
    text: () => change([]).join(' '),
    save: () =>
      changeCard(key, tx('修改标签'), (card) => {
        const tags = change(card.tags);
        return tags === card.tags ? card : { ...card, tags };
      }),
  });
