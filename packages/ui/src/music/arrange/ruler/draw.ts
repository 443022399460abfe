/*
 * Paints the ruler's canvas from one scene, back to front: background, loop, bar numbers, grid,
 * sections, row lines and the focus line. Ticks become x positions through xOf, while heights come
 * from the layout, which also places the editable rows over the canvas. The buffers for grid lines
 * are shared by all calls, so what is valid in them is told by the counts of the current call, not
 * by their length.
 */
import { type BarMap, type GridLine, gridDensity, gridLines, type TimelineView } from '@lumivane/core/music';
import type { CanvasPainter, CanvasPalette } from '../../canvas/index.ts';
import { barInView } from '../../ruler/index.ts';
import { xOf } from '../lanes/scene.ts';

/** The rows of the ruler, in CSS pixels. Marks that can be edited lie over the canvas, in rows of their own. */
export const RULER_LAYOUT = {
  h: 98,
  loopY: 2,
  loopH: 8,
  numY: 11,
  numH: 17,
  tempoY: 29,
  meterY: 46,
  chordY: 63,
  secY: 80,
  secH: 16,
};

export interface RulerScene {
  v: TimelineView;
  pal: CanvasPalette;
  layout: typeof RULER_LAYOUT;
  loop: readonly [number, number] | null;
  loopOn: boolean;
  barMap: BarMap;
  sections?: readonly { startTick: number; endTick: number; type: string }[];
  sectionLabel?: (type: string) => string;
  focus: boolean;
}

const lines: GridLine[] = [];
/**
 * Typed arrays can't grow, so drawRuler replaces these when a view has more lines than they hold.
 */
const xs = { bar: new Float32Array(64), beat: new Float32Array(64), div: new Float32Array(64) };

/** A slot of the tracks' colours for each type of section. */
const SECTION_SLOTS: Record<string, number> = {
  intro: 4,
  verse: 0,
  prechorus: 3,
  chorus: 2,
  bridge: 5,
  solo: 7,
  break: 8,
  outro: 4,
};

export function drawRuler({ context, density }: CanvasPainter, scene: RulerScene): void {
  const { v, pal, layout, loop, loopOn, barMap, sections = [], sectionLabel, focus } = scene;
  const { width } = v;
  // One device pixel in CSS pixels: 0.5 at density 2.
  const line = 1 / density;
  context.clearRect(0, 0, width, layout.h);
  context.fillStyle = pal.rulerBg;
  context.fillRect(0, 0, width, layout.h);
  const rounded = (color: string, left: number, top: number, wide: number, high: number) => {
    context.fillStyle = color;
    context.beginPath();
    context.roundRect(left, top, wide, high, 3);
    context.fill();
  };

  if (loop) {
    const [start, end] = loop.map((tick) => xOf(v, tick));
    // Cut a little outside the view, so that the rounded corners of a cut end stay out of sight. A
    // loop from -500 to 200 is drawn from -8, 208 wide.
    const from = Math.max(-8, start);
    const to = Math.min(width + 8, end);
    if (end > 0 && start < width) rounded(loopOn ? pal.accent : pal.dim, from, layout.loopY, to - from, layout.loopH);
  }

  const count = gridLines(v, barMap, lines, gridDensity(v, barMap));
  // The three have equal lengths, so one check is enough. Each is made to hold all lines, in case
  // they are of one kind; a write past the end would be lost silently.
  if (xs.bar.length < count) for (const kind of ['bar', 'beat', 'div'] as const) xs[kind] = new Float32Array(count * 2);
  const counts = { bar: 0, beat: 0, div: 0 };
  context.font = `11px ${pal.font}`;
  context.textBaseline = 'middle';
  context.fillStyle = pal.dim;
  for (let index = 0; index < count; index++) {
    const { tick, kind, bar, label } = lines[index];
    const x = xOf(v, tick);
    xs[kind][counts[kind]++] = x;
    if (label) context.fillText(String(bar), x + 4, layout.numY + 8);
  }
  context.fillText(barInView(v, barMap, lines, count), 4, layout.numY + 8);
  const bottom = layout.numY + layout.numH;
  const marks = [
    ['bar', layout.numY + 1],
    ['beat', bottom - 6],
    ['div', bottom - 3],
  ] as const;
  context.fillStyle = pal.gridBar;
  // Rounded to whole device pixels to keep the lines sharp: at density 2, x 10.3 becomes 21 / 2 =
  // 10.5.
  for (const [kind, top] of marks)
    for (let index = 0; index < counts[kind]; index++)
      context.fillRect(Math.round(xs[kind][index] * density) / density, top, line, bottom - top);

  context.font = `10px ${pal.font}`;
  for (const { startTick, endTick, type } of layout.secH > 0 ? sections : []) {
    const start = xOf(v, startTick);
    const end = xOf(v, endTick);
    if (end < 0 || start > width) continue;
    const from = Math.max(-8, start);
    const to = Math.min(width + 8, end);
    // A type without a slot of its own gets slot 8, as a break does.
    const slot = pal.slots[SECTION_SLOTS[type] ?? 8];
    rounded(slot.fill, from + 0.5, layout.secY, Math.max(1, to - from - 1), layout.secH);
    // The name stays in view when the section starts left of it: with start at -200 it stands at
    // 5. With 30 pixels or less remaining it is left out.
    const left = Math.max(start, 0) + 5;
    if (end - left <= 30) continue;
    context.save();
    context.beginPath();
    context.rect(from, layout.secY, to - from - 5, layout.secH);
    context.clip();
    context.fillStyle = slot.text;
    context.fillText(sectionLabel?.(type) ?? type, left, layout.secY + layout.secH / 2 + 0.5);
    context.restore();
  }

  context.fillStyle = pal.rowLine;
  for (const y of [layout.tempoY, layout.meterY, layout.chordY, layout.secY]) context.fillRect(0, y - 1, width, line);
  context.fillRect(0, layout.h - line, width, line);
  if (!focus) return;
  context.fillStyle = pal.accent;
  context.fillRect(0, layout.h - 2, width, 2);
}
