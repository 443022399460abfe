/*
 * Paints the sung notes of a BlobScene and the pitch names beside them. paintBlobs works from back
 * to front: grid, loop region, pitched notes, curves, bottom strip, selection box, so the order of
 * the steps decides what covers what. Places come from the geometry helpers that hit testing uses
 * too. The steps share one canvas context, so a step that lowers globalAlpha has to bring it back
 * to 1 before the next one draws.
 */
import { type GridLine, gridLines, pitchName } from '@lumivane/core/music';
import type { CanvasPainter, CanvasPalette } from '../canvas/index.ts';
import type { BlobView } from '../state/index.ts';
import { type BlobScene, blobBox, centsAtY, PITCHES, STRIP_HEIGHT, traceCurve, yOfCents } from './geometry.ts';

/**
 * Pitch classes counted from C as 0.
 */
const BLACK_KEYS = new Set([1, 3, 6, 8, 10]);
/**
 * The second remainder keeps negative pitches within 0 to 11: -2 becomes 10.
 */
const isBlack = (pitch: number) => BLACK_KEYS.has(((pitch % 12) + 12) % 12);
/**
 * Kept between paints and handed to gridLines again; only the first `count` entries belong to the
 * current paint.
 */
const lines: GridLine[] = [];

/**
 * Goes from the top down with a spare row at each end, within 0 to 127. The range covers the full
 * height, strip included, so callers must paint the strip after the rows.
 */
function* seenPitches({ rows, height }: BlobScene): Generator<[pitch: number, top: number]> {
  const highest = Math.min(PITCHES - 1, Math.round(centsAtY(rows, 0) / 100) + 1);
  const lowest = Math.max(0, Math.round(centsAtY(rows, height) / 100) - 1);
  for (let pitch = highest; pitch >= lowest; pitch--) yield [pitch, yOfCents(rows, pitch * 100) - rows.keyH / 2];
}

function paintGrid({ context, width, height, density }: CanvasPainter, scene: BlobScene, pal: CanvasPalette): void {
  const { view, rows, clock } = scene;
  // One device pixel in canvas units: 0.5 at density 2.
  const hair = 1 / density;
  context.fillStyle = pal.bg;
  context.fillRect(0, 0, width, height);
  for (const [pitch, top] of seenPitches(scene)) {
    context.fillStyle = isBlack(pitch) ? pal.rowBlack : pal.gridDiv;
    // Black rows are filled. A hairline is needed only below C and F, since these have another
    // white row beneath them; elsewhere a black row already parts the white ones.
    if (isBlack(pitch)) context.fillRect(0, top, width, rows.keyH);
    else if (pitch % 12 === 0 || pitch % 12 === 5) context.fillRect(0, top + rows.keyH - hair, width, hair);
  }
  const count = gridLines(view, clock.map, lines);
  const colors = { bar: pal.gridBar, beat: pal.gridBeat, div: pal.gridDiv };
  for (let at = 0; at < count; at++) {
    const { tick, kind } = lines[at];
    context.fillStyle = colors[kind];
    // Rounded to whole device pixels, or a line this thin would blur across two.
    context.fillRect(
      Math.round((tick - view.originTick) * view.pxPerTick * density) / density,
      0,
      hair,
      height - STRIP_HEIGHT,
    );
  }
}

export interface BlobLook {
  pal: CanvasPalette;
  slot: CanvasPalette['slots'][number];
  selected: ReadonlySet<string>;
  box: { x0: number; y0: number; x1: number; y1: number } | null;
  /** The loop region, in ticks. */
  loop: readonly [number, number] | null;
}

/** The notes as they are sung, and the pitch that was measured. */
export function paintBlobs(
  painter: CanvasPainter,
  scene: BlobScene,
  { step, pitch, edited }: Pick<BlobView, 'step' | 'pitch' | 'edited'>,
  { pal, slot, selected, box, loop }: BlobLook,
): void {
  const { context, width, height } = painter;
  const { view } = scene;
  paintGrid(painter, scene, pal);
  if (loop) {
    const [from, to] = loop.map((tick) => (tick - view.originTick) * view.pxPerTick);
    context.globalAlpha = 0.08;
    context.fillStyle = pal.accent;
    context.fillRect(from, 0, to - from, height);
    context.globalAlpha = 1;
  }
  const pitchedHeight = height - STRIP_HEIGHT;
  // The clip keeps notes and curves out of the strip; restore() lifts it before the strip is
  // painted.
  context.save();
  context.beginPath();
  context.rect(0, 0, width, pitchedHeight);
  context.clip();
  for (const blob of scene.blobs) {
    const { x, y, w, h } = blobBox(scene, blob);
    // Notes without a pitch wait for the second loop, outside the clip.
    if (!scene.centers.has(blob.id) || x > width || x + w < 0) continue;
    const isOn = selected.has(blob.id);
    context.beginPath();
    // One pixel is taken off above and below, so notes on neighbouring rows stay apart. The radius
    // shrinks with small boxes.
    context.roundRect(x, y + 1, w, h - 2, Math.min(4, h / 3, w / 2));
    context.fillStyle = isOn ? slot.edge : slot.fill;
    // Only the fill of a selected note is translucent, which leaves the grid visible; the outline
    // is drawn at full strength.
    context.globalAlpha = isOn ? 0.55 : 1;
    context.fill();
    context.globalAlpha = 1;
    context.strokeStyle = isOn ? pal.text : slot.edge;
    context.lineWidth = 1;
    context.stroke();
  }
  // Takes the scene as a parameter, so that the measured curve can be traced without the pending
  // move.
  const trace = (series: readonly number[], color: string, from: BlobScene) => {
    context.strokeStyle = color;
    context.lineWidth = 1.5;
    context.beginPath();
    traceCurve(context, series, step, from);
    context.stroke();
  };
  // What the voice sang stays in sight behind what was made of it.
  if (edited || scene.moved) trace(pitch, pal.dim, { ...scene, moved: null });
  // Comes last, to lie over the dim measured curve.
  trace(edited ?? pitch, pal.text, scene);
  context.restore();

  context.fillStyle = pal.rowAlt;
  context.fillRect(0, pitchedHeight, width, STRIP_HEIGHT);
  for (const blob of scene.blobs) {
    if (scene.centers.has(blob.id)) continue;
    const { x, y, w, h } = blobBox(scene, blob);
    context.fillStyle = selected.has(blob.id) ? pal.accent : pal.dim;
    context.globalAlpha = blob.kind === 'sibilant' ? 0.8 : 0.4;
    context.fillRect(x, y, w, h);
  }
  context.globalAlpha = 1;
  if (!box) return;
  // The corners depend on the direction of the drag, so they are sorted into a top left corner and
  // a size.
  const place = [
    Math.min(box.x0, box.x1),
    Math.min(box.y0, box.y1),
    Math.abs(box.x1 - box.x0),
    Math.abs(box.y1 - box.y0),
  ] as const;
  context.fillStyle = pal.selection;
  context.fillRect(...place);
  context.strokeStyle = pal.accent;
  context.lineWidth = 1;
  context.strokeRect(...place);
}

/** The names of the pitches. */
export function drawNames({ context, width, height, density }: CanvasPainter, scene: BlobScene, pal: CanvasPalette) {
  const { keyH } = scene.rows;
  context.fillStyle = pal.bg;
  context.fillRect(0, 0, width, height);
  context.font = `10px ${pal.font}`;
  context.textAlign = 'right';
  context.textBaseline = 'middle';
  for (const [pitch, top] of seenPitches(scene)) {
    if (isBlack(pitch)) {
      context.fillStyle = pal.rowBlack;
      context.fillRect(0, top, width, keyH);
    } else if (pitch % 12 === 0 || keyH >= 12) {
      // C is named at any zoom, the other white keys only from 12 pixels of row height, where the
      // 10px text has room.
      context.fillStyle = pitch % 12 === 0 ? pal.text : pal.dim;
      context.fillText(pitchName(pitch), width - 4, top + keyH / 2);
    }
  }
  // Covers the rows that reach into the strip.
  context.fillStyle = pal.rowAlt;
  context.fillRect(0, height - STRIP_HEIGHT, width, STRIP_HEIGHT);
  context.fillStyle = pal.rowLine;
  context.fillRect(width - 1 / density, 0, 1 / density, height);
}
