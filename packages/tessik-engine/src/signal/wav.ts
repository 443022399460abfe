import type { DeliveryOutput, ReleaseMetadata } from '@lumivane/core/music';

/** Where a WAV file keeps the tags of a release. */
const INFO: Record<keyof ReleaseMetadata, string> = {
  title: 'INAM',
  artist: 'IART',
  album: 'IPRD',
  composer: 'IMUS',
  genre: 'IGNR',
  date: 'ICRD',
  track: 'ITRK',
  copyright: 'ICOP',
  comment: 'ICMT',
  isrc: 'ISRC',
};

/** One chunk of a RIFF file; the next begins at an even place. */
function chunk(name: string, ...parts: Buffer[]): Buffer {
  const body = Buffer.concat(parts);
  const head = Buffer.alloc(8);
  head.write(name, 'latin1');
  head.writeUInt32LE(body.length, 4);
  return Buffer.concat([head, body, Buffer.alloc(body.length % 2)]);
}

function infoChunk(info: ReleaseMetadata = {}): Buffer {
  const entries = Object.entries(INFO).flatMap(([field, name]) => {
    const text = info[field as keyof ReleaseMetadata];
    return text ? [chunk(name, Buffer.from(`${text}\0`, 'utf8'))] : [];
  });
  return entries.length > 0 ? chunk('LIST', Buffer.from('INFO'), ...entries) : Buffer.alloc(0);
}

function formatChunks(channels: number, frames: number, sampleRate: number, bits: 16 | 24 | 32): Buffer {
  const float = bits === 32;
  const format = Buffer.alloc(float ? 18 : 16);
  format.writeUInt16LE(float ? 3 : 1, 0);
  format.writeUInt16LE(channels, 2);
  format.writeUInt32LE(sampleRate, 4);
  format.writeUInt32LE((sampleRate * channels * bits) / 8, 8);
  format.writeUInt16LE((channels * bits) / 8, 12);
  format.writeUInt16LE(bits, 14);
  if (!float) return chunk('fmt ', format);
  const count = Buffer.alloc(4);
  count.writeUInt32LE(frames);
  return Buffer.concat([chunk('fmt ', format), chunk('fact', count)]);
}

/** Noise between -1 and 1, from two even sources (TPDF): what rounding loses becomes a steady, quiet hiss. */
function noiseSource(): () => number {
  let state = 0x2545f491;
  const next = () => {
    state ^= state << 13;
    state ^= state >>> 17;
    state ^= state << 5;
    return (state >>> 0) / 2 ** 32;
  };
  return () => next() - next();
}

/** Rounds to whole steps. Shaped, each error is made good by the samples after it, where the ear hears less of it. */
function quantise(samples: Float32Array, channels: number, bits: 16 | 24, dither: DeliveryOutput['dither']): Buffer {
  const full = 2 ** (bits - 1);
  const step = bits / 8;
  const bytes = Buffer.alloc(samples.length * step);
  const noise = noiseSource();
  const errors = new Float64Array(channels * 2);
  for (let i = 0; i < samples.length; i++) {
    const last = (i % channels) * 2;
    const shaped = dither === 'shaped' ? 1.5 * errors[last] - 0.6 * errors[last + 1] : 0;
    const wanted = samples[i] * full - shaped;
    const value = Math.round(wanted + (dither === 'none' ? 0 : noise()));
    const written = Math.min(Math.max(value, -full), full - 1);
    errors[last + 1] = errors[last];
    errors[last] = Math.min(Math.max(written - wanted, -2), 2);
    bytes.writeIntLE(written, i * step, step);
  }
  return bytes;
}

/** A WAV file of interleaved sound. What is louder than full scale is cut off, except in floats. */
export function encodeWav(
  samples: Float32Array,
  { sampleRate, channels = 2, info }: { sampleRate: number; channels?: number; info?: ReleaseMetadata | undefined },
  { bitDepth = 24, dither = bitDepth === 16 ? 'tpdf' : 'none' }: Pick<DeliveryOutput, 'bitDepth' | 'dither'> = {},
): Uint8Array {
  const format = formatChunks(channels, samples.length / channels, sampleRate, bitDepth === '32f' ? 32 : bitDepth);
  const data =
    bitDepth === '32f'
      ? Buffer.from(samples.buffer, samples.byteOffset, samples.byteLength)
      : quantise(samples, channels, bitDepth, dither);
  const file = chunk('RIFF', Buffer.from('WAVE'), format, infoChunk(info), chunk('data', data));
  return new Uint8Array(file.buffer, file.byteOffset, file.byteLength);
}

/** The file with markers in it, as editors for sound and film show them. */
export function withMarkers(wav: Uint8Array, markers: readonly { frame: number; label: string }[]): Uint8Array {
  const numbers = (...values: number[]) => {
    const bytes = Buffer.alloc(values.length * 4);
    for (const [index, value] of values.entries()) bytes.writeUInt32LE(value, index * 4);
    return bytes;
  };
  const points = markers.map(({ frame }, index) =>
    Buffer.concat([numbers(index + 1, frame), Buffer.from('data'), numbers(0, 0, frame)]),
  );
  const labels = markers.map(({ label }, index) => chunk('labl', numbers(index + 1), Buffer.from(`${label}\0`)));
  const cues = chunk('cue ', numbers(markers.length), ...points);
  const file = Buffer.concat([wav, cues, chunk('LIST', Buffer.from('adtl'), ...labels)]);
  file.writeUInt32LE(file.length - 8, 4);
  return file;
}
