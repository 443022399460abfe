import { startTransition, useLayoutEffect, useState } from 'react';
import type { Box, Camera } from '../../pan-zoom/index.ts';
import type { Detail, Sight } from '../scene/scene.ts';

/** Below these scales cards show only their names, and then only where they stand; coming back takes a little more. */
const NAMES = 0.44;
const BLOCKS = 0.14;
const SLACK = 1.08;

function detailAt(zoom: number, now: Detail): Detail {
  const above = (limit: number, there: boolean) => zoom >= (there ? limit : limit * SLACK);
  if (above(NAMES, now === 'cards')) return 'cards';
  return above(BLOCKS, now !== 'blocks') ? 'names' : 'blocks';
}

/** How far beyond the view cards are drawn, as a share of its size. */
const MARGIN = 0.4;

const contains = (outer: Box, inner: Box): boolean =>
  outer.x <= inner.x &&
  outer.y <= inner.y &&
  outer.x + outer.w >= inner.x + inner.w &&
  outer.y + outer.h >= inner.y + inner.h;

function sightOf(camera: Camera, before: Sight | null): Sight {
  const { x, y, w, h } = camera.sight;
  const detail = detailAt(camera.view.zoom, before?.detail ?? 'cards');
  return { box: { x: x - w * MARGIN, y: y - h * MARGIN, w: w * (1 + 2 * MARGIN), h: h * (1 + 2 * MARGIN) }, detail };
}

/** The part of the canvas to draw. It changes only when the view leaves what is drawn already. */
export function useSight(camera: Camera | null): Sight | null {
  const [sight, setSight] = useState<Sight | null>(null);
  useLayoutEffect(() => {
    if (!camera) return;
    let drawn = sightOf(camera, null);
    setSight(drawn);
    const look = () => {
      const detail = detailAt(camera.view.zoom, drawn.detail);
      const view = camera.sight;
      const tooMuch = drawn.box.w > view.w * 4;
      if (detail === drawn.detail && !tooMuch && contains(drawn.box, view)) return;
      drawn = sightOf(camera, drawn);
      const next = drawn;
      startTransition(() => setSight(next));
    };
    const resized = new ResizeObserver(look);
    resized.observe(camera.stage);
    const off = camera.listen(look);
    return () => {
      resized.disconnect();
      off();
    };
  }, [camera]);
  return sight;
}
