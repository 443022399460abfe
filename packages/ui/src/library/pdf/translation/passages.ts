import type { AnalysedPage } from '../analysis/analyse-page.ts';
import type { Block } from '../analysis/blocks.ts';
import { leftOf, rightOf } from '../analysis/items.ts';
import { share } from '../document/line-gaps.ts';
import type { Translated } from '../state/translation.ts';

/** A block of a page, and where its translation goes. All in shares of the page. */
export interface Passage {
  block: Block;
  top: number;
  bottom: number;
  place: Pick<Translated, 'at' | 'y0' | 'fs' | 'x0' | 'x1'>;
}

interface Box {
  x0: number;
  x1: number;
  top: number;
  bottom: number;
}

/** How far letters stay inside their line's box, and the room left between them and a band; in ems. */
const INSET = 0.05;
const ROOM = 0.3;
/** A translation gets this share of the page's width, however short its original is. */
const NARROWEST = 0.35;

const sharesWidth = (one: Box, other: Box): boolean => one.x0 < other.x1 && other.x0 < one.x1;

/** Where the page can be cut between a box and what follows in its column, without halving a line of another one. */
function cutBelow(box: Box, lines: Box[], room: number): number | null {
  let y = box.bottom;
  for (const line of lines) {
    if (line.bottom <= y) continue;
    if (line.top >= y) return Math.min(y + room, (y + line.top) / 2);
    // A subscript or a deep letter may reach into the next line of the column.
    const follows = sharesWidth(box, line) && (line.top + line.bottom) / 2 > box.bottom;
    if (follows) return y === box.bottom ? (y + line.top) / 2 : null;
    y = line.bottom;
  }
  return y + room;
}

/**
 * A band runs across the whole page. Where the lines of two columns leave no gap below a block, its translation waits
 * for the end of a later one; and it can replace only text that has nothing beside it.
 */
export function passagesOf({ blocks, width, height }: AnalysedPage): Passage[] {
  const inked = ({ x0, x1, top, bottom, fs }: Box & { fs: number }): Box => ({
    ...{ x0, x1 },
    top: top + INSET * fs,
    bottom: bottom - INSET * fs,
  });
  const linesOf = ({ paras }: Block) => paras.flatMap(({ lines }) => lines.map(inked));
  const lines = blocks.flatMap(linesOf).sort((one, other) => one.top - other.top);
  const boxes = blocks.map(({ paras }): Box => {
    const bottom = inked(paras.at(-1)!).bottom;
    return { x0: leftOf(paras), x1: rightOf(paras), top: Math.min(bottom, inked(paras[0]!).top), bottom };
  });
  const cuts = boxes.map((box, at) => cutBelow(box, lines, ROOM * blocks[at]!.paras[0]!.fs));
  return blocks.map((block, index) => {
    const box = boxes[index]!;
    const { fs } = block.paras[0]!;
    const at = cuts[index] ?? cuts.find((cut, later) => later > index && cut !== null && cut >= box.bottom) ?? height;
    const own = linesOf(block);
    const between = lines.filter(({ top, bottom }) => bottom > box.top && top < at);
    const isAlone = between.length === own.length && own.every(({ top }) => top >= box.top && top < at);
    const above = Math.max(0, ...lines.map(({ bottom }) => (bottom <= box.top ? bottom : 0)));
    const x1 = share(Math.max(box.x1 / width, Math.min(0.95, box.x0 / width + NARROWEST)));
    const place = {
      at: share(at / height),
      y0:
        isAlone && block.kind !== 'formula'
          ? share(Math.max(box.top - ROOM * fs, (above + box.top) / 2) / height)
          : undefined,
      fs: fs / height,
      x0: share(Math.min(box.x0 / width, x1 - NARROWEST)),
      x1,
    };
    return { block, top: box.top / height, bottom: box.bottom / height, place };
  });
}
