/*
 * Paints what lies behind the clips, over the whole canvas or over one row's band. The order of
 * the layers matters: background and stripes, grid lines, the shade past the song's end, then the
 * lines between rows.
 */
import { type GridLine, gridLines } from '@lumivane/core/music';
import type { CanvasPainter } from '../../canvas/index.ts';
import { rowHeight, rowTop, visibleRows } from '../../state/index.ts';
import { type Scene, xOf } from './scene.ts';

/**
 * Filled again by each call, so only the first `count` entries belong to the current one.
 */
const lines: GridLine[] = [];

/** Background, rows and grid, everywhere or behind the clips of one row. */
export function paintLaneGrid({ context, width, height, density }: CanvasPainter, scene: Scene, only?: number): void {
  const { pal, layout, scrollY, v, model, rowH } = scene;
  const topOf = (row: number) => rowTop(layout, row) - scrollY;
  const top = only === undefined ? 0 : topOf(only);
  // One row's band is as high as its clips and leaves out its open lanes.
  const bottom = only === undefined ? height : top + rowH;
  const { first, last } = visibleRows(layout, scrollY + top, scrollY + bottom);
  context.fillStyle = pal.bg;
  context.fillRect(0, top, width, bottom - top);
  context.fillStyle = pal.rowAlt;
  for (let row = first; row <= last; row++)
    if (row % 2 === 1) context.fillRect(0, topOf(row), width, Math.min(rowHeight(layout, row), bottom - topOf(row)));

  const count = gridLines(v, model.barMap, lines);
  // One device pixel.
  const line = 1 / density;
  const kinds = [
    ['div', pal.gridDiv],
    ['beat', pal.gridBeat],
    ['bar', pal.gridBar],
  ] as const;
  // From fine to coarse, so a bar line lies over anything weaker at the same place.
  for (const [kind, color] of kinds) {
    context.fillStyle = color;
    for (let index = 0; index < count; index++) {
      if (lines[index].kind !== kind) continue;
      // Set on whole device pixels to stay sharp: at density 2, 10.3 becomes 10.5.
      const x = Math.round(xOf(v, lines[index].tick) * density) / density;
      context.fillRect(x, top, line, bottom - top);
    }
  }
  const end = xOf(v, model.endTick);
  if (end < width) {
    // Past the song's end nothing can be drawn.
    context.fillStyle = pal.gridBeat;
    context.fillRect(Math.max(0, end), top, width - Math.max(0, end), bottom - top);
  }
  context.fillStyle = pal.rowLine;
  // A row with open lanes has its line below them, outside the band, so a paint of that row alone
  // skips it.
  for (let row = first; row <= last; row++)
    if (topOf(row + 1) < bottom + 1) context.fillRect(0, topOf(row + 1) - line, width, line);
}
