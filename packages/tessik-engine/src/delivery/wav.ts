/*
 * Turns interleaved float samples into the bytes of a WAV file: a header, then the samples as 16
 * or 24 bit integers or as 32 bit floats. The header is longer for floats, so encodeWav takes its
 * length as the place where the sound begins. Dither applies to integers alone and is on by
 * default at 16 bits.
 */
import type { ExportOptions } from '@lumivane/core/music';

const HEADER = 44;
/** Floats need the longer form of the format's chunk, and a count of the frames. */
const FLOAT_HEADER = 58;

/** Noise of two even sources (TPDF): what is lost by rounding becomes a steady, quiet hiss. */
function dithered(random: { state: number }): number {
  let { state } = random;
  const next = () => {
    // A xorshift step: a state of zero would stay zero for good, so the seed must be another
    // number.
    state ^= state << 13;
    state ^= state >>> 17;
    state ^= state << 5;
    return (state >>> 0) / 2 ** 32;
  };
  const noise = next() - next();
  random.state = state;
  return noise;
}

function header(channels: number, frames: number, sampleRate: number, bits: 16 | 24 | 32): Uint8Array {
  const float = bits === 32;
  const length = float ? FLOAT_HEADER : HEADER;
  const bytes = new Uint8Array(length);
  const view = new DataView(bytes.buffer);
  const text = (at: number, word: string) => bytes.set(new TextEncoder().encode(word), at);
  const frameBytes = (channels * bits) / 8;
  text(0, 'RIFF');
  view.setUint32(4, Math.min(length - 8 + frames * frameBytes, 0xffffffff), true);
  text(8, 'WAVEfmt ');
  // The two further bytes give the length of an extension and stay zero; the next chunk then
  // starts at 20 + 18 = 38.
  view.setUint32(16, float ? 18 : 16, true);
  view.setUint16(20, float ? 3 : 1, true);
  view.setUint16(22, channels, true);
  view.setUint32(24, sampleRate, true);
  view.setUint32(28, sampleRate * frameBytes, true);
  view.setUint16(32, frameBytes, true);
  view.setUint16(34, bits, true);
  if (float) {
    text(38, 'fact');
    view.setUint32(42, 4, true);
    view.setUint32(46, frames, true);
  }
  text(length - 8, 'data');
  view.setUint32(length - 4, Math.min(frames * frameBytes, 0xffffffff), true);
  return bytes;
}

/** A WAV file of interleaved sound. What is louder than full scale is cut off, except in floats. */
export function encodeWav(
  samples: Float32Array,
  { sampleRate, channels = 2 }: { sampleRate: number; channels?: number },
  { bitDepth = 24, dither = bitDepth === 16 }: ExportOptions = {},
): Uint8Array {
  const bits = bitDepth === '32f' ? 32 : bitDepth;
  const start = header(channels, samples.length / channels, sampleRate, bits);
  const bytes = new Uint8Array(start.length + (samples.length * bits) / 8);
  bytes.set(start);
  if (bits === 32) {
    bytes.set(new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength), start.length);
    return bytes;
  }
  const full = 2 ** (bits - 1);
  const random = { state: 0x2545f491 };
  let at = start.length;
  for (let i = 0; i < samples.length; i++) {
    const noise = dither ? dithered(random) : 0;
    // There is one step less above zero than below: at 16 bits 1.0 becomes 32768 and is cut to
    // 32767, while -1.0 keeps -32768. Clamping comes after the noise, which can push a peak over
    // the edge.
    const value = Math.min(Math.max(Math.round(samples[i] * full + noise), -full), full - 1);
    bytes[at++] = value;
    bytes[at++] = value >> 8;
    if (bits === 24) bytes[at++] = value >> 16;
  }
  return bytes;
}
