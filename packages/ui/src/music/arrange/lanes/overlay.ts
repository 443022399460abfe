/*
 * Paints the layer above the clips from one Scene: selection outlines, then ghosts, cut line, drop
 * target and flashes, so later marks lie over earlier ones. Rows come from the layout, and ticks
 * turn into pixels through xOf. The painter also writes to the scene by dropping expired flashes.
 * Its result tells the caller whether another frame is needed to carry on the fade.
 */
import { barStartTick } from '@lumivane/core/music';
import type { CanvasPainter } from '../../canvas/index.ts';
import { rowTop } from '../../state/index.ts';
import { BLOCK_GAP, BLOCK_TOP, type Ghost, type Scene, xOf } from './scene.ts';

const FLASH_MS = 1600;

export const isOverlayBlank = ({ selClips, ghosts, cut, dropTarget, flashes }: Scene): boolean =>
  selClips.size === 0 && ghosts.length === 0 && !cut && !dropTarget && flashes.length === 0;

/** Selection, what a gesture would do, and what an agent has just done. True while something still fades. */
export function paintOverlay({ context, width, height }: CanvasPainter, scene: Scene, now: number): boolean {
  const { v, layout, model, pal, scrollY, rowH } = scene;
  context.clearRect(0, 0, width, height);
  const box = (row: number, a: number, b: number) => {
    // Both edges are clamped to 8 px outside the canvas, which keeps cut-off ends out of sight and
    // the path small. A clip from x = -500 to 100 gives left -8 and width 100 + 8 - 1 = 107.
    const left = Math.max(-8, xOf(v, a));
    const top = rowTop(layout, row) - scrollY + BLOCK_TOP;
    return [left, top, Math.max(2, Math.min(width + 8, xOf(v, b)) - left - 1), rowH - BLOCK_TOP - BLOCK_GAP] as const;
  };
  const rounded = (place: ReturnType<typeof box>) => {
    context.beginPath();
    context.roundRect(...place, 4);
  };
  const rowOf = (track: string) => layout.order.indexOf(track);

  context.lineWidth = 2;
  context.strokeStyle = pal.selection;
  for (const id of scene.selClips) {
    const clip = model.clip(id);
    const row = clip ? rowOf(clip.trackId) : -1;
    if (!clip || row < 0) continue;
    const [left, top, wide, high] = box(row, clip.startTick, clip.endTick);
    // The 2 px stroke straddles its path, so an inset of 1 px keeps the outline inside the block.
    rounded([left + 1, top + 1, Math.max(1, wide - 2), high - 2]);
    context.stroke();
  }

  const colors: Record<Ghost['kind'], string> = {
    erase: pal.danger,
    bad: pal.danger,
    new: pal.accent,
    move: pal.accent,
  };
  for (const { row, a, b, kind } of scene.ghosts) {
    if (row < 0 || row >= layout.n) continue;
    rounded(box(row, a, b));
    context.fillStyle = colors[kind];
    context.globalAlpha = 0.28;
    context.fill();
    context.globalAlpha = 1;
    context.strokeStyle = colors[kind];
    context.lineWidth = 1.5;
    context.stroke();
  }

  if (scene.cut) {
    const top = rowTop(layout, scene.cut.row) - scrollY;
    context.fillStyle = pal.danger;
    context.fillRect(xOf(v, scene.cut.tick) - 0.75, top, 1.5, rowH);
  }

  const { dropTarget } = scene;
  if (dropTarget) {
    // A drop that is not on a track lights up the row just below the last one.
    const row = dropTarget.kind === 'track' ? rowOf(dropTarget.trackId) : layout.n;
    context.fillStyle = pal.accent;
    context.globalAlpha = 0.14;
    context.fillRect(0, rowTop(layout, row) - scrollY, width, rowH);
    context.globalAlpha = 1;
  }

  scene.flashes = scene.flashes.filter(({ t0 }) => now - t0 < FLASH_MS);
  context.fillStyle = pal.accent;
  for (const { trackId, lo, hi, t0 } of scene.flashes) {
    const row = rowOf(trackId);
    if (row < 0) continue;
    // Fades quadratically: 0.45 at the start, 0.1125 after 800 ms. The filter above keeps the age
    // below FLASH_MS, so the fade never starts to rise again.
    context.globalAlpha = 0.45 * (1 - (now - t0) / FLASH_MS) ** 2;
    rounded(box(row, barStartTick(model.barMap, lo), barStartTick(model.barMap, hi + 1)));
    context.fill();
  }
  context.globalAlpha = 1;
  return scene.flashes.length > 0;
}
