import type { Card, CardAnchor } from '@lumivane/core/formats';
import { useAppStore } from '../../frame/app/index.ts';

export interface AnchoredCard {
  card: Card;
  anchor: CardAnchor;
  excerpt: string;
  hasImage: boolean;
  color?: string;
  /** The file has changed, and these words are no longer in it. */
  isGone?: boolean;
}

/** The cards that were made from a source, once for each of their excerpts in it. */
export async function anchoredCards(set: string, path: string): Promise<AnchoredCard[]> {
  const { vault } = useAppStore.getState();
  await vault?.read(set);
  return [...(vault?.cards.values() ?? [])]
    .filter((card) => card.set === set)
    .flatMap((card) =>
      [card, ...(card.parts ?? [])].flatMap(({ source, anchor, excerpt = '', image }) =>
        source === path && anchor ? [{ card, anchor, excerpt, hasImage: Boolean(image), color: card.color }] : [],
      ),
    );
}

function textsIn(range: Range): Text[] {
  const root = range.commonAncestorContainer;
  if (root instanceof Text) return [root];
  const texts: Text[] = [];
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) if (range.intersectsNode(walker.currentNode)) texts.push(walker.currentNode as Text);
  return texts;
}

/** Marks a passage of a text that is to be printed, and puts the number of its note behind it. */
export function wrapHighlight(range: Range, color: string, note?: number): void {
  const { startContainer, startOffset, endContainer, endOffset } = range;
  let last: HTMLElement | undefined;
  for (const text of textsIn(range)) {
    const from = text === startContainer ? startOffset : 0;
    const to = text === endContainer ? endOffset : text.length;
    if (to <= from) continue;
    if (to < text.length) text.splitText(to);
    const inside = from > 0 ? text.splitText(from) : text;
    last = Object.assign(document.createElement('mark'), { className: 'annot' });
    last.style.backgroundColor = color;
    inside.replaceWith(last);
    last.append(inside);
  }
  if (note === undefined) return;
  last?.after(Object.assign(document.createElement('sup'), { className: 'annot-ref', textContent: `[${note}]` }));
}
