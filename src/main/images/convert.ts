/*
 * Brings picture bytes within a side limit and a size limit, in a type that models take. Bytes
 * that already comply come back as the same buffer, which callers can use to tell that nothing
 * changed. Others are encoded anew, as PNG if that is small enough, else as JPEG of falling
 * quality and then falling size. If any of this throws on macOS, the system's converter makes a
 * PNG first and the conversion runs once more.
 */
import { execFile } from 'node:child_process';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import sharp from 'sharp';

/** Model services refuse more than 8,000 pixels, and more than 5 MB as base64. */
const MAX_SIDE = 7000;
const MAX_ENCODED_BYTES = 4_500_000;

interface Picture {
  bytes: Buffer;
  type: string;
}

/**
 * Base64 makes 4 characters of 3 bytes, about 1.33 times as many; 1.37 leaves some room. The
 * largest buffer that passes has 3,284,671 bytes.
 */
const isSmallEnough = (bytes: Buffer) => bytes.length * 1.37 <= MAX_ENCODED_BYTES;
const decode = (bytes: Buffer) => sharp(bytes, { failOn: 'error', autoOrient: true });

/** The type by content, for the four that models take. */
function sniff(bytes: Buffer): string | undefined {
  // Latin-1 gives one character per byte, so signatures compare byte by byte. Twelve bytes reach
  // just to the end of `WEBP`, which follows `RIFF` and a four-byte length.
  const head = bytes.toString('latin1', 0, 12);
  if (head.startsWith('\x89PNG')) return 'image/png';
  if (head.startsWith('\xff\xd8\xff')) return 'image/jpeg';
  if (/^GIF8[79]a/.test(head)) return 'image/gif';
  return head.startsWith('RIFF') && head.endsWith('WEBP') ? 'image/webp' : undefined;
}

async function convert(source: Buffer, maxSide: number): Promise<Picture> {
  const { width, height } = (await decode(source).metadata()).autoOrient;
  // At most 1, so nothing is enlarged. For 10,000 x 2,000 and a limit of 7,000 it is 0.7, which
  // gives 7,000 x 1,400.
  const fitting = Math.min(1, maxSide / Math.max(width, height));
  // Rounding could take the short side of a very thin picture to 0, hence the minimum of 1.
  const scaled = (scale: number) =>
    decode(source).resize(Math.max(1, Math.round(width * scale)), Math.max(1, Math.round(height * scale)), {
      fit: 'fill',
    });
  // JPEG has no transparency, so see-through parts are laid on white.
  const jpeg = (scale: number, quality: number) =>
    scaled(scale).flatten({ background: 'white' }).jpeg({ quality }).toBuffer();

  const png = await scaled(fitting).png().toBuffer();
  if (isSmallEnough(png)) return { bytes: png, type: 'image/png' };
  for (const quality of [85, 70, 50, 30]) {
    const bytes = await jpeg(fitting, quality);
    if (isSmallEnough(bytes)) return { bytes, type: 'image/jpeg' };
  }
  // Needs no other end: the sides halve each round, down to 1 pixel if need be, until the bytes
  // fit.
  for (let scale = fitting / 2; ; scale /= 2) {
    const bytes = await jpeg(scale, 70);
    if (isSmallEnough(bytes)) return { bytes, type: 'image/jpeg' };
  }
}

/** macOS reads more formats, such as HEIC and BMP. */
async function convertBySystem(bytes: Buffer): Promise<Buffer> {
  // A folder of its own for each call keeps conversions that run at once from sharing `in` and
  // `out.png`.
  const folder = await mkdtemp(join(tmpdir(), 'kq-img-'));
  const [from, to] = [join(folder, 'in'), join(folder, 'out.png')];
  try {
    await writeFile(from, bytes);
    await promisify(execFile)('/usr/bin/sips', ['-s', 'format', 'png', from, '--out', to], { timeout: 15_000 });
    return await readFile(to);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

async function keepOrConvert(bytes: Buffer, maxSide: number): Promise<Picture> {
  const type = sniff(bytes);
  if (!type || !isSmallEnough(bytes)) return convert(bytes, maxSide);
  // These are the sides as stored, before any turning, which doesn't matter for the longer of the
  // two.
  const { width, height } = await decode(bytes).metadata();
  if (Math.max(width, height) > maxSide) return convert(bytes, maxSide);
  // A sound header says nothing about the pixels behind it.
  await decode(bytes).resize(8, 8, { fit: 'fill' }).raw().toBuffer();
  return { bytes, type };
}

/** The same bytes where a model takes them, else converted and shrunk. Throws for what cannot be decoded. */
export const fitForModels = (bytes: Buffer, maxSide = MAX_SIDE): Promise<Picture> =>
  keepOrConvert(bytes, maxSide).catch(async (error) => {
    if (process.platform !== 'darwin') throw error;
    return convert(await convertBySystem(bytes), maxSide);
  });
