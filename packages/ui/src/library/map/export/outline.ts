import type { Card, MapNode, MindMap } from '@lumivane/core/formats';
import { decodeWholeAddress } from '@lumivane/core/text';
import { useAppStore } from '../../../frame/app/index.ts';
import { citationsOf } from './citation.ts';

/** A card as an outline shows it: its texts and pictures in their order. */
export interface OutlineEntry {
  depth: number;
  title: string;
  color?: string;
  /** A `source` tells where the piece before it comes from. */
  pieces: ({ text: string; note?: true } | { picture: string } | { source: string })[];
}

export interface OutlineOptions {
  /** Leaves the cards' notes out when false. */
  note?: boolean;
}

const toBase64 = (bytes: Uint8Array): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(new Blob([bytes as Uint8Array<ArrayBuffer>]));
  });

const TYPES: Record<string, string> = {
  jpg: 'jpeg',
  jpeg: 'jpeg',
  svg: 'svg+xml',
  gif: 'gif',
  webp: 'webp',
  avif: 'avif',
};

/** The picture as an address that holds it whole, so that an exported file needs no others. */
async function pictureOf(card: Card, path: string): Promise<string | null> {
  const bytes = await useAppStore.getState().vault?.readAsset(card.set, path);
  if (!bytes) return null;
  const type = TYPES[path.slice(path.lastIndexOf('.') + 1).toLowerCase()] ?? 'png';
  return (await toBase64(bytes)).replace(/^data:[^;,]*/, `data:image/${type}`);
}

/** The pictures that a text shows from its set, by their paths there. */
const PICTURE = /!\[[^\]\n]*\]\((?!\w+:)(?:\.\.?\/)*([^()\s]+)/g;

/** A text, and behind it the pictures that its links would not find outside the library. */
async function textPieces(card: Card, text: string, note?: true): Promise<OutlineEntry['pieces']> {
  if (!text.trim()) return [];
  const paths = Array.from(text.matchAll(PICTURE), ([, path = '']) => decodeWholeAddress(path));
  const pictures = await Promise.all(paths.map((path) => pictureOf(card, path)));
  return [{ text, note }, ...pictures.flatMap((picture) => (picture ? { picture } : []))];
}

async function entryOf(card: Card, depth: number, { note = true }: OutlineOptions): Promise<OutlineEntry> {
  const pieces: OutlineEntry['pieces'] = [];
  const sources = await citationsOf(card);
  for (const [at, { excerpt = '', image }] of [card, ...(card.parts ?? [])].entries()) {
    pieces.push(...(await textPieces(card, excerpt)));
    const picture = image && (await pictureOf(card, image));
    if (picture) pieces.push({ picture });
    if (sources[at]) pieces.push({ source: sources[at] });
  }
  if (note) pieces.push(...(await textPieces(card, card.note, true)));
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
