export interface TextEncoding {
  name: 'utf-8' | 'utf-16le' | 'utf-16be' | 'gb18030';
  /** How many bytes at the start are the byte-order mark. */
  mark: number;
}

function decodes(bytes: Uint8Array, name: string): boolean {
  try {
    new TextDecoder(name, { fatal: true }).decode(bytes);
    return true;
  } catch {
    return false;
  }
}

function hasDecoder(name: string): boolean {
  try {
    return Boolean(new TextDecoder(name));
  } catch {
    return false;
  }
}

const count = (text: string, wanted: RegExp): number => text.match(wanted)?.length ?? 0;

/** For each place in a UTF-8 text that can't be read, how many characters beyond ASCII must be fine. */
const FINE_FOR_DAMAGED = 10;

/** Where a text was cut or joined, half a character may be left, which must not garble all the others. */
function isDamagedUtf8(bytes: Uint8Array): boolean {
  const text = new TextDecoder().decode(bytes);
  return count(text, /[^\0-\x7f\ufffd]/gu) >= FINE_FOR_DAMAGED * count(text, /\ufffd+/g);
}

/** How a text file is written: by its mark, else UTF-8 if that is possible, else as older Chinese systems do. */
export function encodingOf(bytes: Uint8Array): TextEncoding {
  const [first, second, third] = bytes;
  if (first === 0xef && second === 0xbb && third === 0xbf) return { name: 'utf-8', mark: 3 };
  if (first === 0xff && second === 0xfe) return { name: 'utf-16le', mark: 2 };
  if (first === 0xfe && second === 0xff) return { name: 'utf-16be', mark: 2 };
  const isUtf8 = decodes(bytes, 'utf-8') || !hasDecoder('gb18030') || isDamagedUtf8(bytes);
  return { name: isUtf8 ? 'utf-8' : 'gb18030', mark: 0 };
}

/** The text of a file of unknown encoding, without its mark. */
export function decodeText(bytes: Uint8Array): string {
  const { name, mark } = encodingOf(bytes);
  return new TextDecoder(name, { ignoreBOM: true }).decode(bytes.subarray(mark));
}
