import { encodingOf } from '@lumivane/core/text';

const MAX_BYTES = 3_000_000;
const META_REACH = 4096;

/** Stops at the size limit. When the connection or the time fails later on, what has come is kept. */
async function readBytes({ body }: Response): Promise<{ bytes: Uint8Array; whole: boolean }> {
  const bytes = new Uint8Array(MAX_BYTES);
  const reader = body?.getReader();
  let length = 0;
  try {
    while (length < MAX_BYTES) {
      const piece: Uint8Array | undefined = (await reader?.read())?.value;
      if (!piece) return { bytes: bytes.subarray(0, length), whole: true };
      bytes.set(piece.subarray(0, MAX_BYTES - length), length);
      length += piece.length;
    }
  } catch (error) {
    if (length === 0) throw error;
  }
  reader?.cancel().catch(() => {});
  return { bytes: bytes.subarray(0, length), whole: false };
}

const charsetIn = (text = '') => /(?:charset|encoding)\s*=\s*["']?\s*([\w-]+)/i.exec(text)?.[1];

/** By the byte order mark, the header, the page's own word, or else by the look of the bytes. */
function decode(bytes: Uint8Array, type: string): string {
  const guess = encodingOf(bytes);
  const start = new TextDecoder('latin1').decode(bytes.subarray(0, META_REACH));
  const tags = /^$|html|xml/.test(type) ? (start.match(/<(?:meta|\?xml)[^<>]*/gi) ?? []) : [];
  const declared = charsetIn(type) ?? tags.map((tag) => charsetIn(tag)).find(Boolean);
  try {
    // Pages that name the older sets use the characters of the newest all the same.
    if (declared && guess.mark === 0)
      return new TextDecoder(declared.replace(/^gb(k|2312)$/i, 'gb18030')).decode(bytes);
  } catch {
    // No encoding has that name.
  }
  return new TextDecoder(guess.name).decode(bytes);
}

export const contentType = ({ headers }: Response): string => (headers.get('content-type') ?? '').toLowerCase();

/** An answer's text, as much of it as may be read. */
export async function readBody(response: Response): Promise<{ body: string; whole: boolean }> {
  const { bytes, whole } = await readBytes(response);
  // A character that was cut in two would spoil the guess; no encoding in question has a byte below 0x30 inside one.
  const end = whole ? 0 : bytes.findLastIndex((byte) => byte < 0x30) + 1;
  return { body: decode(end > bytes.length / 2 ? bytes.subarray(0, end) : bytes, contentType(response)), whole };
}
