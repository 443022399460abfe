/*
 * Produces a JPEG of a guest page with its secret boxes painted black. The boxes come from the
 * caller's measuring function and from a search of the page for the secret words, once before the
 * capture and once after it. Both sets are painted onto the raw pixels, and only then is the
 * picture scaled and encoded. If measuring, decoding or painting fails, the caller gets an error
 * and no picture.
 */
import type { ScreenShot } from '@lumivane/ai/bots/ports';
import type { SecretRects } from '@lumivane/ai/page-scripts';
import { mt } from '@lumivane/core/i18n';
import type { Guest } from '@lumivane/runtime/guests';

/** CSS pixels around a box: its border, the caret, and a page that moves a little. */
const MASK_PAD = 3;

export interface Bitmap {
  data: Uint8Array;
  width: number;
  height: number;
}

/** Paints boxes of the viewport over in black. */
export function blackOut({ data, width, height }: Bitmap, { w, h, rects }: SecretRects): void {
  if (rects.length === 0) return;
  // Without a size the divisions below give no usable numbers, so this throws and the caller
  // returns no picture. NaN ends here too.
  if (!(w > 0 && h > 0)) throw new Error('no viewport size');
  // Scales from CSS pixels to the bitmap and keeps to its edges. On a viewport 100 wide and a
  // bitmap 200 wide, a box at 10 that is 20 wide runs from 7 to 33 with its margin, which is 14 to
  // 66 in the bitmap.
  const column = (x: number) => Math.min(width, Math.max(0, (x * width) / w));
  const row = (y: number) => Math.min(height, Math.max(0, (y * height) / h));
  // One number stands for one pixel, which needs four channels. The view shares its bytes with the
  // bitmap, so painting changes it in place.
  const pixels = new Uint32Array(data.buffer, data.byteOffset, data.length / 4);
  // Read through the same view type, the bytes come out as opaque black in either byte order.
  const [black] = new Uint32Array(new Uint8Array([0, 0, 0, 255]).buffer);
  for (const [left, top, wide, high] of rects) {
    const from = Math.floor(column(left - MASK_PAD));
    const to = Math.ceil(column(left + wide + MASK_PAD));
    const last = Math.ceil(row(top + high + MASK_PAD));
    for (let y = Math.floor(row(top - MASK_PAD)); y < last; y++)
      if (from < to) pixels.fill(black!, y * width + from, y * width + to);
  }
}

/** Where the page shows these words, also in fields. They reach it by the protocol's search, never in a script. */
async function placesOf(guest: Guest, words: readonly string[]): Promise<SecretRects['rects']> {
  if (words.length === 0) return [];
  const rects: SecretRects['rects'] = [];
  await guest.send('DOM.enable');
  try {
    await guest.send('DOM.getDocument', { depth: 0 });
    for (const query of words) {
      const { searchId, resultCount } = await guest.send('DOM.performSearch', {
        query,
        includeUserAgentShadowDOM: true,
      });
      if (resultCount === 0) continue;
      const range = { searchId, fromIndex: 0, toIndex: Math.min(resultCount, 100) };
      const { nodeIds } = await guest.send('DOM.getSearchResults', range);
      for (const nodeId of nodeIds) {
        // What is not drawn has no place.
        const { quads } = await guest.send('DOM.getContentQuads', { nodeId }).catch(() => ({ quads: [] }));
        // A quad lists its corners clockwise from the top left, and the first and third are
        // enough: 10,10, 30,10, 30,15, 10,15 becomes 10, 10, 20, 5.
        for (const [left, top, , , right, bottom] of quads) rects.push([left, top, right - left, bottom - top]);
      }
    }
  } finally {
    // Not waited for, and a failure here must not replace the result or an earlier error.
    guest.send('DOM.disable').catch(() => {});
  }
  return rects;
}

/** The page as the model may see it. Secrets are measured before and after, since the page moves on meanwhile. */
export async function maskedPicture(
  guest: Guest,
  secretRects: () => Promise<SecretRects>,
  secrets: readonly string[],
): Promise<ScreenShot> {
  const measure = async () => {
    const [boxes, places] = await Promise.all([secretRects(), placesOf(guest, secrets)]);
    return { ...boxes, rects: [...boxes.rects, ...places] };
  };
  const unanswered = (error: unknown) => {
    console.warn('[bot-screen]', 'picture', String(error));
    return new Error(
      mt(
        '截不到图：页面没有响应，没法确认密码框都遮住了。等一下再试，或者先 browser_read',
        'No screenshot: the page is not responding, so password fields could not be masked. Try again in a moment, or run browser_read first',
      ),
    );
  };
  const { default: sharp } = await import('sharp');
  const before = await measure().catch((error) => Promise.reject(unanswered(error)));
  const png = await guest.capture('png').catch(() => new Uint8Array());
  // A failed capture arrives here as an empty one, so both get the same message.
  if (png.length === 0)
    throw new Error(
      mt(
        '截不到图：页面还没画出来，等一下再试',
        'No screenshot: the page has not been drawn yet; try again in a moment',
      ),
    );
  try {
    const after = await measure();
    const { data, info } = await sharp(png).ensureAlpha().raw().toBuffer({ resolveWithObject: true });
    const { width, height } = info;
    const seen = before.w > 0 && before.h > 0 ? before : after;
    blackOut({ data, width, height }, { ...seen, rects: [...before.rects, ...after.rects] });
    const picture = sharp(data, { raw: { width, height, channels: 4 } }).resize({
      width: 1280,
      withoutEnlargement: true,
    });
    const jpeg = await picture.jpeg({ quality: 70 }).toBuffer({ resolveWithObject: true });
    return { jpeg: jpeg.data, w: jpeg.info.width, h: jpeg.info.height };
  } catch (error) {
    throw unanswered(error);
  }
}
