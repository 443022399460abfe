import { startTransition, useCallback, useLayoutEffect, useRef, useState } from 'react';
import { type Camera, sightIn } from '../../pan-zoom/index.ts';
import type { Detail, Sight } from '../scene/scene.ts';
import { contains } from './places.ts';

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

/** What to draw for a view, the camera's own unless another is given. */
export function sightOf(camera: Camera, before: Sight | null, view = camera.view): Sight {
  const { x, y, w, h } = sightIn(view, camera.size);
  const detail = detailAt(view.zoom, before?.detail ?? 'cards');
  return { box: { x: x - w * MARGIN, y: y - h * MARGIN, w: w * (1 + 2 * MARGIN), h: h * (1 + 2 * MARGIN) }, detail };
}

/**
 * The part of the canvas to draw. It changes only when the view leaves what is drawn already, or at once with the
 * returned function.
 */
export function useSight(camera: Camera | null): [Sight | null, (sight: Sight) => void] {
  const [sight, setSight] = useState<Sight | null>(null);
  const drawn = useRef<Sight>(null);
  const draw = useCallback((next: Sight) => {
    drawn.current = next;
    setSight(next);
  }, []);
  useLayoutEffect(() => {
    if (!camera) return;
    draw(sightOf(camera, null));
    const look = () => {
      const now = drawn.current as Sight;
      const detail = detailAt(camera.view.zoom, now.detail);
      const view = camera.sight;
      const tooMuch = now.box.w > view.w * 4;
      if (detail === now.detail && !tooMuch && contains(now.box, view)) return;
      const next = sightOf(camera, now);
      drawn.current = next;
      startTransition(() => setSight(next));
    };
    const resized = new ResizeObserver(look);
    resized.observe(camera.stage);
    const off = camera.listen(look);
    return () => {
      resized.disconnect();
      off();
    };
  }, [camera, draw]);
  return [sight, draw];
}
