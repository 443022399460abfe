/*
 * Brings pictures into a format that Claude Code accepts, and counts those that can't be. The
 * leading bytes decide the format and the declared type is only a fallback; accepted pictures keep
 * their data, while other recognised ones are converted.
 */
import { safeImage } from '../../images/index.ts';
import type { Img } from '../adapter/index.ts';

const SIGNATURES = {
  jpeg: /^\xff\xd8\xff/,
  png: /^\x89PNG\r\n\x1a\n/,
  gif: /^GIF8[79]a/,
  webp: /^RIFF.{4}WEBP/s,
  tiff: /^(?:II\*\0|MM\0\*)/,
  heic: /^.{4}ftyp(?:hei[cxms]|hev[cx]|mif1|msf1|avif)/s,
  bmp: /^BM/,
};
const ACCEPTED = /^image\/(?:jpeg|png|gif|webp)$/;

export type Sniffed = keyof typeof SIGNATURES;
export type ToPng = (bytes: Buffer) => Promise<Buffer | null> | Buffer | null;

/**
 * Latin-1 turns each byte into one character, so the patterns work on bytes. Twelve are enough for
 * the longest, `RIFF`, four size bytes and `WEBP`.
 */
export const sniffImage = (bytes: Buffer): Sniffed | undefined =>
  (Object.keys(SIGNATURES) as Sniffed[]).find((kind) => SIGNATURES[kind].test(bytes.toString('latin1', 0, 12)));

/** A picture that is too large as PNG comes as JPEG. */
async function convert(bytes: Buffer): Promise<Buffer | null> {
  const block = await safeImage({ data: bytes.toString('base64') });
  return block.type === 'image' ? Buffer.from(block.data, 'base64') : null;
}

async function acceptable({ data, mimeType }: Img, toPng: ToPng): Promise<Img | undefined> {
  const bytes = Buffer.from(data, 'base64');
  const kind = sniffImage(bytes);
  // A PNG declared as `image/jpeg` leaves as `image/png`. With unknown bytes, `image/JPG` becomes
  // `image/jpeg`.
  const type = kind ? `image/${kind}` : mimeType.toLowerCase().replace('jpg', 'jpeg');
  if (ACCEPTED.test(type)) return { data, mimeType: type };
  const converted = kind && (await toPng(bytes));
  // Sniffed again because the converter may have returned a JPEG.
  return converted
    ? { data: converted.toString('base64'), mimeType: `image/${sniffImage(converted) ?? 'png'}` }
    : undefined;
}

/** Claude Code fails a whole turn on a picture of any other format. */
export async function normalizeClaudeImages(given: Img[] = [], toPng: ToPng = convert) {
  const images: Img[] = [];
  for (const image of given) {
    // A failed conversion drops this picture only; the others keep their order.
    const sound = await acceptable(image, toPng).catch(() => undefined);
    if (sound) images.push(sound);
  }
  return { images, dropped: given.length - images.length };
}
