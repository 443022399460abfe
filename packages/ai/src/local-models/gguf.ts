/** The bytes of a header's value by the number of its type. Texts (8) and lists (9) say their own length. */
const SIZES: Record<number, number> = { 0: 1, 1: 1, 2: 2, 3: 2, 4: 4, 5: 4, 6: 4, 7: 1, 10: 8, 11: 8, 12: 8 };
const TEXT = 8;
const LIST = 9;
const MAGIC = 0x46554747;

/** The context length that the beginning of a GGUF file names, if any. */
export function contextLengthOf(head: Uint8Array): number | undefined {
  const view = new DataView(head.buffer, head.byteOffset, head.byteLength);
  let at = 4;

  function number(size: 4 | 8): number {
    const value = size === 4 ? view.getUint32(at, true) : Number(view.getBigUint64(at, true));
    at += size;
    return value;
  }

  function text(): Uint8Array {
    const length = number(8);
    at += length;
    return head.subarray(at - length, at);
  }

  function skip(type: number, count = 1): void {
    if (type in SIZES) at += SIZES[type]! * count;
    else if (type === TEXT) for (let n = 0; n < count; n++) text();
    else if (type === LIST) for (let n = 0; n < count; n++) skip(number(4), number(8));
    else throw new RangeError(`Unknown type ${type}`);
  }

  // Every step reads further on, so that whatever the file claims, its end is met as a RangeError.
  try {
    if (view.getUint32(0, true) !== MAGIC || number(4) < 2) return undefined;
    number(8);
    for (let left = number(8); left > 0; left--) {
      const name = new TextDecoder().decode(text());
      const type = number(4);
      if (name.endsWith('.context_length') && [4, 5, 10, 11].includes(type)) return number(4) || undefined;
      skip(type);
    }
  } catch (error) {
    if (!(error instanceof RangeError)) throw error;
  }
  return undefined;
}
