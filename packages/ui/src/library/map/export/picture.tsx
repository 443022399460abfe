/*
 * Draws a map's unfolded cards for a PDF, with the lines between them. Cards are rendered in
 * batches on a stage, finished and measured there, and kept as copies. Only when every height is
 * known does `arrange` place them; then the lines are drawn and the copies set on top at their
 * positions. Heights and copies are both kept by node id, which ties the two stages together.
 */
import type { MapNode, MindMap } from '@lumivane/core/formats';
import type { ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { assetUrl, useAppStore } from '../../../frame/app/index.ts';
import { loadTypesetter } from '../../../kit/typeset/index.ts';
import { finishMarkdown } from '../../../text/markdown/index.ts';
import { exportMapPdf, resolveImages } from '../../exporting/index.ts';
import { CardFace, ownColor } from '../card/CardFace.tsx';
import { estimateCardSize } from '../layout/estimate.ts';
import { arrange } from '../scene/arrangement.ts';
import { linePath } from '../scene/lines.ts';
import { citationsOf } from './citation.ts';

/**
 * With 50 nodes the batches hold 24, 24 and 2, and progress is reported before each.
 */
const AT_ONCE = 24;

/** A copy of what React makes of the content on the stage, once `settle` has done its work on it. */
export async function drawn(stage: HTMLElement, content: ReactNode, settle?: (place: HTMLElement) => Promise<void>) {
  const place = stage.appendChild(document.createElement('div'));
  const root = createRoot(place);
  try {
    // React would otherwise render later, and `settle` would find an empty place.
    flushSync(() => root.render(content));
    await settle?.(place);
    // The copy is made before `finally` unmounts the root, which empties the place. The cleanup
    // also runs when `settle` fails.
    return place.cloneNode(true) as HTMLElement;
  } finally {
    root.unmount();
    place.remove();
  }
}

/**
 * A folded node is still listed itself; only what hangs under it is left out.
 */
const unfolded = (node: MapNode): MapNode[] => [node, ...(node.collapsed ? [] : node.children.flatMap(unfolded))];

const ignore = () => {};

/** Exports the unfolded cards of a map in their places. `width` is that of cards without one of their own. */
export const exportTreePicture = (map: MindMap, width: number, banded: boolean): Promise<void> =>
  exportMapPdf(map.title, async (stage, job) => {
    const { vault } = useAppStore.getState();
    const cardOf = (node: MapNode) => vault?.card(node.card);
    // A node's own width comes first, then the common one; a node whose card can't be found gets
    // the estimate for no card.
    const widthOf = (node: MapNode) => node.w ?? (cardOf(node) ? width : estimateCardSize(null, 0).w);
    const nodes = [map.root, ...(map.floats ?? [])].flatMap(unfolded);
    const heights = new Map<string, number>();
    const boxes = new Map<string, HTMLElement>();
    await loadTypesetter();

    for (let at = 0; at < nodes.length; at += AT_ONCE) {
      await job.progress(at, nodes.length);
      const batch = nodes.slice(at, at + AT_ONCE);
      const pictures = batch
        .flatMap((node) => cardOf(node) ?? [])
        .flatMap((card) => [card, ...(card.parts ?? [])].map(({ image }) => image && assetUrl(card.set, image)));
      await Promise.all(pictures);
      const sources = await Promise.all(
        batch.map(async (node) => {
          const card = cardOf(node);
          // Parts of a card often share a source. Each is shown once, which also keeps the React
          // keys below distinct, and empty citations are dropped.
          return card ? [...new Set(await citationsOf(card))].filter(Boolean) : [];
        }),
      );
      const faces = batch.map((node, index) => (
        <div key={node.node} className="map-node" style={{ ...ownColor(cardOf(node)?.color), width: widthOf(node) }}>
          <div className="map-box printed" style={{ minHeight: node.h }}>
            <CardFace card={cardOf(node)} root={node === map.root} />
            {sources[index]!.map((source) => (
              <div key={source} className="map-source">
                {source}
              </div>
            ))}
          </div>
        </div>
      ));
      const copy = await drawn(stage, faces, async (place) => {
        // One element for each node of the batch, in the same order, so an index stands for both.
        const elements = [...place.children] as HTMLElement[];
        // Pictures, formulas, frames, fonts and shrinking can all change a card's height, so they
        // come before it is read.
        await Promise.all(batch.map((node, index) => resolveImages(cardOf(node)?.set ?? map.set, elements[index]!)));
        await finishMarkdown(place);
        await Promise.all([...place.querySelectorAll<HTMLImageElement>('.card-picture img')].map(fitFrame));
        // Laying out asks for the fonts that the measures depend on.
        place.getBoundingClientRect();
        await document.fonts.ready;
        fitWide(place);
        // Heights have to be read on the stage: the copy that `drawn` returns is attached to
        // nothing and would measure 0.
        for (const [index, { node }] of batch.entries()) heights.set(node, elements[index]!.offsetHeight);
      });
      for (const [index, { node }] of batch.entries()) boxes.set(node, copy.children[index] as HTMLElement);
    }

    // Uses the measured heights, as the printed cards also hold sources and may be taller than on
    // the screen.
    const placed = arrange(map, (node) => ({ w: widthOf(node), h: heights.get(node.node) ?? 0 }), banded);
    // Nodes without a parent, the root and the free ones, get no line; lines that start at such a
    // node are marked `first`.
    const lines = placed.nodes.map(({ id, parent, box }) => {
      const from = parent === null ? undefined : placed.byId.get(parent);
      return (
        from && <path key={id} className={from.parent === null ? 'line first' : 'line'} d={linePath(from.box, box)} />
      );
    });
    // The copied place, with the lines already in it, becomes the container to which the cards are
    // added.
    const viewport = await drawn(
      stage,
      <svg className="map-lines" aria-hidden="true">
        {lines}
      </svg>,
    );
    viewport.className = 'map-world';
    viewport.dataset.detail = 'cards';
    for (const { id, box } of placed.nodes) {
      const element = viewport.appendChild(boxes.get(id)!);
      // Whole pixels, since the arrangement may give fractions.
      element.style.transform = `translate(${Math.round(box.x)}px, ${Math.round(box.y)}px)`;
    }
    const { x, y, w, h } = placed.bounds;
    return { viewport, bounds: { x, y, width: w, height: h } };
  });

/** Makes formulas and tables that still scroll on the screen as small as it takes. */
function fitWide(place: HTMLElement): void {
  for (const element of place.querySelectorAll<HTMLElement>('.katex-display, .md-table-wrap')) {
    // A formula 400 px wide in a room of 300 gets a zoom of 0.750; one that fits has a share of 1
    // and is left alone.
    const share = element.clientWidth / element.scrollWidth;
    if (share < 1) element.style.setProperty('zoom', share.toFixed(3));
  }
}

/** Gives a picture's frame its shape now; the card itself does so only some time after loading. */
async function fitFrame(image: HTMLImageElement): Promise<void> {
  // A picture that can't be decoded must not stop the export; with a natural width of 0 its frame
  // stays as it is.
  await image.decode().catch(ignore);
  const { naturalWidth, naturalHeight, parentElement } = image;
  if (naturalWidth && parentElement) parentElement.style.aspectRatio = `${naturalWidth} / ${naturalHeight}`;
}
