import { pack, unpack } from './values.ts';

/** What a socket carries: text, or the bytes that belong to the text before them. */
export type Frame = string | Uint8Array<ArrayBuffer>;

/** One text frame, then one binary frame for each byte array in the message, which is a list or a record. */
export function toFrames(message: unknown): Frame[] {
  const { text, bytes } = pack(message);
  return [`${bytes.length || ''}${text}`, ...(bytes as Uint8Array<ArrayBuffer>[])];
}

/** Puts the frames of one socket together again, in order. */
export function frameReader(deliver: (message: unknown) => void): (frame: Frame) => void {
  let text = '';
  let missing = 0;
  let bytes: Uint8Array[] = [];
  return (frame) => {
    if (typeof frame === 'string') {
      const start = frame.search(/[^\d]/);
      missing = Number(frame.slice(0, start));
      text = frame.slice(start);
      bytes = [];
    } else {
      if (missing === 0) throw new Error('Bytes arrived that no message announced.');
      bytes.push(frame);
      missing--;
    }
    if (missing === 0) deliver(unpack(text, bytes));
  };
}

/** A frame as the package `ws` gives it. */
export const fromSocket = (data: Buffer, binary: boolean): Frame =>
  binary ? new Uint8Array(data.buffer as ArrayBuffer, data.byteOffset, data.byteLength) : data.toString();
