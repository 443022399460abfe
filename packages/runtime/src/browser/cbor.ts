// The browser's protocol as bytes (CBOR, RFC 8949, as far as it uses that). Pictures and files stay bytes there.

/** Opens each message, and each record and list within; its length follows as four bytes. */
const ENVELOPE = [0xd8, 0x18, 0x5a];
export const HEAD = ENVELOPE.length + 4;
const [LIST, RECORD, END, BINARY, DOUBLE] = [0x9f, 0xbf, 0xff, 0xd6, 0xfb];
const SIMPLE = new Map<unknown, number>([
  [false, 0xf4],
  [true, 0xf5],
  [null, 0xf6],
]);

/** Of the message that begins there. */
export const lengthOf = (bytes: Buffer): number => HEAD + bytes.readUInt32BE(ENVELOPE.length);

/**
 * The kind takes the upper three bits. A size below 24 fits into the lower five, so a text of 5
 * bytes opens with 0x65; otherwise 26 stands there and four bytes follow.
 */
function withSize(kind: number, size: number): Buffer {
  if (size < 24) return Buffer.of((kind << 5) | size);
  const bytes = Buffer.of((kind << 5) | 26, 0, 0, 0, 0);
  bytes.writeUInt32BE(size, 1);
  return bytes;
}

/** Of bytes, and what JSON can say. */
export function encode(value: unknown): Buffer {
  // Each byte in the map is above zero, so the check for truth below also catches false and null.
  const simple = SIMPLE.get(value);
  if (simple) return Buffer.of(simple);
  if (typeof value === 'string') {
    const text = Buffer.from(value);
    return Buffer.concat([withSize(3, text.length), text]);
  }
  if (typeof value === 'number') {
    // A negative number goes as its distance from -1: -500 as 499. Fractions, and whole numbers
    // from 2 ** 31 on either way, go as doubles.
    if (Number.isInteger(value) && Math.abs(value) < 2 ** 31)
      return value < 0 ? withSize(1, -1 - value) : withSize(0, value);
    const bytes = Buffer.of(DOUBLE, 0, 0, 0, 0, 0, 0, 0, 0);
    bytes.writeDoubleBE(value, 1);
    return bytes;
  }
  if (Buffer.isBuffer(value)) return Buffer.concat([Buffer.of(BINARY), withSize(2, value.length), value]);
  const items = Array.isArray(value)
    ? [Buffer.of(LIST), ...value.map(encode)]
    : [
        Buffer.of(RECORD),
        ...Object.entries(value!).flatMap(([key, item]) => (item === undefined ? [] : [encode(key), encode(item)])),
      ];
  const head = Buffer.from([...ENVELOPE, 0, 0, 0, 0]);
  const whole = Buffer.concat([head, ...items, Buffer.of(END)]);
  // Counts what follows the head, END included: 2 for an empty list.
  whole.writeUInt32BE(whole.length - HEAD, ENVELOPE.length);
  return whole;
}

/**
 * The inner functions share `at`, and each leaves it just past what it has read, so that nested
 * items follow one another.
 */
export function decode(bytes: Buffer): unknown {
  let at = 0;

  // An info of 24 to 27 means that the size follows in 1, 2, 4 or 8 bytes; readUIntBE reads six at
  // most.
  function size(info: number): number {
    if (info < 24) return info;
    const length = 1 << (info - 24);
    at += length;
    return length === 8 ? Number(bytes.readBigUInt64BE(at - length)) : bytes.readUIntBE(at - length, length);
  }

  function list(): unknown[] {
    const all = [];
    while (bytes[at] !== END) all.push(item());
    at++;
    return all;
  }

  function record(): Record<string, unknown> {
    const all: Record<string, unknown> = {};
    while (bytes[at] !== END) {
      const key = item() as string;
      // An assignment would take this one for the prototype.
      if (key === '__proto__') Object.defineProperty(all, key, { value: item(), enumerable: true });
      else all[key] = item();
    }
    at++;
    return all;
  }

  function item(): unknown {
    const first = bytes[at++]!;
    if (first === RECORD) return record();
    if (first === LIST) return list();
    if (first === ENVELOPE[0]) {
      // The length is skipped, as END closes what is inside; `at` is one byte past the start
      // already.
      at += HEAD - 1;
      return item();
    }
    if (first === DOUBLE) {
      at += 8;
      return bytes.readDoubleBE(at - 8);
    }
    for (const [value, byte] of SIMPLE) if (byte === first) return value;
    // BINARY is a mark before a byte string, whose own first byte tells the size. `first` keeps
    // the mark, so the kind is 6 and the last case applies.
    const number = size((first === BINARY ? bytes[at++]! : first) & 31);
    const kind = first >> 5;
    if (kind === 0) return number;
    if (kind === 1) return -1 - number;
    at += number;
    if (kind === 3) return bytes.toString('utf8', at - number, at);
    if (kind === 2) return bytes.toString('utf16le', at - number, at);
    // Shares its memory with the message.
    if (first === BINARY) return bytes.subarray(at - number, at);
    throw new Error(`The browser has sent what nobody can read: ${first} at ${at}.`);
  }
  return item();
}
