import { type GridLine, gridLines } from '@lumivane/core/music';
import type { CanvasPainter } from '../../canvas/index.ts';
import { rowHeight, rowTop, visibleRows } from '../../state/index.ts';
import { type Scene, xOf } from './scene.ts';

const lines: GridLine[] = [];

/** Background, rows and grid. */
export function paintLaneGrid({ context, width, height, density }: CanvasPainter, scene: Scene): void {
  const { pal, layout, scrollY, v, model } = scene;
  context.fillStyle = pal.bg;
  context.fillRect(0, 0, width, height);
  const { first, last } = visibleRows(layout, scrollY, scrollY + height);
  context.fillStyle = pal.rowAlt;
  for (let row = first; row <= last; row++)
    if (row % 2 === 1) context.fillRect(0, rowTop(layout, row) - scrollY, width, rowHeight(layout, row));

  const count = gridLines(v, model.barMap, lines);
  const line = 1 / density;
  const kinds = [
    ['div', pal.gridDiv],
    ['beat', pal.gridBeat],
    ['bar', pal.gridBar],
  ] as const;
  for (const [kind, color] of kinds) {
    context.fillStyle = color;
    for (let index = 0; index < count; index++) {
      if (lines[index].kind !== kind) continue;
      const x = Math.round(xOf(v, lines[index].tick) * density) / density;
      context.fillRect(x, 0, line, height);
    }
  }
  const end = xOf(v, model.endTick);
  if (end < width) {
    // Past the song's end nothing can be drawn.
    context.fillStyle = pal.gridBeat;
    context.fillRect(Math.max(0, end), 0, width - Math.max(0, end), height);
  }
  context.fillStyle = pal.rowLine;
  for (let row = first; row <= last; row++) context.fillRect(0, rowTop(layout, row + 1) - scrollY - line, width, line);
}
