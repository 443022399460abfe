/*
 * Checks the picture functions with images that sharp draws on the spot, reading results back to
 * compare their real format and size. The cases follow a picture from a single check, through the
 * repair of a whole history, to the shrinking of requests that hold many.
 */
import { randomBytes } from 'node:crypto';
import type { ImageBlock } from '@lumivane/ai/messages';
import { setLang } from '@lumivane/core/i18n';
import sharp, { type Sharp } from 'sharp';
import { expect, it } from 'vitest';
import { fitTogether, repairHistory, safeImage } from './index.ts';

// The notes are translated, and the tests look for English words in them.
setLang('en');

const plain = (width: number, height: number) => sharp({ create: { width, height, channels: 3, background: 'red' } });
/**
 * Random pixels hardly compress: side 1300 gives 5,070,000 raw bytes, so its PNG stays over the
 * size limit and a JPEG must come out.
 */
const noise = (side: number) =>
  sharp(randomBytes(side * side * 3), { raw: { width: side, height: side, channels: 3 } });
/**
 * `bytes` counts bytes of the picture, not base64 characters, and cuts it off there.
 */
const base64 = async (picture: Sharp, bytes?: number) => (await picture.toBuffer()).toString('base64', 0, bytes);

// The WebP is light but too wide, so it is scaled by 7/9 and becomes a PNG. The TIFF is converted
// for its type, and orientation 6 swaps its sides.
it.each<[string, Sharp, string]>([
  ['a huge PNG', plain(10_000, 2000).png(), 'png 7000x1400'],
  ['a wide WebP of few bytes', plain(9000, 90).webp(), 'png 7000x70'],
  ['a heavy PNG', noise(1300).png(), 'jpeg 1300x1300'],
  ['a turned TIFF', plain(30, 20).withMetadata({ orientation: 6 }).tiff(), 'png 20x30'],
  ['a mislabelled GIF', plain(30, 20).gif(), 'gif 30x20'],
])('makes %s fit for a model', async (_, picture, expected) => {
  // Each case claims to be a PNG, so the returned type has to come from the content.
  const { data, mimeType } = (await safeImage({ data: await base64(picture), mimeType: 'image/png' })) as ImageBlock;
  const { format, width, height } = await sharp(Buffer.from(data, 'base64')).metadata();
  expect([`${format} ${width}x${height}`, mimeType]).toEqual([expected, `image/${format}`]);
});

// `AAAA` is valid base64 but holds only 3 bytes, under the minimum of 16. The two cut pictures
// still begin with a proper signature, so only decoding them shows the damage.
it.each([
  ['not base64: ☃', 'corrupted'],
  ['AAAA', 'empty'],
  [randomBytes(64).toString('base64'), 'A image/heic image isn’t supported'],
  [await base64(noise(200).png(), 400), 'isn’t supported'],
  [await base64(noise(200).jpeg(), 4000), 'isn’t supported'],
])('puts a note in the place of unusable picture %#', async (data, note) => {
  expect(await safeImage({ data, mimeType: 'image/heic' })).toEqual({
    type: 'text',
    text: expect.stringContaining(note),
  });
});

it('repairs a history once, and leaves its sound pictures as they are', async () => {
  const good = { type: 'image', data: await base64(plain(9, 9).png()), mimeType: 'image/png' };
  const content = [good, { ...good, data: 'AAAA' }];
  const history = [{ content: 'words' }, { content }];
  // The second run counts 0 because the good block is remembered as checked and the bad one is now
  // text.
  expect([await repairHistory(history), await repairHistory(history)]).toEqual([1, 0]);
  expect(content[0]).toBe(good);
  expect(content[1]?.type).toBe('text');
});

it('makes pictures smaller only where a request holds many', async () => {
  const picture = async (width: number) => ({
    type: 'image',
    data: await base64(plain(width, 9).png()),
    mimeType: 'image/png',
  });
  const [wide, small] = [await picture(3000), await picture(9)];
  // One wide and 19 small pictures make exactly 20, the most that pass untouched, so the very same
  // object must return.
  const few = { messages: [{ content: [wide, ...Array(19).fill(small)] }] };
  expect(await fitTogether(few)).toBe(few);
  // The 21st picture sits in another message, as the count covers the whole request. Now the 3,000
  // pixel picture shrinks to 2,000, while the small ones stay as they were.
  const many = await fitTogether({ messages: [{ content: 'words' }, ...few.messages, { content: [small] }] });
  const [first, second] = (many.messages[1]?.content ?? []) as ImageBlock[];
  expect([(await sharp(Buffer.from(first!.data, 'base64')).metadata()).width, second]).toEqual([2000, small]);
});
