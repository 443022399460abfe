import { isRecord } from '../formats/index.ts';

/** The text of a frame: JSON in which bytes stand as `{"$b": base64}` and a missing value as null. */
export type FrameText = string;

export const frameText = (frame: unknown, base64Of: (bytes: Uint8Array) => string): FrameText =>
  JSON.stringify(frame, function (this: Record<string, unknown>, key: string, value: unknown) {
    // Node's buffers turn themselves into something else before they arrive here as `value`.
    const raw = this[key];
    if (raw instanceof Uint8Array) return { $b: base64Of(raw) };
    if (ArrayBuffer.isView(raw)) return { $b: base64Of(new Uint8Array(raw.buffer, raw.byteOffset, raw.byteLength)) };
    if (raw instanceof ArrayBuffer) return { $b: base64Of(new Uint8Array(raw)) };
    return value === undefined ? null : value;
  });

/** What a frame's text says; undefined when it is no JSON. */
export function openFrame(text: FrameText, bytesOf: (base64: string) => Uint8Array): unknown {
  try {
    return JSON.parse(text, (_key, value: unknown) => {
      if (!isRecord(value) || typeof value.$b !== 'string' || Object.keys(value).length !== 1) return value;
      return bytesOf(value.$b);
    });
  } catch {
    return undefined;
  }
}
