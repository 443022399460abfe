import { readFile, stat, writeFile } from 'node:fs/promises';
import { basename, resolve } from 'node:path';
import { REFUSALS } from '@lumivane/core/music';
import { placeOf, refusal, type Song } from '../engine/index.ts';

/** Players read a picture whole before the song begins. */
const MOST_BYTES = 10 * 2 ** 20;
const STARTS = [Buffer.from([0x89, 0x50, 0x4e, 0x47]), Buffer.from([0xff, 0xd8, 0xff])];

/** Where the picture of a release lies; refused when it is none that sound files can hold. */
export async function coverAt(song: Song, given: string): Promise<string> {
  const path = placeOf(song.folder, resolve(song.folder, given));
  const size = await stat(path).then(
    (found) => (found.isFile() ? found.size : 0),
    () => undefined,
  );
  const name = basename(path);
  if (size === undefined)
    throw refusal(REFUSALS.fileMissing, `找不到封面：${name}`, `The cover picture is not there: ${name}`);
  if (size > MOST_BYTES)
    throw refusal(REFUSALS.fileFormat, `封面最大 10 MB：${name}`, `A cover picture may have 10 MB at most: ${name}`);
  const bytes = await readFile(path);
  if (!STARTS.some((start) => bytes.subarray(0, start.length).equals(start)))
    throw refusal(
      REFUSALS.fileFormat,
      `封面要是 PNG 或 JPEG 图片：${name}`,
      `The cover has to be a PNG or JPEG picture: ${name}`,
    );
  return path;
}

const PICTURE = 6;

/** The block that holds the picture of a FLAC file. */
function pictureIn(flac: Buffer): Buffer {
  for (let at = 4; at + 4 <= flac.length; ) {
    const end = at + 4 + flac.readUIntBE(at + 1, 3);
    if ((flac[at] & 0x7f) === PICTURE) return flac.subarray(at + 4, end);
    at = end;
  }
  throw new Error('There is no picture in the file');
}

/** Tags for `ffmpeg` by which an Ogg file holds the picture of a FLAC file: it can't take one by itself. */
export async function writePictureTag(flac: string, to: string): Promise<void> {
  const block = pictureIn(await readFile(flac)).toString('base64');
  await writeFile(to, `;FFMETADATA1\nMETADATA_BLOCK_PICTURE=${block.replaceAll('=', '\\=')}\n`);
}
