import { isRecord, parseJson } from '../../formats/index.ts';
import type { BotId } from '../files.ts';

/** One picture of a bot's screen. `n` counts the frames of one client; 0 is an old picture that was asked for. */
export interface BotFrame {
  botId: BotId;
  n: number;
  at: number;
  w: number;
  h: number;
  jpeg: Uint8Array;
}

// Two bytes that begin no text, the header's length in two more, the header as JSON, the picture.
const MAGIC = [0xff, 0xb7] as const;
const START = 4;

/** A frame as one binary message of the bots' socket. */
export function screenFrameBytes({ botId, n, at, w, h, jpeg }: BotFrame): Uint8Array<ArrayBuffer> {
  const header = new TextEncoder().encode(JSON.stringify({ botId, n, at, w, h }));
  if (header.length > 0xffff) throw new Error('The header of a screen frame is too long.');
  const bytes = new Uint8Array(START + header.length + jpeg.length);
  bytes.set(MAGIC);
  new DataView(bytes.buffer).setUint16(2, header.length);
  bytes.set(header, START);
  bytes.set(jpeg, START + header.length);
  return bytes;
}

/** The frame that a binary message carries, sharing its memory; null when it is none. */
export function parseScreenFrame(message: ArrayBuffer | ArrayBufferView): BotFrame | null {
  const bytes = ArrayBuffer.isView(message)
    ? new Uint8Array(message.buffer, message.byteOffset, message.byteLength)
    : new Uint8Array(message);
  if (bytes.length < START || bytes[0] !== MAGIC[0] || bytes[1] !== MAGIC[1]) return null;
  const end = START + new DataView(bytes.buffer, bytes.byteOffset).getUint16(2);
  if (bytes.length < end) return null;
  const header = parseJson(new TextDecoder().decode(bytes.subarray(START, end)));
  if (!isRecord(header)) return null;
  const { botId, n, at, w, h } = header;
  if (typeof botId !== 'string') return null;
  const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);
  return isNumber(n) && isNumber(at) && isNumber(w) && isNumber(h)
    ? { botId, n, at, w, h, jpeg: bytes.subarray(end) }
    : null;
}
