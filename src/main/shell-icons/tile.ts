// Cuts an icon's tile out of its transparent margin and its shadow.
import type { Rendered } from './icons.ts';

/** Red, green, blue and alpha, in rows from the top. */
interface Bitmap {
  data: Uint8Array;
  width: number;
  height: number;
}

interface Square {
  x: number;
  y: number;
  size: number;
}

const OPAQUE = 200;
const SMALLEST = 8;
const OUT_PX = 64;

export function opaqueSquare({ data, width, height }: Bitmap, threshold = OPAQUE): Square | undefined {
  let [left, top, right, bottom] = [width, height, -1, -1];
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (data[(y * width + x) * 4 + 3]! < threshold) continue;
      left = Math.min(left, x);
      right = Math.max(right, x);
      top = Math.min(top, y);
      bottom = y;
    }
  }
  if (right < 0) return undefined;
  const side = Math.max(right - left, bottom - top) + 1;
  const start = (from: number, to: number, length: number) =>
    Math.max(0, Math.min(length - side, Math.round((from + to + 1 - side) / 2)));
  return { x: start(left, right, width), y: start(top, bottom, height), size: Math.min(side, width, height) };
}

function cropBitmap({ data, width }: Bitmap, { x, y, size }: Square): Bitmap {
  const cropped = new Uint8Array(size * size * 4);
  for (let row = 0; row < size; row++) {
    const from = ((y + row) * width + x) * 4;
    cropped.set(data.subarray(from, from + size * 4), row * size * 4);
  }
  return { data: cropped, width: size, height: size };
}

/** By the middles of its four edges, so that neither round corners nor a dark figure count. */
function edgeLight({ data, width, height }: Bitmap): boolean {
  const side = Math.min(width, height);
  if (side < SMALLEST) return false;
  const inset = Math.max(1, Math.round(side * 0.05));
  let [counted, light] = [0, 0];
  for (let step = 0; step <= 8; step++) {
    const along = Math.round(side * (0.3 + (0.4 * step) / 8));
    for (const pixel of [inset, side - 1 - inset].flatMap((line) => [line * width + along, along * width + line])) {
      const [red = 0, green = 0, blue = 0, alpha = 0] = data.subarray(pixel * 4, pixel * 4 + 4);
      if (alpha < OPAQUE) continue;
      counted++;
      if ((0.2126 * red + 0.7152 * green + 0.0722 * blue) / 255 >= 0.85) light++;
    }
  }
  return counted > 0 && light / counted >= 0.7;
}

export async function tileOf(png: Uint8Array): Promise<Rendered | null> {
  const { default: sharp } = await import('sharp');
  const { data, info } = await sharp(png)
    .toColorspace('srgb')
    .ensureAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  const bitmap = { data, width: info.width, height: info.height };
  const square = data.length === info.width * info.height * 4 ? opaqueSquare(bitmap) : undefined;
  if (!square || square.size < SMALLEST) return null;
  const tile = cropBitmap(bitmap, square);
  const small = await sharp(tile.data, { raw: { width: tile.width, height: tile.height, channels: 4 } })
    .resize(OUT_PX, OUT_PX, { withoutEnlargement: true })
    .png()
    .toBuffer();
  return { url: `data:image/png;base64,${small.toString('base64')}`, light: edgeLight(tile) };
}
