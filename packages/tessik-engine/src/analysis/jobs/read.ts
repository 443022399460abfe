/*
 * Turns a file, or pieces of decoded material, into plain channels with their rate and length. A
 * file is decoded whole and then cut to the wanted stretch, while pieces are mixed down to one
 * channel on a common timeline. Places count in seconds, pieces in frames.
 */
import { basename } from 'node:path';
import { decodeWhole, type Material, readAll } from '../../material/index.ts';

export { monoOf } from '../../signal/index.ts';

/** A stretch of a file, in seconds; the whole file without one. */
export interface Place {
  path: string;
  from?: number;
  to?: number;
}

export interface Sound {
  channels: Float32Array[];
  sampleRate: number;
  seconds: number;
}

export class Unreadable extends Error {}

export async function readSound({ path, from = 0, to }: Place): Promise<Sound> {
  const sound = await decodeWhole(path).catch(() => undefined);
  const length = sound?.channelData[0]?.length ?? 0;
  // A failed decoding and an empty file end alike, with only the file's name as the message.
  if (!sound || length === 0) throw new Unreadable(basename(path));
  const { sampleRate } = sound;
  const first = Math.min(Math.round(from * sampleRate), length - 1);
  // At least one sample is kept: from 10 in a file of 96000 samples at 48000 Hz gives 95999 to
  // 96000.
  const last = to === undefined ? length : Math.min(length, Math.max(first + 1, Math.round(to * sampleRate)));
  // These are views on the decoded samples, not copies.
  const channels = sound.channelData.map((samples) => samples.subarray(first, last));
  return { channels, sampleRate, seconds: (last - first) / sampleRate };
}

/** Pieces of decoded sound, each from a frame of the song on. */
export interface Pieces {
  sampleRate: number;
  pieces: { material: Material; start: number; offset: number; length?: number }[];
}

/** All of them at once, from the song's start. */
export function readPieces({ pieces, sampleRate }: Pieces): Sound {
  const lengthOf = ({ material, offset, length = Number.POSITIVE_INFINITY }: Pieces['pieces'][number]) =>
    Math.max(0, Math.min(length, material.frames - offset));
  // Without pieces this is 0, and the sound is empty rather than an error.
  const end = pieces.reduce((last, piece) => Math.max(last, piece.start + lengthOf(piece)), 0);
  const mono = new Float32Array(end);
  for (const piece of pieces) {
    const { material, start, offset } = piece;
    const [left, right] = readAll(material);
    const last = offset + lengthOf(piece);
    // Overlapping pieces add up. With start 100 and offset 20, frame 20 lands at 100.
    for (let i = offset; i < last; i++) mono[start + i - offset] += (left[i] + right[i]) / 2;
  }
  return { channels: [mono], sampleRate, seconds: end / sampleRate };
}
