/**
 * The text of a frame, in pieces: JSON in which a missing value is null and bytes stand as `{"$b": base64}`. A piece of
 * bytes stands for their base64, so that nobody has to hold or build a large frame's text at once.
 */
export type FramePiece = string | Uint8Array;

function bytesOf(value: unknown): Uint8Array | null {
  if (value instanceof Uint8Array) return value;
  if (value instanceof ArrayBuffer) return new Uint8Array(value);
  return ArrayBuffer.isView(value) ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength) : null;
}

/** Node's buffers write themselves out number by number, which for a large file takes the better part of a minute. */
const writesItself = (value: unknown): value is Uint8Array =>
  typeof value === 'object' && value instanceof Uint8Array && 'toJSON' in value;
const plainBytes = (value: unknown): unknown =>
  writesItself(value) ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength) : value;

/** The same record or list, with plain bytes among its members. */
function withPlainBytes(value: object): object {
  if (Array.isArray(value)) return value.some(writesItself) ? value.map(plainBytes) : value;
  for (const key in value)
    if (writesItself((value as Record<string, unknown>)[key]))
      return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, plainBytes(member)]));
  return value;
}

/**
 * `mark` is a text that nobody else can know, so that no value can pass for bytes. Members without a value stand as
 * `missing`: the computer writes null, a page leaves them out.
 */
export function framePieces(frame: unknown, mark: string, missing: null | undefined = null): FramePiece[] {
  const found: Uint8Array[] = [];
  const text = JSON.stringify(frame, (_key, value: unknown) => {
    if (value === undefined) return missing;
    if (typeof value !== 'object' || value === null) return value;
    const bytes = bytesOf(value);
    if (!bytes) return withPlainBytes(value);
    found.push(bytes);
    return { $b: mark };
  });
  const pieces: FramePiece[] = [];
  for (const [place, part] of text.split(mark).entries()) {
    const before = found[place - 1];
    if (before) pieces.push(before);
    pieces.push(part);
  }
  return pieces;
}

/** Puts bytes in the place of their text, at any depth. A reviver would cost three times as much. */
export function withBytes(value: unknown, fromBase64: (base64: string) => Uint8Array): unknown {
  if (typeof value !== 'object' || value === null) return value;
  const record = value as Record<string, unknown>;
  if (typeof record.$b === 'string' && Object.keys(record).length === 1) return fromBase64(record.$b);
  for (const key in record) {
    const member = record[key];
    if (typeof member === 'object' && member !== null) record[key] = withBytes(member, fromBase64);
  }
  return record;
}

/** What a frame's text says; undefined when it is no JSON. */
export function openFrame(text: string, fromBase64: (base64: string) => Uint8Array): unknown {
  let frame: unknown;
  try {
    frame = JSON.parse(text);
  } catch {
    return undefined;
  }
  return withBytes(frame, fromBase64);
}
