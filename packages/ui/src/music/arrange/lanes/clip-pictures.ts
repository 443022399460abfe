/*
 * Draws the inside of a clip into whatever canvas context it is given, on screen or in a tile.
 * Notes are laid out from a cached list for each clip, while a waveform asks the project for peaks
 * and draws them pixel by pixel. Both count their work in the paint's statistics.
 */
import { sampleOfTick } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import type { SlotColors } from '../../canvas/index.ts';
import { layoutMiniNotes, lowerBound, type MiniNotes, miniNotesOf, noteRects } from './mini-notes.ts';
import type { ArrangeModel, PlacedClip } from './model.ts';
import type { PaintStats } from './scene.ts';

type Context = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

/**
 * A stretch of ticks and where it goes. `notes` takes the ticks from the clip's start, `waveform`
 * takes them from the song's start.
 */
export interface PictureArea {
  from: number;
  to: number;
  left: number;
  top: number;
  height: number;
  pxPerTick: number;
}

const PADDING = 3;
const FULL_SCALE = 32768;

/** Draws what a clip holds: its notes or its waveform. */
export class ClipPictures {
  readonly #project: ProjectClient;
  readonly #model: ArrangeModel;
  /**
   * By clip id; an entry holds only while the clip's `rev` is the same.
   */
  readonly #notes = new Map<string, { rev: string; notes: MiniNotes }>();

  constructor(project: ProjectClient, model: ArrangeModel) {
    this.#project = project;
    this.#model = model;
  }

  /**
   * Needed when something other than a clip's `rev` changes its notes' places, such as the bar
   * map.
   */
  forget(): void {
    this.#notes.clear();
  }

  /** Whether the clip's notes have been drawn as they are now. */
  knows = ({ id, rev }: PlacedClip): boolean => this.#notes.get(id)?.rev === rev;

  notes(context: Context, clip: PlacedClip, area: PictureArea, { edge }: SlotColors, stats: PaintStats): void {
    const notes = this.#notesOf(clip);
    // Notes are sorted by start, so one that began earlier may still reach in. With `from` 960 and
    // a longest note of 480, the search begins at 480.
    const first = lowerBound(notes.tick, area.from - notes.longest);
    const end = lowerBound(notes.tick, area.to);
    const { from, pxPerTick, left, top, height } = area;
    const band = Math.max(2, height - 2 * PADDING);
    // Must run before `noteRects` is read, as it may put a larger array in its place.
    const count = layoutMiniNotes(notes, first, end, from, pxPerTick, left, top + PADDING, band, 1);
    context.fillStyle = edge;
    for (let at = 0; at < count * 4; at += 4)
      context.fillRect(noteRects[at], noteRects[at + 1], noteRects[at + 2], noteRects[at + 3]);
    stats.notes += count;
  }

  /** A column for each pixel; the clip's samples are those of the song, counted from its start. */
  waveform(context: Context, clip: PlacedClip, area: PictureArea, { edge }: SlotColors, stats: PaintStats): void {
    if (!this.#project.supports('peaks.audioClip')) return;
    const { timeMap } = this.#model;
    const start = sampleOfTick(timeMap, clip.startTick);
    // Each tick goes through the time map, so a tempo change within the clip bends the waveform
    // rightly.
    const sampleAt = (tick: number) => sampleOfTick(timeMap, tick) - start;
    const { from, to, left, top, height, pxPerTick } = area;
    const width = (to - from) * pxPerTick;
    const first = Math.max(0, sampleAt(from));
    const end = sampleAt(to);
    if (width <= 0 || end <= first) return;
    // The last argument is the number of samples for one pixel, averaged over the stretch.
    const tiles = this.#project.audioClipPeaks(clip.id, Math.floor(first), Math.ceil(end), (end - first) / width);
    const middle = top + height / 2;
    const half = Math.max(1, height / 2 - PADDING);
    context.fillStyle = edge;
    let at = 0;
    for (let x = 0; x < width; x++) {
      const here = sampleAt(from + x / pxPerTick);
      const next = sampleAt(from + (x + 1) / pxPerTick);
      // Columns run from left to right, so tiles that end before this one are passed for good.
      while (at < tiles.length && tiles[at].start + tiles[at].frames <= here) at++;
      const tile = tiles[at];
      if (!tile) break;
      // A gap before the next tile leaves the column empty.
      if (tile.start > here) continue;
      const { data, samplesPerBin } = tile;
      const bin = Math.floor((here - tile.start) / samplesPerBin);
      // At least one bin, even when a pixel covers less. With 256 samples a bin, a column from 500
      // to 1100 takes bins 1 to 4.
      const last = Math.max(bin, Math.ceil((next - tile.start) / samplesPerBin) - 1);
      // Starting from zero keeps every column touching the middle line.
      let low = 0;
      let high = 0;
      for (let each = bin; each <= last && each * 2 + 1 < data.length; each++) {
        low = Math.min(low, data[each * 2]);
        high = Math.max(high, data[each * 2 + 1]);
      }
      // A peak of 16384 with a `half` of 20 rises 10 pixels.
      const above = (high / FULL_SCALE) * half;
      const below = (-low / FULL_SCALE) * half;
      context.fillRect(left + x, middle - above, 1, Math.max(1, above + below));
    }
    stats.waves++;
  }

  #notesOf(clip: PlacedClip): MiniNotes {
    const known = this.#notes.get(clip.id);
    if (known?.rev === clip.rev) return known.notes;
    const notes = miniNotesOf(this.#project.mirror, clip.id, this.#model.barMap);
    // Kept by the clip's own time, so that moving it keeps them.
    for (let index = 0; index < notes.tick.length; index++) notes.tick[index] -= clip.startTick;
    this.#notes.set(clip.id, { rev: clip.rev, notes });
    return notes;
  }
}
