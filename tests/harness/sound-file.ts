import { encodeWav } from '../../packages/tessik-engine/src/signal/index.ts';

/** A WAV file in one channel; `sound` gives its level, from -1 to 1, at each second. */
export function soundFile(seconds: number, sound: (second: number) => number, sampleRate = 8000): Uint8Array {
  const samples = Float32Array.from({ length: Math.round(seconds * sampleRate) }, (_, at) => sound(at / sampleRate));
  return encodeWav(samples, { sampleRate, channels: 1 }, { bitDepth: 16, dither: 'none' });
}
