import { isRecord } from '../formats/index.ts';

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

/**
 * `mark` is a text that nobody else can know, so that no value can pass for bytes. Members without a value stand as
 * `missing`: the computer writes null, a page leaves them out.
 */
export function framePieces(frame: unknown, mark: string, missing: null | undefined = null): FramePiece[] {
  const found: Uint8Array[] = [];
  const text = JSON.stringify(frame, function (this: Record<string, unknown>, key: string, value: unknown) {
    // Node's buffers turn themselves into something else before they arrive here as `value`.
    const bytes = bytesOf(this[key]);
    if (!bytes) return value === undefined ? missing : value;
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

/** What a frame's text says; undefined when it is no JSON. */
export function openFrame(text: string, fromBase64: (base64: string) => Uint8Array): unknown {
  try {
    return JSON.parse(text, (_key, value: unknown) => {
      if (!isRecord(value) || typeof value.$b !== 'string' || Object.keys(value).length !== 1) return value;
      return fromBase64(value.$b);
    });
  } catch {
    return undefined;
  }
}
