import type { Card, MapNode, MindMap } from '@lumivane/core/formats';
import { assetUrl, isWholeAddress, useAppStore, writtenAssetUrl } from '../../../frame/app/index.ts';
import { dataAddress } from '../../../kit/platform/index.ts';
import { cardMdToHtml } from '../../../text/markdown/index.ts';
import { citationsOf } from './citation.ts';

export interface OutlineText {
  text: string;
  note?: true;
  /** Those of its pictures that lie in the library, by their addresses as the text has them. */
  pictures?: Map<string, string>;
}

/** A card as an outline shows it: its texts and pictures in their order. */
export interface OutlineEntry {
  depth: number;
  title: string;
  color?: string;
  /** A `source` tells where the piece before it comes from. */
  pieces: (OutlineText | { picture: string } | { source: string })[];
}

export interface OutlineOptions {
  /** Leaves the cards' notes out when false. */
  note?: boolean;
}

/** The picture as an address that holds it whole, so that an exported file needs no others. */
const embedded = async (url: string | null): Promise<string | null> =>
  url ? dataAddress(await (await fetch(url)).blob()) : null;

/** A text, and the pictures of its set that it shows: its links would not find them outside the library. */
async function textPiece(set: string, text: string, note?: true): Promise<OutlineEntry['pieces']> {
  if (!text.trim()) return [];
  const pictures = new Map<string, string>();
  if (/!\[|<img/i.test(text)) {
    const template = document.createElement('template');
    template.innerHTML = cardMdToHtml(text);
    for (const image of template.content.querySelectorAll<HTMLElement>('img[data-src]')) {
      const written = image.dataset.src!;
      const picture = isWholeAddress(written) ? null : await embedded(await writtenAssetUrl(set, written));
      if (picture) pictures.set(written, picture);
    }
  }
  return [{ text, note, pictures }];
}

async function entryOf(card: Card, depth: number, { note = true }: OutlineOptions): Promise<OutlineEntry> {
  const pieces: OutlineEntry['pieces'] = [];
  const sources = await citationsOf(card);
  for (const [at, { excerpt = '', image }] of [card, ...(card.parts ?? [])].entries()) {
    pieces.push(...(await textPiece(card.set, excerpt)));
    const picture = image && (await embedded(await assetUrl(card.set, image)));
    if (picture) pieces.push({ picture });
    if (sources[at]) pieces.push({ source: sources[at] });
  }
  if (note) pieces.push(...(await textPiece(card.set, card.note, true)));
  return { depth, title: card.title ?? '', color: card.color, pieces };
}

/** The map's cards as far as they are unfolded: the tree, then what stands free. */
export async function outlineOf(map: MindMap, options: OutlineOptions = {}): Promise<OutlineEntry[]> {
  const { vault } = useAppStore.getState();
  const entries: OutlineEntry[] = [];
  const add = async (node: MapNode, depth: number): Promise<void> => {
    const card = vault?.card(node.card);
    if (card) entries.push(await entryOf(card, depth, options));
    if (!node.collapsed) for (const child of node.children) await add(child, depth + 1);
  };
  await add(map.root, 0);
  for (const float of map.floats ?? []) await add(float, 1);
  return entries;
}
