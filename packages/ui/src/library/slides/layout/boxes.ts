import { child, flagOf, type Maybe, numberOf, rounded } from '../xml/xml.ts';

/** A rectangle in EMU, which is flipped and then turned about its centre. */
export interface Box {
  x: number;
  y: number;
  w: number;
  h: number;
  /** In degrees, clockwise. */
  rot?: number;
  flipH?: boolean;
  flipV?: boolean;
}

/** From the coordinates inside the enclosing groups to those of the slide. */
export type Transform = (box: Box) => Box;

export const unchanged: Transform = (box) => box;

export function boxOf(xfrm: Maybe, offset = 'off', extent = 'ext'): Box | undefined {
  const [off, ext] = [child(xfrm, offset), child(xfrm, extent)];
  if (!ext) return undefined;
  return {
    x: numberOf(off, 'x') ?? 0,
    y: numberOf(off, 'y') ?? 0,
    w: Math.max(0, numberOf(ext, 'cx') ?? 0),
    h: Math.max(0, numberOf(ext, 'cy') ?? 0),
    rot: (numberOf(xfrm, 'rot') ?? 0) / 60_000,
    flipH: flagOf(xfrm, 'flipH'),
    flipV: flagOf(xfrm, 'flipV'),
  };
}

/** The transform for the shapes of a group, which are placed in `inner` and shown in `group`. */
export function insideGroup(outer: Transform, group: Box, inner: Box): Transform {
  const [scaleX, scaleY] = [inner.w ? group.w / inner.w : 1, inner.h ? group.h / inner.h : 1];
  const { rot: turn = 0, flipH = false, flipV = false } = group;
  const [cos, sin] = [Math.cos((turn * Math.PI) / 180), Math.sin((turn * Math.PI) / 180)];
  return (box) => {
    const rot = box.rot ?? 0;
    // A shape that lies on its side is stretched along its other edge.
    const isOnSide = Math.abs(Math.round(rot / 90)) % 2 === 1;
    const [w, h] = isOnSide ? [box.w * scaleY, box.h * scaleX] : [box.w * scaleX, box.h * scaleY];
    const dx = ((box.x + box.w / 2 - inner.x) * scaleX - group.w / 2) * (flipH ? -1 : 1);
    const dy = ((box.y + box.h / 2 - inner.y) * scaleY - group.h / 2) * (flipV ? -1 : 1);
    return outer({
      x: group.x + group.w / 2 + dx * cos - dy * sin - w / 2,
      y: group.y + group.h / 2 + dx * sin + dy * cos - h / 2,
      w,
      h,
      rot: turn + (flipH === flipV ? rot : -rot),
      flipH: flipH !== (box.flipH ?? false),
      flipV: flipV !== (box.flipV ?? false),
    });
  };
}

/** Where a box lies on the slide, as CSS. */
export function pptxBoxStyle({ W, H }: { W: number; H: number }, transform: Transform, box: Box): string {
  const { x, y, w, h, rot, flipH, flipV } = transform(box);
  const share = (length: number, whole: number) => `${((100 * length) / whole).toFixed(4)}%`;
  const turns = [rot && `rotate(${rounded(rot)}deg)`, flipH && 'scaleX(-1)', flipV && 'scaleY(-1)'].filter(Boolean);
  const place = `left:${share(x, W)};top:${share(y, H)};width:${share(w, W)};height:${share(h, H)}`;
  return turns.length > 0 ? `${place};transform:${turns.join(' ')}` : place;
}
