/*
 * Turns cards into text, a label and base64 pictures. `cardAttachment` names the pictures wanted;
 * those that fail to load are handed back to it, and it chooses again until a pass finds no new
 * failure.
 */
import { cardAttachment } from '@lumivane/ai/reading-tools';
import type { Card } from '@lumivane/core/formats';
import type { Vault } from '@lumivane/core/library';
import { toBase64 } from '../../../library/cards/index.ts';
import type { ImageData } from '../../chat/index.ts';

const MOST_PASSES = 8;

/** Cards as prompt context with their pictures. One that can't be read is marked in the text and frees its place. */
export async function loadCardAttachment(library: Pick<Vault, 'readAsset'>, cards: readonly Card[]) {
  const read = new Map<string, ImageData>();
  const missing = new Set<string>();
  let attachment = cardAttachment(cards);
  for (let pass = 0; pass < MOST_PASSES; pass++) {
    const missingBefore = missing.size;
    for (const { set, path } of attachment.images) {
      const id = `${set}/${path}`;
      if (read.has(id)) continue;
      const bytes = await library.readAsset(set, path).catch(() => null);
      if (bytes) read.set(id, { data: toBase64(bytes), mimeType: /\.jpe?g$/i.test(path) ? 'image/jpeg' : 'image/png' });
      else missing.add(id);
    }
    // If one of three pictures fails, the next pass may name another in its place. Once that
    // loads, `missing` has not grown and the choice stands.
    if (missing.size === missingBefore) break;
    attachment = cardAttachment(cards, missing);
  }
  const { text, label, images } = attachment;
  return { text, label, images: images.flatMap(({ set, path }) => read.get(`${set}/${path}`) ?? []) };
}
