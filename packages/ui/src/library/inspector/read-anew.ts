/*
 * Reads the text of a PDF excerpt again from its picture. `ocrPdfExcerpt` checks the card and
 * gives `ocrCard` a function that renders the place, along with the present excerpt and the way to
 * store the new one.
 */
import type { Card } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { VaultError } from '@lumivane/core/library';
import { useAppStore } from '../../frame/app/index.ts';
import { ocrCard } from '../cards/index.ts';
import { closePdf, currentAnchor, openPdf, renderPageRegion, stitchCrops } from '../pdf/index.ts';
import { sourcePasswords } from '../reading/index.ts';

async function renderAnchor({ set, source, anchor, excerpt }: Card): Promise<Uint8Array> {
  const bytes = source && (await useAppStore.getState().vault?.readSource(set, source));
  if (!source || !bytes || anchor?.type !== 'pdf') throw new VaultError(tx('找不到原文文件'));
  const opened = await openPdf(bytes, { password: sourcePasswords.answer(set, source) });
  try {
    // The place is sought again with the excerpt's text, since the file may have changed since the
    // cut.
    const place = await currentAnchor(opened, anchor, excerpt);
    if (!place) throw new VaultError(tx('文件改过了，里面找不到这段摘录'));
    // One crop per rectangle, in order, over the further pages in `more` too; several are stitched
    // into one picture.
    const crops: Uint8Array[] = [];
    for (const { page, rects } of [place, ...(place.more ?? [])])
      for (const rect of rects) crops.push(await renderPageRegion(opened, page, rect));
    return crops.length === 1 ? (crops[0] as Uint8Array) : await stitchCrops(crops);
  } finally {
    // Closes the document also when the search or the rendering throws.
    await closePdf(opened);
  }
}

/** Replaces the text of a PDF excerpt by what the model service reads at its place. */
export async function ocrPdfExcerpt(key: string): Promise<void> {
  const card = useAppStore.getState().vault?.card(key);
  if (!card?.source || card.anchor?.type !== 'pdf') return;
  await ocrCard(
    key,
    () => renderAnchor(card),
    card.excerpt ?? '',
    (excerpt) => ({ excerpt }),
    tx('摘录保持不变'),
  );
}
