import type { DeliveryOutput, ReleaseMetadata } from '@lumivane/core/music';

/** Where a WAV file keeps the tags of a release. */
const INFO: Record<Exclude<keyof ReleaseMetadata, 'cover'>, string> = {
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

function formatChunks(channels: number, frames: number, sampleRate: number, bits: number, float: boolean): Buffer {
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

/**
 * Rounds to whole steps. Shaped, each error is made good by the samples after it, where the ear hears less of it. The
 * function writes one piece after the other to its place.
 */
function quantiser(channels: number, bits: 16 | 24, dither: DeliveryOutput['dither']) {
  const full = 2 ** (bits - 1);
  const step = bits / 8;
  const noise = noiseSource();
  const errors = new Float64Array(channels * 2);
  return (samples: Float32Array, bytes: Buffer, at: number): void => {
    for (let i = 0; i < samples.length; i++) {
      const last = (i % channels) * 2;
      const shaped = dither === 'shaped' ? 1.5 * errors[last] - 0.6 * errors[last + 1] : 0;
      const wanted = samples[i] * full - shaped;
      const value = Math.round(wanted + (dither === 'none' ? 0 : noise()));
      const written = Math.min(Math.max(value, -full), full - 1);
      errors[last + 1] = errors[last];
      errors[last] = Math.min(Math.max(written - wanted, -2), 2);
      const place = at + i * step;
      for (let byte = 0; byte < step; byte++) bytes[place + byte] = written >> (8 * byte);
    }
  };
}

function copyFloats(samples: Float32Array, bytes: Buffer, at: number): void {
  bytes.set(new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength), at);
}

/** Sizes of 32 bits end here. */
const MOST_BYTES = 0xffffffff;

/** All that stands before the sound. Beyond 4 GB the sizes have a chunk of their own (RF64). */
function headOf(chunks: Buffer, frames: number, dataBytes: number): Buffer {
  const head = Buffer.alloc(12);
  const data = Buffer.alloc(8);
  head.write('RIFF    WAVE', 'latin1');
  data.write('data', 'latin1');
  const riffBytes = 4 + chunks.length + 8 + dataBytes + (dataBytes % 2);
  const isLong = riffBytes > MOST_BYTES;
  head.writeUInt32LE(isLong ? MOST_BYTES : riffBytes, 4);
  data.writeUInt32LE(isLong ? MOST_BYTES : dataBytes, 4);
  if (!isLong) return Buffer.concat([head, chunks, data]);
  head.write('RF64', 'latin1');
  const sizes = Buffer.alloc(28);
  sizes.writeBigUInt64LE(BigInt(riffBytes + 36), 0);
  sizes.writeBigUInt64LE(BigInt(dataBytes), 8);
  sizes.writeBigUInt64LE(BigInt(frames), 16);
  return Buffer.concat([head, chunk('ds64', sizes), chunks, data]);
}

interface WavSound {
  sampleRate: number;
  channels?: number;
  info?: ReleaseMetadata | undefined;
}

/** What stands before the sound of a WAV file. */
export function wavHead(
  frames: number,
  { sampleRate, channels = 2, info }: WavSound,
  bits: number,
  isFloat = bits === 32,
): Buffer {
  const chunks = Buffer.concat([formatChunks(channels, frames, sampleRate, bits, isFloat), infoChunk(info)]);
  return headOf(chunks, frames, (frames * channels * bits) / 8);
}

type Encoding = Pick<DeliveryOutput, 'bitDepth' | 'dither'>;

/**
 * A WAV file for so many frames, which come piece by piece as interleaved sound. What is louder than full scale is cut off,
 * except in floats.
 */
export function wavOf(
  frames: number,
  sound: WavSound,
  { bitDepth = 24, dither = bitDepth === 16 ? 'tpdf' : 'none' }: Encoding = {},
): { file: Uint8Array; add(samples: Float32Array): void } {
  const bits = bitDepth === '32f' ? 32 : bitDepth;
  const { channels = 2 } = sound;
  const dataBytes = (frames * channels * bits) / 8;
  const head = wavHead(frames, sound, bits);
  const file = Buffer.from(new ArrayBuffer(head.length + dataBytes + (dataBytes % 2)));
  file.set(head);
  const write = bits === 32 ? copyFloats : quantiser(channels, bits, dither);
  let at = head.length;
  return {
    file: new Uint8Array(file.buffer),
    add(samples) {
      write(samples, file, at);
      at += (samples.length * bits) / 8;
    },
  };
}

export function encodeWav(samples: Float32Array, sound: WavSound, encoding?: Encoding): Uint8Array {
  const { file, add } = wavOf(samples.length / (sound.channels ?? 2), sound, encoding);
  add(samples);
  return file;
}

/** The file with markers in it, as editors for sound and film show them. Files of more than 4 GB can't hold any. */
export function withMarkers(
  wav: Uint8Array,
  markers: readonly { frame: number; label: string }[],
): Uint8Array | undefined {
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
  if (file.length - 8 > MOST_BYTES) return undefined;
  file.writeUInt32LE(file.length - 8, 4);
  return file;
}
