import { resample, stretch } from '../../material/index.ts';
import { encodeWav, findOnsets, monoOf } from '../../signal/index.ts';
import type { Sound } from './read.ts';

/** At another speed and another pitch, each by itself. */
export function bent({ channels, sampleRate }: Sound, rate: number, semitones = 0): Float32Array[] {
  const ratio = 2 ** (semitones / 12);
  // Played faster it is higher and shorter; the stretching then makes up for the length.
  const moved = semitones === 0 ? channels : resample(channels, sampleRate * ratio, sampleRate);
  const length = Math.max(1, Math.round(channels[0].length / rate));
  if (length === moved[0].length) return moved;
  const anchors: [number, number][] = [
    [0, 0],
    [length, moved[0].length],
  ];
  return stretch(moved, anchors, findOnsets(monoOf(moved), sampleRate));
}

export function wavOf(channels: Float32Array[], sampleRate: number, bitDepth: 16 | 24 | '32f' = 24): Uint8Array {
  const count = channels.length;
  const samples = new Float32Array(channels[0].length * count);
  for (const [index, channel] of channels.entries())
    for (let i = 0; i < channel.length; i++) samples[i * count + index] = channel[i];
  return encodeWav(samples, { sampleRate, channels: count }, { bitDepth });
}
