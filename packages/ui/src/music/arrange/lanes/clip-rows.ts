/*
 * Paints the clips of the visible rows: a block with its name, then its notes or waveform, then
 * any transient marks. Pictures are kept as tiles in a cache that outlives the paint, and each
 * paint has a few milliseconds to make new ones. When the time is up, older tiles are stretched in
 * their place and the row's track is returned, so the caller can paint it again. The statistics of
 * the scene also steer the work: they limit rounded corners and let the first new tile through.
 */
import { type CanvasPainter, type SlotColors, TRACK_SLOTS } from '../../canvas/index.ts';
import { isTrackRow, rowTop, visibleRows } from '../../state/index.ts';
import type { ClipPictures, PictureArea } from './clip-pictures.ts';
import { paintLaneGrid } from './lane-grid.ts';
import type { PlacedClip } from './model.ts';
import { BLOCK_GAP, BLOCK_TOP, newStats, type Scene, xOf } from './scene.ts';
import type { Tile, TileCache } from './tile-cache.ts';
import { drawTransients, transientHits } from './transient-marks.ts';

/** A tile is at most so wide, and more than half of it; pixels of the page. */
const TILE_WIDTH = 512;
/** Milliseconds for new pictures in one paint. A song that opens has hundreds, and shows its clips without them first. */
const PICTURES_MS = 6;
/** The same while the view zooms: the old ones are stretched meanwhile. */
const ZOOM_PICTURES_MS = 1;
const NAME_HEIGHT = 15;
/**
 * Once a paint has drawn this many blocks, the rest get square corners.
 */
const ROUNDED_BLOCKS = 300;

export interface ClipPainting {
  cache: TileCache;
  pictures: ClipPictures;
}

/**
 * State of one `paintClipRows` call, handed down to every helper.
 */
interface Paint extends ClipPainting {
  painter: CanvasPainter;
  scene: Scene;
  /** The next edit may follow at once, and to begin a picture takes longer than to draw its notes. */
  isPassing: boolean;
  /** When the next frame is to go on with the pictures. */
  until: number;
  /**
   * Set by `paintPicture` and cleared before each row, so it speaks for one row only.
   */
  isUnfinished: boolean;
}

/**
 * Slots past the palette's number start over from the first color.
 */
const slotOf = ({ pal }: Scene, slot: number): SlotColors => pal.slots[slot % TRACK_SLOTS];

/** The part of a row below the names. */
function bandOf(rowH: number, top: number): { top: number; height: number; named: boolean } {
  // Blocks lower than 30 pixels give up the name and leave the whole height to the picture.
  const height = rowH - BLOCK_GAP - BLOCK_TOP;
  const named = height >= 30;
  return named
    ? { top: top + BLOCK_TOP + NAME_HEIGHT, height: height - NAME_HEIGHT, named }
    : { top: top + BLOCK_TOP, height, named };
}

/**
 * Widths by name alone, shared by all paints and emptied past 5000 names.
 */
const widths = new Map<string, number>();

/** As much of a name as fits, without asking the canvas each time. */
function fitted(context: CanvasRenderingContext2D, name: string, room: number): string {
  let width = widths.get(name);
  if (width === undefined) {
    if (widths.size > 5000) widths.clear();
    width = context.measureText(name).width;
    widths.set(name, width);
  }
  if (width <= room) return name;
  // Split by code points, so that a cut never halves a surrogate pair.
  const letters = [...name];
  // Assumes letters of equal width and keeps 8 pixels for the ellipsis: 20 letters 100 wide in a
  // room of 48 leave 8.
  const count = Math.floor((letters.length * (room - 8)) / width);
  return count > 0 ? `${letters.slice(0, count).join('')}…` : '';
}

function paintBlock({ painter, scene }: Paint, clip: PlacedClip, colors: SlotColors, top: number): void {
  const { context } = painter;
  const { v, rowH } = scene;
  const left = xOf(v, clip.startTick);
  const right = xOf(v, clip.endTick);
  // Long clips are cut a little outside the view, which keeps their rounded corners off screen.
  const from = Math.max(-8, left);
  const to = Math.min(v.width + 8, right);
  // One pixel less, so that neighbours stay apart.
  const width = Math.max(1, to - from - 1);
  const height = rowH - BLOCK_GAP - BLOCK_TOP;
  context.fillStyle = colors.fill;
  if (scene.stats.blocks < ROUNDED_BLOCKS && width > 6) {
    context.beginPath();
    context.roundRect(from, top + BLOCK_TOP, width, height, 4);
    context.fill();
  } else context.fillRect(from, top + BLOCK_TOP, width, height);
  context.fillStyle = colors.edge;
  // The edge marks the clip's true start, so it is left out when that lies beyond the cut.
  context.fillRect(from, top + BLOCK_TOP, Math.min(width, left >= -8 ? 2 : 0), height);
  scene.stats.blocks++;
  const { named } = bandOf(rowH, top);
  // The name stays in view while its clip scrolls out to the left: a clip from -200 to 100 has its
  // text at 6 and a room of 88.
  const textLeft = Math.max(left, 0) + 6;
  const room = right - textLeft - 6;
  if (!named || room < 16) return;
  context.fillStyle = colors.text;
  context.fillText(fitted(context, clip.name, room), textLeft, top + BLOCK_TOP + NAME_HEIGHT / 2 + 1);
}

function drawTile(paint: Paint, tile: Tile, area: PictureArea): void {
  const { context } = paint.painter;
  // Scaled to the area, so a tile drawn at another zoom or height still covers the right ticks.
  context.drawImage(tile.picture, area.left, area.top, (area.to - area.from) * area.pxPerTick, area.height);
  paint.scene.stats.thumbs++;
}

function drawPicture(
  paint: Paint,
  context: CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D,
  clip: PlacedClip,
  audio: boolean,
  area: PictureArea,
  colors: SlotColors,
): void {
  const { pictures, scene } = paint;
  if (audio) pictures.waveform(context, clip, area, colors, scene.stats);
  else pictures.notes(context, clip, area, colors, scene.stats);
}

/** Draws the parts of a clip on screen from tiles, which are cut by ticks: a zoom stretches them until there is time. */
function paintPicture(
  paint: Paint,
  clip: PlacedClip,
  audio: boolean,
  colors: SlotColors,
  band: { top: number; height: number },
): void {
  const { scene, cache, painter, pictures } = paint;
  const { v, pal, stats } = scene;
  const { density } = painter;
  // Spans are powers of two, so a tile of one level covers exactly two of the level below. At 0.1
  // pixels a tick, 5120 gives level 12: 4096 ticks, or 409.6 pixels.
  const level = Math.floor(Math.log2(TILE_WIDTH / v.pxPerTick));
  const span = 2 ** level;
  const length = clip.endTick - clip.startTick;
  // In the clip's own ticks, so that tiles stay valid when it moves.
  const firstTick = Math.max(0, v.originTick - clip.startTick);
  const lastTick = Math.min(length, v.originTick + v.width / v.pxPerTick - clip.startTick);
  for (let index = Math.floor(firstTick / span); index * span < lastTick; index++) {
    const from = index * span;
    // The last tile ends with the clip and may be shorter than the others.
    const to = Math.min(length, from + span);
    // The key leaves out zoom and revision, so an outdated tile is still found and can be
    // stretched until its successor replaces it.
    const key = `${clip.id}|${level}|${index}`;
    const onScreen: PictureArea = {
      from,
      to,
      left: xOf(v, clip.startTick + from),
      top: band.top,
      height: band.height,
      pxPerTick: v.pxPerTick,
    };
    // What the picture depends on. Anything new that changes how a tile looks must be added here,
    // or old tiles will pass as current.
    const drawnFrom = [clip.rev, v.pxPerTick, to - from, band.height, density, pal.gen, colors.edge].join('|');
    const known = cache.get(key);
    if (known?.drawnFrom === drawnFrom) {
      drawTile(paint, known, onScreen);
      continue;
    }
    // Notes go straight to the screen and no tile is made that the next edit would outdate.
    if (paint.isPassing && !audio) {
      drawPicture(paint, painter.context, clip, audio, onScreen, colors);
      stats.direct++;
      continue;
    }
    // The first new tile of a paint ignores the deadline, so that repeated paints get on even when
    // the time is already gone.
    if (stats.rasters > 0 && performance.now() > paint.until) {
      paint.isUnfinished = true;
      if (known) {
        drawTile(paint, known, onScreen);
        // Outdated but better than nothing; the row stays unfinished.
        stats.stretched++;
      } else if (!stretchNeighbours(paint, clip, level, from, to, onScreen) && pictures.knows(clip))
        drawPicture(paint, painter.context, clip, audio, onScreen, colors);
      continue;
    }
    // In device pixels and rounded up, so a tile of 409.6 pixels at density 1 gets a canvas of
    // 410.
    const width = Math.max(1, Math.ceil((to - from) * v.pxPerTick * density));
    const height = Math.max(1, Math.ceil(band.height * density));
    const bytes = width * height * 4;
    // Asked before drawing, so that no canvas is made which the cache would turn down.
    if (!cache.fits(key, bytes)) {
      drawPicture(paint, painter.context, clip, audio, inSong(onScreen, clip, audio), colors);
      stats.direct++;
      continue;
    }
    const canvas = new OffscreenCanvas(width, height);
    const context = canvas.getContext('2d');
    if (!context) continue;
    // Spreads the picture over the rounded size; without it the last column would stay partly
    // empty and show as a seam.
    context.scale(width / ((to - from) * v.pxPerTick), height / band.height);
    drawPicture(paint, context, clip, audio, inSong({ ...onScreen, left: 0, top: 0 }, clip, audio), colors);
    const tile = { picture: canvas, bytes, drawnFrom };
    cache.put(key, tile);
    drawTile(paint, tile, onScreen);
    stats.rasters++;
  }
}

/** Notes are kept by the clip's own time, a waveform follows the song's tempo. */
const inSong = (area: PictureArea, clip: PlacedClip, audio: boolean): PictureArea =>
  audio ? { ...area, from: area.from + clip.startTick, to: area.to + clip.startTick } : area;

/** While there is no time for a new picture, the halves or the double of another zoom stand in, if there are any. */
function stretchNeighbours(
  paint: Paint,
  clip: PlacedClip,
  level: number,
  from: number,
  to: number,
  area: PictureArea,
): boolean {
  const { cache, painter, scene } = paint;
  // The wider tile comes first, as it covers the whole stretch alone.
  const double = cache.get(`${clip.id}|${level + 1}|${Math.floor(from / 2 ** (level + 1))}`);
  if (double) {
    const { width, height } = double.picture as OffscreenCanvas;
    const start = Math.floor(from / 2 ** (level + 1)) * 2 ** (level + 1);
    // The wider tile may also be cut at the clip's end, and its scale must follow its real length.
    // In a clip of 6000 ticks, the level 13 tile at 0 covers 6000, not 8192.
    const length = Math.min(clip.endTick - clip.startTick, start + 2 ** (level + 1)) - start;
    const scale = width / length;
    const shown = (to - from) * area.pxPerTick;
    painter.context.drawImage(
      double.picture,
      (from - start) * scale,
      0,
      Math.max(1, (to - from) * scale),
      height,
      area.left,
      area.top,
      shown,
      area.height,
    );
    scene.stats.stretched++;
    return true;
  }
  // Compared at the end to tell whether any half was found.
  const before = scene.stats.stretched;
  const half = 2 ** (level - 1);
  for (let start = from; start < to; start += half) {
    // `from` is a multiple of the span, so each half begins on a tile of the lower level; a
    // missing one leaves its part empty.
    const tile = cache.get(`${clip.id}|${level - 1}|${Math.round(start / half)}`);
    if (!tile) continue;
    const end = Math.min(to, start + half);
    drawTile(paint, tile, { ...area, from: start, to: end, left: area.left + (start - from) * area.pxPerTick });
    scene.stats.stretched++;
  }
  return scene.stats.stretched > before;
}

function paintRow(paint: Paint, row: number): void {
  const { scene, painter } = paint;
  const { layout, model, v, scrollY, rowH } = scene;
  const id = layout.order[row];
  // Folder rows hold no clips and keep just their background.
  if (!isTrackRow(id)) return;
  const top = rowTop(layout, row) - scrollY;
  const { clips, audio, slot } = model.track(id);
  const colors = slotOf(scene, slot);
  const band = bandOf(rowH, top);
  const from = v.originTick;
  const to = from + v.width / v.pxPerTick;
  for (const [list, isAudio] of [[clips, false] as const, [audio, true] as const]) {
    for (const clip of list) {
      // A clip that only touches an edge of the view is left out.
      if (clip.endTick <= from || clip.startTick >= to) continue;
      scene.stats.clips++;
      paintBlock(paint, clip, colors, top);
      // Clips of 3 pixels or less show their block alone.
      if (!scene.bare && (clip.endTick - clip.startTick) * v.pxPerTick > 3)
        paintPicture(paint, clip, isAudio, colors, band);
      const hits = isAudio && transientHits().hits.get(clip.id);
      if (hits) {
        const within: [number, number] = [clip.startTick, clip.endTick];
        drawTransients(painter.context, hits, [from, to], v, within, band.top, band.height, colors.text);
      }
    }
  }
}

/**
 * Paints the clips of the visible rows, or only those of some tracks. Gives the tracks that still lack pictures; what is
 * passing needs none.
 */
export function paintClipRows(
  painter: CanvasPainter,
  scene: Scene,
  painting: ClipPainting,
  only?: ReadonlySet<string>,
  isPassing = false,
): string[] {
  const { context, height } = painter;
  const { layout, scrollY } = scene;
  const { first, last } = visibleRows(layout, scrollY, scrollY + height);
  // Only a full paint begins a new round in the cache. A paint of some rows leaves the mark, so
  // tiles of the other visible rows still count as in use.
  if (!only) {
    paintLaneGrid(painter, scene);
    painting.cache.mark();
  }
  // Has to come before the rows, since the limits on rounded blocks and new tiles count from zero
  // in each paint.
  scene.stats = newStats();
  const paint: Paint = {
    ...painting,
    painter,
    scene,
    isPassing,
    until: performance.now() + (scene.zooming ? ZOOM_PICTURES_MS : PICTURES_MS),
    isUnfinished: false,
  };
  const unfinished: string[] = [];
  context.font = `11px ${scene.pal.font}`;
  context.textBaseline = 'middle';
  for (let row = first; row <= last; row++) {
    if (only && !only.has(layout.order[row])) continue;
    // The background covers the row's old clips before they are drawn anew.
    if (only) paintLaneGrid(painter, scene, row);
    scene.stats.rows++;
    paint.isUnfinished = false;
    paintRow(paint, row);
    if (paint.isUnfinished) unfinished.push(layout.order[row]);
  }
  // A zoom ends with a paint of everything.
  return scene.zooming ? [] : unfinished;
}
