/*
 * Paints an editor's ruler in one pass: background, loop strip, grid lines with bar numbers,
 * bottom edge and a focus bar. Later steps lie over earlier ones, so their order matters.
 * Positions are CSS pixels, and the painter's density serves to get lines one device pixel wide.
 */
import { type BarMap, barAt, type GridLine, gridLines, type TimelineView } from '@lumivane/core/music';
import type { CanvasPainter, CanvasPalette } from '../canvas/index.ts';

/**
 * Filled anew by each paint to spare allocations. Only the first count entries belong to the
 * current one.
 */
const lines: GridLine[] = [];

/** The ruler of an editor below the lanes. */
export const EDITOR_RULER = { h: 24, loopY: 2, loopH: 7 };

/** The number of the bar that fills the view, where none of its lines has one. */
export function barInView(view: TimelineView, map: BarMap, shown: readonly GridLine[], count: number): string {
  for (let at = 0; at < count; at++) if (shown[at].label) return '';
  return String(barAt(map, Math.max(0, view.originTick)).bar);
}

export interface RulerScene {
  view: TimelineView;
  map: BarMap;
  pal: CanvasPalette;
  loop: readonly [number, number] | null;
  loopOn: boolean;
  /** The editor has the keyboard. */
  focus: boolean;
}

export function paintRuler({ context, width, density }: CanvasPainter, scene: RulerScene): void {
  const { view, map, pal, loop, loopOn } = scene;
  const xOf = (tick: number) => (tick - view.originTick) * view.pxPerTick;
  const { h, loopY, loopH } = EDITOR_RULER;
  const hair = 1 / density;
  context.fillStyle = pal.bg;
  context.fillRect(0, 0, width, h);
  if (loop) {
    const from = Math.max(-8, xOf(loop[0]));
    const to = Math.min(width + 8, xOf(loop[1]));
    context.fillStyle = loopOn ? pal.accent : pal.dim;
    // A loop left of the view, ending at -50, gives from = -8 and to = -50, so nothing is drawn.
    if (to > from) context.fillRect(from, loopY, to - from, loopH);
  }
  context.font = `11px ${pal.font}`;
  context.textBaseline = 'middle';
  const count = gridLines(view, map, lines);
  // With a height of 24, bar lines start at 9, right below the loop strip, beats at 18 and
  // divisions at 21.
  const tops = { bar: loopY + loopH, beat: h - 6, div: h - 3 };
  for (let at = 0; at < count; at++) {
    const { tick, kind, bar, label } = lines[at];
    // Snaps to device pixels: at density 2, 10.3 becomes 10.5.
    const x = Math.round(xOf(tick) * density) / density;
    context.fillStyle = pal.gridBar;
    context.fillRect(x, tops[kind], hair, h - tops[kind]);
    if (!label) continue;
    context.fillStyle = pal.dim;
    context.fillText(String(bar), x + 4, h - 7);
  }
  context.fillStyle = pal.dim;
  context.fillText(barInView(view, map, lines, count), 4, h - 7);
  context.fillStyle = pal.rowLine;
  context.fillRect(0, h - hair, width, hair);
  if (!scene.focus) return;
  context.fillStyle = pal.accent;
  context.fillRect(0, h - 2, width, 2);
}
