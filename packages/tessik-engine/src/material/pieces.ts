import { createHash } from 'node:crypto';
import { type Material, MaterialReader } from './material.ts';

/** A part of a sound that is worked on by itself, in frames. */
export interface Piece {
  from: number;
  to: number;
  /** Another one when it sounds otherwise, or what lies right around it. */
  key: string;
}

/** Each piece begins at a moment of its own, so that a change renews only those that it touches. In seconds. */
const EVERY = 6;
/** So long after that moment the quietest one is looked for. */
const WINDOW = 4;
/** What lies so near to a piece counts for how it sounds. */
export const AROUND = 1;
const LOOK = 0.02;

/** Whether it makes one piece: none is longer than 10 s. */
export const isShort = ({ frames, sampleRate }: Pick<Material, 'frames' | 'sampleRate'>): boolean =>
  frames <= (EVERY + WINDOW) * sampleRate;

/** Where the quietest moment of a sound lies. */
function quietest(channels: readonly Float32Array[], length: number): number {
  let best = 0;
  let least = Number.POSITIVE_INFINITY;
  for (let at = 0; at + length <= channels[0].length; at += length) {
    let power = 0;
    for (const channel of channels) for (let i = at; i < at + length; i++) power += channel[i] * channel[i];
    if (power >= least) continue;
    least = power;
    best = at + (length >> 1);
  }
  return best;
}

/** Cuts a sound where it rests. */
export function cutAtRests(material: Material): Piece[] {
  const { frames, sampleRate } = material;
  const reader = new MaterialReader(material);
  const read = (from: number, to: number) => {
    const left = new Float32Array(to - from);
    const right = new Float32Array(to - from);
    reader.read(from, left, right, 0, to - from);
    return [left, right];
  };
  try {
    const cuts = [0];
    for (let at = EVERY * sampleRate; at + WINDOW * sampleRate < frames; at += EVERY * sampleRate)
      cuts.push(at + quietest(read(at, at + WINDOW * sampleRate), Math.round(LOOK * sampleRate)));
    return cuts.map((from, index) => {
      const to = cuts[index + 1] ?? frames;
      const hash = createHash('sha256').update(JSON.stringify([to - from, sampleRate]));
      for (const channel of read(from - AROUND * sampleRate, to + AROUND * sampleRate))
        hash.update(new Uint8Array(channel.buffer));
      return { from, to, key: hash.digest('hex').slice(0, 32) };
    });
  } finally {
    reader.close();
  }
}
