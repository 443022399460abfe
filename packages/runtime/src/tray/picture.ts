import { inflateSync } from 'node:zlib';

export interface Picture {
  width: number;
  height: number;
  /** Four bytes for each pixel: opacity, red, green, blue. */
  pixels: Buffer;
}

/** Reads a PNG file with eight bits for each of red, green, blue and opacity. */
export function readPicture(png: Uint8Array): Picture {
  const file = Buffer.from(png);
  const [width, height] = [file.readUInt32BE(16), file.readUInt32BE(20)];
  if (file[24] !== 8 || file[25] !== 6 || file[28] !== 0) throw new Error('This kind of PNG file can’t be shown here.');
  const parts: Buffer[] = [];
  for (let at = 8; at < file.length; ) {
    const size = file.readUInt32BE(at);
    if (file.toString('latin1', at + 4, at + 8) === 'IDAT') parts.push(file.subarray(at + 8, at + 8 + size));
    at += size + 12;
  }
  const rows = unfilter(inflateSync(Buffer.concat(parts)), width * 4, height);
  const pixels = Buffer.alloc(rows.length);
  for (let at = 0; at < rows.length; at += 4) {
    pixels[at] = rows[at + 3]!;
    rows.copy(pixels, at + 1, at, at + 3);
  }
  return { width, height, pixels };
}

/** Each row is stored as its difference from what is left of it and above it. */
function unfilter(data: Buffer, length: number, height: number): Buffer {
  const rows = Buffer.alloc(length * height);
  for (let row = 0; row < height; row++) {
    const filter = data[row * (length + 1)];
    for (let at = 0; at < length; at++) {
      const place = row * length + at;
      const left = at >= 4 ? rows[place - 4]! : 0;
      const above = row > 0 ? rows[place - length]! : 0;
      const corner = at >= 4 && row > 0 ? rows[place - length - 4]! : 0;
      const guess = [0, left, above, (left + above) >> 1, paeth(left, above, corner)][filter!]!;
      rows[place] = data[row * (length + 1) + 1 + at]! + guess;
    }
  }
  return rows;
}

function paeth(left: number, above: number, corner: number): number {
  const straight = left + above - corner;
  const [a, b, c] = [left, above, corner].map((value) => Math.abs(straight - value)) as [number, number, number];
  return a <= b && a <= c ? left : b <= c ? above : corner;
}
