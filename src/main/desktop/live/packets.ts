/*
 * Cuts a byte stream into packets, each a 4-byte big-endian length, a type byte and a body, and
 * turns frames and events into records. Bytes of an unfinished packet stay in the reader until
 * later chunks complete it, so each process needs a reader of its own.
 */
import type { DesktopLiveFrame } from '@lumivane/core/channels';

const LONGEST_PACKET = 16 * 1024 * 1024;
const FRAME = 0x46;
const EVENT = 0x45;
const FRAME_HEAD = 12;

export interface StreamEvent {
  event?: string;
  code?: string;
  message?: string;
  w?: number;
  h?: number;
}

export type StreamRecord = { frame: DesktopLiveFrame } | { event: StreamEvent };

function readFrame(body: Buffer): StreamRecord[] {
  if (body.length <= FRAME_HEAD) return [];
  // A copy: the page gets these bytes alone, not the buffer that they came in.
  const jpeg = new Uint8Array(body.subarray(FRAME_HEAD));
  return [{ frame: { jpeg, w: body.readUInt16BE(0), h: body.readUInt16BE(2), at: body.readDoubleBE(4) } }];
}

function readEvent(body: Buffer): StreamRecord[] {
  try {
    const event: unknown = JSON.parse(body.toString());
    return typeof event === 'object' && event !== null ? [{ event }] : [];
  } catch {
    return [];
  }
}

/** Takes the output of one streamer as it comes, and gives what has arrived whole. */
export function createPacketReader(): (chunk: Buffer) => StreamRecord[] {
  let chunks: Buffer[] = [];
  let size = 0;
  let wanted = 4;

  return (chunk) => {
    chunks.push(chunk);
    size += chunk.length;
    // Joining waits until enough has come, so a large frame isn't copied again for each of its
    // chunks.
    if (size < wanted) return [];
    let rest = Buffer.concat(chunks, size);
    const records: StreamRecord[] = [];
    wanted = 4;
    while (rest.length >= 4) {
      const length = rest.readUInt32BE(0);
      // After a wrong length no later packet boundary can be found, so this throws rather than
      // skips.
      if (length < 1 || length > LONGEST_PACKET) throw new Error(`bad packet length ${length}`);
      wanted = 4 + length;
      if (rest.length < wanted) break;
      // The length counts the type byte: with 6, the packet ends before byte 10 and the body is
      // bytes 5 to 9.
      const body = rest.subarray(5, wanted);
      if (rest[4] === FRAME) records.push(...readFrame(body));
      if (rest[4] === EVENT) records.push(...readEvent(body));
      rest = rest.subarray(wanted);
      wanted = 4;
    }
    chunks = [rest];
    size = rest.length;
    return records;
  };
}
