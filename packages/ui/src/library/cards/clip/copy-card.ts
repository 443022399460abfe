import { type Card, type CardOrigin, type CardPart, cardKey, wordsOf } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { createCard, type EditOverlay, VaultError } from '@lumivane/core/library';

function originOf({ set, source, anchor, origin }: Card): CardOrigin | undefined {
  return origin ?? (source === undefined ? undefined : { set, source, ...(anchor && { anchor }) });
}

/**
 * Makes an independent copy of a card and gives its key. In another set it loses its place in the source, and remembers
 * where that was. `renames` gives the new paths of pictures that were copied along.
 */
export function copyCardInto(
  overlay: EditOverlay,
  key: string,
  set: string,
  renames: Readonly<Record<string, string>> = {},
): string {
  const card = overlay.card(key);
  if (!card) throw new VaultError(tx('要复制的卡片不在了'));
  const stays = card.set === set;
  const renamed = (image: string | undefined) => (image === undefined ? undefined : (renames[image] ?? image));
  const copyPart = (part: CardPart): CardPart => {
    const { excerpt, image } = part;
    const kept = stays ? part : { ...(excerpt !== undefined && { excerpt }) };
    return { ...kept, ...(image !== undefined && { image: renamed(image) }) };
  };
  const { kind, color, tags, image, parts } = card;
  const made = createCard(overlay, {
    set,
    kind,
    ...wordsOf(card),
    color,
    tags: [...tags],
    image: renamed(image),
    parts: parts?.map(copyPart),
    ...(stays && { source: card.source, anchor: card.anchor }),
  });
  const origin = stays ? card.origin : originOf(card);
  if (origin) overlay.putCard({ ...made, origin });
  return cardKey(made);
}
