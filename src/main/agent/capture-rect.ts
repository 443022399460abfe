import type { AppWindow, Bounds } from '@lumivane/runtime';
import sharp from 'sharp';

const MAX_WIDTH = 960;
const MIN_SIDE = 8;

const clamped = (value: number, max: number) =>
  Number.isFinite(value) ? Math.min(max, Math.max(0, Math.round(value))) : 0;

/** A part of a window as a small JPEG data URL; null for a part too small to show anything. */
export async function captureRect(window: Pick<AppWindow, 'capture'>, rect: Bounds): Promise<string | null> {
  const [x, y] = [clamped(rect.x, 20_000), clamped(rect.y, 20_000)];
  const [width, height] = [clamped(rect.width, 4000), clamped(rect.height, 4000)];
  if (width < MIN_SIDE || height < MIN_SIDE) return null;
  const picture = await window.capture({ x, y, width, height });
  if (picture.length === 0) return null;
  const small = sharp(picture).resize({ width: MAX_WIDTH, withoutEnlargement: true });
  return `data:image/jpeg;base64,${(await small.jpeg({ quality: 82 }).toBuffer()).toString('base64')}`;
}
