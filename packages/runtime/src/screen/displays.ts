import type { Bounds, Display } from '../types.ts';
import { stage, workAreas } from '../windows/index.ts';

interface ScreenInfo extends Record<'left' | 'top' | 'width' | 'height', number> {
  id: string;
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
  devicePixelRatio: number;
  isPrimary: boolean;
}

const toDisplay = ({ id, isPrimary, devicePixelRatio: scale, ...info }: ScreenInfo): Display => ({
  id,
  isPrimary,
  scale,
  bounds: { x: info.left, y: info.top, width: info.width, height: info.height },
  workArea: { x: info.availLeft, y: info.availTop, width: info.availWidth, height: info.availHeight },
});

/** The displays as the windows see them, the main one first. */
export async function displays(): Promise<Display[]> {
  const { browser, helper } = await stage;
  // Older browsers can't tell the scale.
  const asked = browser.send('Emulation.getScreenInfos').then(({ screenInfos }) => screenInfos.map(toDisplay));
  const found: Display[] = await asked.catch(async () =>
    (await workAreas(helper)).map((area, at) => ({
      id: String(at),
      isPrimary: at === 0,
      scale: 1,
      bounds: area,
      workArea: area,
    })),
  );
  return found.toSorted((one, other) => Number(other.isPrimary) - Number(one.isPrimary));
}

const listeners = new Set<() => void>();

/** A display was added, removed, moved or got another size or scale. Returns the function that removes the listener. */
export function onDisplaysChanged(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function hearDisplays({ name }: { name: string }): void {
  if (name !== 'onDisplayChanged') return;
  for (const listener of listeners) {
    try {
      listener();
    } catch (error) {
      console.error(error);
    }
  }
}

/** Where the displays lie in the system’s own pixels, each beside a neighbour that it touches. */
export function pixelAreas(all: readonly Display[]): Bounds[] {
  const placed = new Map<Display, Bounds>();
  const sized = ({ bounds, scale }: Display) => ({
    width: Math.round(bounds.width * scale),
    height: Math.round(bounds.height * scale),
  });
  const beside = (one: Display): Bounds | undefined => {
    const size = sized(one);
    const along = (start: number, other: number, scale: number) =>
      Math.round((start - other) * (start < other ? one.scale : scale));
    for (const [{ bounds: near, scale }, area] of placed) {
      const { x, y, width, height } = one.bounds;
      const isLevel = y < near.y + near.height && near.y < y + height;
      const isAbove = x < near.x + near.width && near.x < x + width;
      const top = area.y + along(y, near.y, scale);
      const left = area.x + along(x, near.x, scale);
      if (isLevel && x === near.x + near.width) return { x: area.x + area.width, y: top, ...size };
      if (isLevel && x + width === near.x) return { x: area.x - size.width, y: top, ...size };
      if (isAbove && y === near.y + near.height) return { x: left, y: area.y + area.height, ...size };
      if (isAbove && y + height === near.y) return { x: left, y: area.y - size.height, ...size };
    }
    return undefined;
  };
  const direct = (one: Display): Bounds => ({
    x: Math.round(one.bounds.x * one.scale),
    y: Math.round(one.bounds.y * one.scale),
    ...sized(one),
  });
  const waiting = [...all];
  while (waiting.length > 0) {
    const at = Math.max(0, waiting.findIndex(beside));
    const [next] = waiting.splice(at, 1);
    placed.set(next!, beside(next!) ?? direct(next!));
  }
  return all.map((one) => placed.get(one)!);
}

/** The same place on areas that correspond to the first ones. */
export function carryOver({ x, y, width, height }: Bounds, from: readonly Bounds[], to: readonly Bounds[]): Bounds {
  const [middleX, middleY] = [x + width / 2, y + height / 2];
  const at = from.findIndex(
    (area) => middleX >= area.x && middleY >= area.y && middleX < area.x + area.width && middleY < area.y + area.height,
  );
  const [old, next] = [from[Math.max(0, at)], to[Math.max(0, at)]];
  if (!old || !next) return { x, y, width, height };
  const scale = next.width / old.width;
  return {
    x: next.x + (x - old.x) * scale,
    y: next.y + (y - old.y) * scale,
    width: width * scale,
    height: height * scale,
  };
}

/** Programs on macOS count in the same points as its windows; elsewhere they count in pixels. */
const hasOwnPixels = () => process.platform !== 'darwin';

async function convert(rects: readonly Bounds[], isToPixels: boolean): Promise<Bounds[]> {
  if (!hasOwnPixels() || rects.length === 0) return [...rects];
  const all = await displays();
  const [places, pixels] = [all.map(({ bounds }) => bounds), pixelAreas(all)];
  return rects.map((rect) => (isToPixels ? carryOver(rect, places, pixels) : carryOver(rect, pixels, places)));
}

/** From the coordinates of our windows to those in which the system and other programs count. */
export const toSystem = (rects: readonly Bounds[]): Promise<Bounds[]> => convert(rects, true);
export const fromSystem = (rects: readonly Bounds[]): Promise<Bounds[]> => convert(rects, false);
