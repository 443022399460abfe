/*
 * Draws the piano roll in three passes: the grid, the notes with their labels and marks, and an
 * overlay for whatever moves. Notes are first laid out as rectangles of four numbers in buffers
 * that are reused from paint to paint, so each layout has to be filled before the next one
 * overwrites it. During a drag, `lifted` notes are left out of the notes pass and drawn by the
 * overlay. Large groups are then drawn as one cached picture where possible, and filled one by one
 * otherwise.
 */
import { type GridLine, gridLines } from '@lumivane/core/music';
import { type CanvasPainter, contrast } from '../canvas/index.ts';
import { lowerBound, UNPITCHED } from './columns.ts';
import {
  type DragOffsets,
  layoutDragRects,
  layoutNoteRects,
  MIN_NOTE_WIDTH,
  newNoteRects,
  noteWidth,
  pitchAtY,
  rowTop,
  xOf,
} from './geometry.ts';
import { dragOffsets } from './gestures.ts';
import { noteLabel, rapMarksOf, stressOf } from './labels.ts';
import { drawPicture, extentOf, movingPicture } from './moving-notes.ts';
import { BOUNCE_MS, FLASH_MS, type RollScene } from './scene.ts';

type Context = CanvasRenderingContext2D;

const BLACK_KEYS = new Set([1, 3, 6, 8, 10]);
/**
 * The remainder is the place in the octave counted from C: 61 % 12 = 1 is a black key, 60 % 12 = 0
 * is not.
 */
export const isBlackKey = (pitch: number): boolean => pitch >= 0 && BLACK_KEYS.has(pitch % 12);

/** More notes than this are drawn with plain corners, and fewer while they follow the pointer. */
const ROUNDED_NOTES = 300;
const ROUNDED_DRAGGED = 60;
const MIN_NUDGE = 22;

const lines: GridLine[] = [];
const rects = newNoteRects();
/**
 * Four numbers a note, so this holds 256 notes at first. `paintOverlay` enlarges it before
 * anything is laid out in it.
 */
let dragRects = new Float32Array(1024);

/**
 * Takes whichever of the two palette colours stands out more from the fill; the background colour
 * wins a tie.
 */
const textOn = (fill: string, { pal }: RollScene) =>
  contrast(pal.bg, fill) >= contrast(pal.text, fill) ? pal.bg : pal.text;

/**
 * Later layers cover earlier ones: background, black rows, row lines, time lines, dimming, then
 * clip edges. The opaque background also wipes the last frame.
 */
export function paintGrid({ context, width, height, density }: CanvasPainter, scene: RollScene): void {
  const { view, rows, pal, map, rooms, slot } = scene;
  // One device pixel, which is 0.5 units at a density of 2.
  const hair = 1 / density;
  context.fillStyle = pal.bg;
  context.fillRect(0, 0, width, height);
  const lowest = pitchAtY(rows, height);
  for (let pitch = pitchAtY(rows, 0); pitch >= lowest; pitch--) {
    const y = rowTop(rows, pitch);
    if (isBlackKey(pitch) || pitch === UNPITCHED) {
      context.fillStyle = pal.rowBlack;
      context.fillRect(0, y, width, rows.keyH);
    }
    // Lines are drawn only below C and F, where two white keys meet with no black key between
    // them.
    if (pitch % 12 !== 0 && pitch % 12 !== 5) continue;
    context.fillStyle = pitch % 12 === 0 ? pal.gridBeat : pal.gridDiv;
    // Snapped to device pixels so the line stays sharp. With a row ending at 20.3 and a density of
    // 2, the edge rounds to 20.5 and the line fills 20 to 20.5.
    context.fillRect(0, Math.round((y + rows.keyH) * density) / density - hair, width, hair);
  }
  const count = gridLines(view, map, lines);
  for (const [kind, color] of [
    ['div', pal.gridDiv],
    ['beat', pal.gridBeat],
    ['bar', pal.gridBar],
  ] as const) {
    context.fillStyle = color;
    // `lines` is kept between paints, so only the first `count` entries are read. Going through
    // them once for each kind puts bars over beats, and beats over divisions.
    for (let at = 0; at < count; at++) {
      if (lines[at].kind !== kind) continue;
      context.fillRect(Math.round(xOf(view, lines[at].tick) * density) / density, 0, hair, height);
    }
  }
  // Where no clip is, nothing can be written.
  context.fillStyle = pal.dim;
  context.globalAlpha = 0.14;
  // `x` is how far the canvas is dealt with so far. Rooms at 100–300 and 250–500 on a width of 800
  // dim 0–100 and 500–800. This needs the rooms in order of their start; overlaps do no harm.
  let x = 0;
  for (const { first, last } of rooms) {
    const left = xOf(view, first);
    if (left > x) context.fillRect(x, 0, Math.min(left, width) - x, height);
    x = Math.max(x, xOf(view, last));
    if (x >= width) break;
  }
  if (x < width) context.fillRect(x, 0, width - x, height);
  context.globalAlpha = 1;
  context.fillStyle = slot.edge;
  for (const { first, last } of rooms)
    for (const edge of [first, last]) {
      const at = Math.round(xOf(view, edge));
      if (at >= 0 && at <= width) context.fillRect(at, 0, 1, height);
    }
}

/** Fills notes; `inset` leaves an edge of what lies below. */
function fillNotes(
  context: Context,
  color: string,
  notes: Float32Array,
  count: number,
  rounded: boolean,
  inset = 0,
): void {
  context.fillStyle = color;
  if (rounded) context.beginPath();
  for (let at = 0; at < count * 4; at += 4) {
    const x = notes[at] + inset;
    const y = notes[at + 1] + 0.5 + inset;
    // One pixel is left free as a gap to the next note. A note 1.5 wide still counts as 2, but
    // with an inset of 1 nothing remains, so it shows in the outline colour alone.
    const width = Math.max(2, notes[at + 2] - 1) - 2 * inset;
    const height = notes[at + 3] - 1 - 2 * inset;
    if (width <= 0) continue;
    if (rounded) context.roundRect(x, y, width, height, 2.5 - inset);
    else {
      // Whole pixels are filled several times as fast. Both ends are rounded, or notes in a row would flow into one.
      const left = Math.round(x);
      // The right end is rounded by itself: x = 10.4 and width 5.3 give 10 to 16, not 10 plus a
      // rounded width.
      context.fillRect(left, Math.round(y), Math.max(1, Math.round(x + width) - left), height);
    }
  }
  if (rounded) context.fill();
}

/** Selected and dragged notes, with an outline. */
function fillSelected(
  context: Context,
  { pal, slot }: RollScene,
  notes: Float32Array,
  count: number,
  rounded: boolean,
) {
  // The outline is the larger fill in the text colour, of which the inset fill leaves one pixel
  // uncovered.
  fillNotes(context, pal.text, notes, count, rounded);
  fillNotes(context, slot.text, notes, count, rounded, 1);
}

/** Fills the notes that were laid out last. */
function fillGroups(context: Context, scene: RollScene, rounded: boolean): void {
  const { slot } = scene;
  const [selected, locked, spoken, normal] = rects.rects;
  const [selectedN, lockedN, spokenN, normalN] = rects.counts;
  // Selected notes come last to lie on top, and only after the opacity is back at 1, which later
  // drawing relies on too.
  fillNotes(context, slot.edge, normal, normalN, rounded);
  context.globalAlpha = 0.7;
  fillNotes(context, slot.edge, spoken, spokenN, rounded);
  context.globalAlpha = 0.4;
  fillNotes(context, slot.edge, locked, lockedN, rounded);
  context.globalAlpha = 1;
  fillSelected(context, scene, selected, selectedN, rounded);
}

export function paintNotes(painter: CanvasPainter, scene: RollScene): void {
  const { context, width, height } = painter;
  const { cols, view, rows, lifted } = scene;
  const mask = scene.live ?? scene.mask;
  context.clearRect(0, 0, width, height);
  layoutNoteRects(cols, view, rows, mask, lifted, rects);
  // Counted now, because `paintStaying` may lay out other notes in `rects`.
  const total = rects.counts.reduce((sum, count) => sum + count, 0);
  scene.stats.notes = total;
  // Those above and below count too, so that scrolling past them changes nothing.
  const end = lowerBound(cols.tick, view.originTick + view.width / view.pxPerTick);
  // Starts earlier by the longest duration, to catch notes that began before the view and reach
  // into it. With an origin of 1000 and a `maxDur` of 480, the search starts at tick 520.
  const first = lowerBound(cols.tick, view.originTick - cols.maxDur);
  const across = end - lowerBound(cols.tick, view.originTick);
  const rounded = across <= ROUNDED_NOTES && rows.keyH >= 8;
  // The fallback fills the layout made above. That works because `paintStaying` touches `rects`
  // only when it draws a new picture, and then it returns true.
  if (rounded || !paintStaying(painter, scene, first, end)) fillGroups(context, scene, rounded);
  if (scene.isVocal || scene.noteNames.size > 0 || total < ROUNDED_NOTES) paintLabels(context, scene, mask);
  if (cols.rapN > 0) drawRapMarks(context, scene, mask);
}

function paintLabels(context: Context, scene: RollScene, mask: Uint8Array): void {
  const { cols, view, rows, slot, pal, lifted, isVocal } = scene;
  // Indexed by the mask: the first colour is for the normal fill, the second for the fill of
  // selected notes.
  const colors = [textOn(slot.edge, scene), textOn(slot.text, scene)];
  const label = { ...scene, keyH: rows.keyH };
  const to = view.originTick + view.width / view.pxPerTick;
  context.textBaseline = 'middle';
  for (let i = lowerBound(cols.tick, view.originTick - cols.maxDur); i < cols.n && cols.tick[i] < to; i++) {
    const y = rowTop(rows, cols.pitch[i]);
    if (lifted?.[i] || y + rows.keyH <= 0 || y >= rows.height) continue;
    const x = xOf(view, cols.tick[i]);
    const w = noteWidth(view, cols.dur[i]);
    if (x + w < 0) continue;
    const middle = y + rows.keyH / 2 + 0.5;
    context.fillStyle = colors[mask[i] ? 1 : 0];
    if (isVocal) {
      const { text, ext, hyphen, lang, issues, wavy, breath } = noteLabel(label, i, w);
      context.font = `${Math.min(12, rows.keyH - 3)}px ${pal.font}`;
      // A note that starts left of the view keeps its text at the visible edge. The last argument
      // makes the canvas squeeze text that is too wide.
      if (text) context.fillText(text, Math.max(x, 0) + 4, middle, Math.max(4, w - 6));
      if (ext) context.fillRect(x + 3, middle - 0.5, Math.max(2, w - 7), 1);
      if (hyphen) context.fillRect(x + w / 2 - 3, middle - 0.5, 5, 1);
      if (breath && rows.keyH >= 8) context.fillRect(x + w + 1.5, y + 2, 2, rows.keyH - 4);
      // Reckons 12 pixels a character plus 24 to spare, so a text of two characters needs a note
      // wider than 48 for its language to show.
      if (lang && text.length * 12 + 24 < w) {
        context.font = `8px ${pal.font}`;
        context.textAlign = 'right';
        context.fillText(lang, x + w - 4, middle);
        context.textAlign = 'left';
      }
      // Any remark about stress, strong or weak, gives the wave; `wavy` alone covers only the
      // strong ones.
      if (issues.length > 0) paintIssue(context, scene, x, y, w, wavy || issues.some((issue) => stressOf(issue)));
    } else {
      const issues = scene.issuesOf(cols.id[i]);
      if (issues) paintIssue(context, scene, x, y, w, false);
    }
  }
}

/** A mark on a note of which the engine has something to say; a wave for what concerns its stress. */
function paintIssue(context: Context, { pal, rows }: RollScene, x: number, y: number, w: number, wavy: boolean): void {
  const bottom = y + rows.keyH - 1;
  if (!wavy) {
    context.fillStyle = pal.danger;
    context.fillRect(x + w - 5, y + 1, 4, 4);
    return;
  }
  context.strokeStyle = pal.danger;
  context.lineWidth = 1;
  context.beginPath();
  // Steps of two pixels switch between the bottom line and two pixels above it: 0, 2 and 4 give
  // low, high, low. On an empty path the first `lineTo` only sets the starting point.
  for (let at = 0; at <= w - 2; at += 2) context.lineTo(x + at, bottom - (at % 4 ? 2 : 0));
  context.stroke();
}

/** Stress, place in the pattern and nudge of spoken notes. */
export function drawRapMarks(context: Context, scene: RollScene, mask: Uint8Array): void {
  const { cols, view, rows, slot, pal, lifted } = scene;
  const colors = [textOn(slot.edge, scene), textOn(slot.text, scene)];
  const to = view.originTick + view.width / view.pxPerTick;
  for (let i = lowerBound(cols.tick, view.originTick - cols.maxDur); i < cols.n && cols.tick[i] < to; i++) {
    const y = rowTop(rows, cols.pitch[i]);
    const marks = rapMarksOf(cols, i);
    if (!marks || lifted?.[i] || y + rows.keyH <= 0 || y >= rows.height) continue;
    const { stress, slot: slotTicks, nudge } = marks;
    const x = xOf(view, cols.tick[i]);
    const w = noteWidth(view, cols.dur[i]);
    context.fillStyle = colors[mask[i] ? 1 : 0];
    if (stress >= 1 && w >= 4) context.fillRect(x + 1, y + 1, w - 2, stress >= 2 ? 3 : 1.5);
    // The slot is the nudge reversed, so the mark stands where the note would be without it: a
    // note at tick 490 with a nudge of 10 is marked at 480.
    if (slotTicks !== null && rows.keyH >= 8)
      context.fillRect(Math.round(xOf(view, cols.tick[i] + slotTicks)), y + rows.keyH - 4, 1.5, 4);
    // Only the number is skipped here; the marks above need less room and are already drawn.
    if (nudge === 0 || w < MIN_NUDGE || rows.keyH < 12) continue;
    context.font = `9px ${pal.font}`;
    context.textAlign = 'right';
    context.textBaseline = 'alphabetic';
    context.fillText(`${nudge > 0 ? '+' : '\u2212'}${Math.abs(nudge)}`, x + w - 3, y + rows.keyH - 2);
    context.textAlign = 'left';
  }
}

/**
 * Fast at first, then slowing: half of the time gives 1 - 0.5³ = 0.875 of the way.
 */
const easeOut = (share: number) => 1 - (1 - share) ** 3;

/**
 * Covers each part of the scene that can make `paintOverlay` draw. Anything new drawn there has to
 * be added here.
 */
export const isOverlayBlank = ({ gesture, bounce, flashes, stepAt }: RollScene): boolean =>
  !gesture && !bounce && flashes.length === 0 && stepAt === null;

/** Paints many dragged notes as one picture, and tells whether it could. */
function paintTogether(painter: CanvasPainter, scene: RollScene, { dStart, dPitch }: DragOffsets): boolean {
  const { cols, view, rows, dragged, pal, slot } = scene;
  if (dragged.length <= ROUNDED_DRAGGED) return false;
  const { highest, lowest, last } = extentOf(cols, dragged);
  if (lowest === UNPITCHED) return false;
  const { keyH } = rows;
  // Takes the first dragged note for the earliest, as the picture's left edge is derived from it.
  const firstTick = cols.tick[dragged[0]];
  // Each note is rounded as where it lay: the press would shift some by a pixel.
  const x = xOf(view, firstTick);
  // Moves the origin back by the fraction of a pixel. At x = 100.4 and 0.1 pixels a tick that is 4
  // ticks, so the first note lies at 0.4 inside the picture.
  const originTick = firstTick - (x - Math.floor(x)) / view.pxPerTick;
  const width = (last - originTick) * view.pxPerTick + MIN_NOTE_WIDTH;
  const height = (highest - lowest + 1) * keyH + 1;
  // Whatever changes how the picture looks must be listed. The drag offsets and the scroll
  // position are left out, so one picture serves the whole drag.
  const look = [view.pxPerTick, keyH, painter.density, pal, slot];
  const picture = movingPicture(dragged, look, painter, { width, height }, (context) => {
    const place = { dStart: 0, dEnd: 0, dPitch: 0 };
    // Scrolls the highest row to the top of the picture: pitch 72 with rows of 10 gives (127 - 72)
    // × 10 = 550.
    const around = { keyH, scrollY: (127 - highest) * keyH, height };
    const count = layoutDragRects(
      cols,
      dragged,
      dragged.length,
      place,
      { ...view, originTick, width },
      around,
      dragRects,
    );
    fillSelected(context, scene, dragRects, count, false);
  });
  if (!picture) return false;
  // A whole pixel, since the fraction is already drawn into the picture.
  drawPicture(painter, picture, Math.round(xOf(view, originTick + dStart)), rowTop(rows, highest + dPitch));
  return true;
}

/** Paints the notes that stay while others are dragged as one picture, which the view only moves up and down. */
function paintStaying(painter: CanvasPainter, scene: RollScene, first: number, end: number): boolean {
  const { cols, view, rows, lifted, mask, pal, slot } = scene;
  // `lifted` is also the key under which the picture is kept, so there is none without a drag.
  if (!lifted || end === first) return false;
  const { highest, lowest } = extentOf(cols, { first, end });
  const { keyH } = rows;
  const { width } = painter;
  const height = (highest - lowest + 1) * keyH + 1;
  // `originTick` is part of the look, so scrolling sideways discards the picture. `scrollY` is
  // not, and scrolling up or down only moves it.
  const look = [view.originTick, view.pxPerTick, width, keyH, painter.density, mask, pal, slot];
  const picture = movingPicture(lifted, look, painter, { width, height }, (context) => {
    layoutNoteRects(cols, view, { keyH, scrollY: (127 - highest) * keyH, height }, mask, lifted, rects);
    fillGroups(context, scene, false);
  });
  if (!picture) return false;
  drawPicture(painter, picture, 0, rowTop(rows, highest));
  return true;
}

/** Whatever moves over the notes. Tells whether it goes on moving by itself. */
export function paintOverlay(painter: CanvasPainter, scene: RollScene, now: number): boolean {
  const { context, width, height } = painter;
  const { cols, view, rows, pal, gesture, dragged, bounce, flashes } = scene;
  context.clearRect(0, 0, width, height);
  context.fillStyle = pal.accent;
  for (const { from, to, since } of flashes) {
    // Fades from 0.2 to nothing, with 0.1 left at half of `FLASH_MS`; a flash that has outlived
    // its time stays at 0.
    context.globalAlpha = Math.max(0, 0.2 * (1 - (now - since) / FLASH_MS));
    context.fillRect(xOf(view, from), 0, (to - from) * view.pxPerTick, height);
  }
  context.globalAlpha = 1;

  if (scene.stepAt !== null) {
    const x = Math.round(xOf(view, scene.stepAt));
    context.fillRect(x - 1, 0, 2, height);
    context.fillRect(x - 4, 0, 8, 4);
  }

  const offsets = dragOffsets(gesture);
  if (offsets || bounce) {
    // A drag in progress takes precedence over a bounce that is still running.
    const indices = offsets ? dragged : (bounce?.indices ?? []);
    if (dragRects.length < indices.length * 4) dragRects = new Float32Array(indices.length * 8);
    // The share of the offset still left, from 1 down to 0. Halfway through the bounce, 0.125 of
    // it remains.
    const back = bounce ? 1 - easeOut(Math.min(1, (now - bounce.since) / BOUNCE_MS)) : 0;
    const place = offsets ?? {
      dStart: (bounce?.dStart ?? 0) * back,
      dEnd: (bounce?.dEnd ?? 0) * back,
      dPitch: (bounce?.dPitch ?? 0) * back,
    };
    // Only a plain move can use one picture, as the notes keep their sizes. Other drags, and moves
    // for which there is no picture, lay out each note.
    if (gesture?.kind !== 'move' || !paintTogether(painter, scene, place)) {
      const count = layoutDragRects(cols, indices, indices.length, place, view, rows, dragRects);
      fillSelected(context, scene, dragRects, count, indices.length <= ROUNDED_DRAGGED);
    }
  }
  if (gesture?.kind === 'draw') {
    const y = rowTop(rows, gesture.pitch);
    const note = new Float32Array([xOf(view, gesture.startTick), y, noteWidth(view, gesture.dur), rows.keyH]);
    fillSelected(context, scene, note, 1, true);
  }
  if (gesture?.kind === 'erase') {
    context.fillStyle = pal.danger;
    for (const id of gesture.ids) {
      const i = cols.index.get(id);
      // A note may have gone from the columns while the gesture still holds its id.
      if (i === undefined) continue;
      const y = rowTop(rows, cols.pitch[i]);
      context.fillRect(xOf(view, cols.tick[i]), y, noteWidth(view, cols.dur[i]), rows.keyH);
    }
  }
  if (gesture?.kind === 'marquee' && gesture.moved) {
    const left = xOf(view, gesture.from.tick);
    const right = xOf(view, gesture.to.tick);
    // The gesture keeps heights in scrolled content and times in ticks, so the frame stays on its
    // notes when the view scrolls. Dragging backwards gives negative sizes, which the canvas
    // accepts.
    const top = gesture.from.y - rows.scrollY;
    const bottom = gesture.to.y - rows.scrollY;
    context.fillStyle = pal.accent;
    context.strokeStyle = pal.accent;
    context.globalAlpha = 0.14;
    context.fillRect(left, top, right - left, bottom - top);
    context.globalAlpha = 1;
    context.lineWidth = 1;
    context.strokeRect(left, top, right - left, bottom - top);
  }
  // Gestures do not count, since they don't advance with time. A bounce counts for as long as the
  // scene holds it, even when its time is over.
  return bounce !== null || flashes.length > 0;
}
