/*
 * Paints the keys and the velocity lane of the roll from the current scene. Both painters clear
 * their whole canvas and then work from back to front, so the order of the fills decides what
 * stays visible. The lane works in two stages: it gathers the stems in view into a buffer that
 * outlives the call, then paints them group by group, and it leaves their count in the scene's
 * stats.
 */
import { pitchName } from '@lumivane/core/music';
import type { CanvasPainter } from '../canvas/index.ts';
import { lowerBound, UNPITCHED } from './columns.ts';
import { pitchAtY, rowTop, velocityY, xOf } from './geometry.ts';
import { dragOffsets, velocityEdits } from './gestures.ts';
import { isBlackKey } from './paint-notes.ts';
import type { RollScene } from './scene.ts';

/** The keys, or the names of a kit's sounds. */
export function drawKeys({ context, width, height, density }: CanvasPainter, scene: RollScene): void {
  const { rows, pal, noteNames, hoverPitch, selectedPitches } = scene;
  const { keyH } = rows;
  const hair = 1 / density;
  context.clearRect(0, 0, width, height);
  context.fillStyle = pal.keyWhite;
  context.fillRect(0, 0, width, height);
  const named = noteNames.size > 0;
  const lowest = pitchAtY(rows, height);
  context.textBaseline = 'middle';
  // Pitch falls as y grows, so the loop starts at the top edge; it stops at pitch 0 even if the
  // canvas reaches further down.
  for (let pitch = pitchAtY(rows, 0); pitch >= Math.max(0, lowest); pitch--) {
    const y = rowTop(rows, pitch);
    if (isBlackKey(pitch) && !named) {
      context.fillStyle = pal.keyBlack;
      context.fillRect(0, y, Math.round(width * 0.62), keyH);
    } else if (named || pitch % 12 === 0 || pitch % 12 === 5) {
      // Without names only pitches such as 60 and 65 get a line: the key below each is white as
      // well, so no black key parts them.
      context.fillStyle = pal.keyBlack;
      context.globalAlpha = 0.25;
      context.fillRect(0, y + keyH - hair, width, hair);
      context.globalAlpha = 1;
    }
    if (pitch === hoverPitch || selectedPitches[pitch]) {
      context.fillStyle = pal.accent;
      context.globalAlpha = 0.45;
      context.fillRect(0, y, width, keyH);
      context.globalAlpha = 1;
    }
    const name = noteNames.get(pitch);
    const text = name ?? (pitch % 12 === 0 ? pitchName(pitch) : '');
    // Comes last, so that rows too low for text still get their key and highlight.
    if (keyH < 8 || !text) continue;
    context.fillStyle = pal.keyBlack;
    context.font = `${Math.min(11, keyH - 1)}px ${pal.font}`;
    context.textAlign = name ? 'left' : 'right';
    context.fillText(text, name ? 5 : width - 4, y + keyH / 2 + 0.5, width - 8);
  }
  context.textAlign = 'left';
  const unpitched = rowTop(rows, UNPITCHED);
  if (unpitched < height) {
    context.fillStyle = pal.rowAlt;
    context.fillRect(0, unpitched, width, keyH);
  }
  context.fillStyle = pal.rowLine;
  context.fillRect(0, 0, width, hair);
}

/**
 * Holds x, y and the mask value of each stem. It is kept between paints and only grows; 1024
 * floats hold 341 stems.
 */
let stems = new Float32Array(1024);

/** How hard each note is struck. */
export function drawVelocityLane({ context, width, height, density }: CanvasPainter, scene: RollScene): void {
  const { cols, view, laneH, pal, slot, gesture, lifted } = scene;
  const hair = 1 / density;
  context.clearRect(0, 0, width, height);
  context.fillStyle = pal.bg;
  context.fillRect(0, 0, width, height);
  context.fillStyle = pal.gridDiv;
  for (const velocity of [127, 64]) context.fillRect(0, Math.round(velocityY(velocity, laneH)), width, hair);
  context.fillStyle = pal.rowLine;
  context.fillRect(0, 0, width, hair);
  // Reset ahead of the early return, or a closed lane would go on reporting its former count.
  scene.stats.stems = 0;
  if (laneH <= 0 || cols.trackId === null) return;

  const edits = gesture && velocityEdits(gesture, cols);
  const shift = gesture?.kind === 'draw' ? 0 : (dragOffsets(gesture)?.dStart ?? 0);
  // Lifted notes are drawn away from their own tick, so the search widens by the shift and four
  // pixels: at 0.1 pixels per tick and a shift of 480, by 520 ticks.
  const reach = Math.abs(shift) + 4 / view.pxPerTick;
  const to = view.originTick + view.width / view.pxPerTick + reach;
  const mask = scene.live ?? scene.mask;
  // Relies on ticks in ascending order, as does the end of the loop below.
  const first = lowerBound(cols.tick, view.originTick - reach);
  let count = 0;
  /** Of the last stem, for notes that are selected and for others: the notes of a chord mostly share one. */
  const drawn = [
    { x: Number.NaN, y: 0 },
    { x: Number.NaN, y: 0 },
  ];
  for (let i = first; i < cols.n && cols.tick[i] <= to; i++) {
    const x = Math.round(xOf(view, cols.tick[i] + (lifted?.[i] ? shift : 0)));
    if (x < -4 || x > width + 4) continue;
    const y = Math.round(velocityY(edits?.get(cols.id[i]) ?? cols.vel[i], laneH));
    const last = drawn[mask[i]];
    // NaN equals nothing, so the first stem of each group is always stored.
    if (last.x === x && last.y === y) continue;
    last.x = x;
    last.y = y;
    if (count * 3 + 3 > stems.length) {
      const larger = new Float32Array(stems.length * 2);
      larger.set(stems);
      stems = larger;
    }
    stems.set([x, y, mask[i]], count * 3);
    count++;
  }
  scene.stats.stems = count;
  // Selected stems come second and so lie on top of the others.
  for (const group of [0, 1]) {
    context.fillStyle = group ? slot.text : slot.edge;
    for (let at = 0; at < count * 3; at += 3) {
      if (stems[at + 2] !== group) continue;
      const x = stems[at];
      const top = stems[at + 1];
      context.fillRect(x - 1, top, 2, laneH - top);
      // As good as a disc; hundreds of real ones would take longer than all else.
      context.fillRect(x - 3, top - 2, 6, 4);
      context.fillRect(x - 2, top - 3, 4, 6);
    }
  }
  if (gesture?.kind !== 'velLine' || !gesture.moved) return;
  context.strokeStyle = slot.text;
  context.lineWidth = 1.5;
  context.beginPath();
  context.moveTo(xOf(view, gesture.t0), velocityY(gesture.v0, laneH));
  context.lineTo(xOf(view, gesture.t1), velocityY(gesture.v1, laneH));
  context.stroke();
}
