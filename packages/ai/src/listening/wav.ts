/** What models that hear are sent: no provider listens to more than 16 kHz. */
export const AUDIO_SR = 16_000;
/** So much of a clip is sent, whatever its file holds. */
export const CLIP_MAX_S = 40;

export interface Pcm {
  sampleRate: number;
  channels: number;
  frames: number;
  /** Interleaved, nominally between -1 and 1. */
  data: Float32Array;
}

const PCM = 1;
const FLOAT = 3;
const EXTENSIBLE = 0xfffe;

const nameAt = (view: DataView, at: number) =>
  String.fromCharCode(...[0, 1, 2, 3].map((index) => view.getUint8(at + index)));

function int24At(view: DataView, at: number): number {
  return view.getUint16(at, true) | (view.getInt8(at + 2) << 16);
}

/** Reads one sample of a format; nothing for a format that is unknown. */
function sampleReader(tag: number, bits: number): ((view: DataView, at: number) => number) | undefined {
  if (tag === FLOAT && bits === 32) return (view, at) => view.getFloat32(at, true);
  if (tag === FLOAT && bits === 64) return (view, at) => view.getFloat64(at, true);
  if (tag !== PCM) return undefined;
  if (bits === 8) return (view, at) => (view.getUint8(at) - 128) / 128;
  if (bits === 16) return (view, at) => view.getInt16(at, true) / 32_768;
  if (bits === 24) return (view, at) => int24At(view, at) / 8_388_608;
  return bits === 32 ? (view, at) => view.getInt32(at, true) / 2_147_483_648 : undefined;
}

/** The sound of a WAV file; null when the bytes are none that can be read. */
export function readWav(bytes: Uint8Array): Pcm | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (bytes.length < 44 || nameAt(view, 0) !== 'RIFF' || nameAt(view, 8) !== 'WAVE') return null;
  let format: { tag: number; channels: number; sampleRate: number; bits: number } | undefined;
  for (let at = 12; at + 8 <= bytes.length; ) {
    const name = nameAt(view, at);
    const size = view.getUint32(at + 4, true);
    const body = at + 8;
    if (name === 'fmt ' && size >= 16 && body + Math.min(size, 26) <= bytes.length) {
      const tag = view.getUint16(body, true);
      format = {
        tag: tag === EXTENSIBLE && size >= 26 ? view.getUint16(body + 24, true) : tag,
        channels: view.getUint16(body + 2, true),
        sampleRate: view.getUint32(body + 4, true),
        bits: view.getUint16(body + 14, true),
      };
    }
    if (name === 'data' && format) return samplesOf(view, body, Math.min(size, bytes.length - body), format);
    at = body + size + (size % 2);
  }
  return null;
}

function samplesOf(
  view: DataView,
  start: number,
  length: number,
  { tag, channels, sampleRate, bits }: { tag: number; channels: number; sampleRate: number; bits: number },
): Pcm | null {
  const read = sampleReader(tag, bits);
  if (!read || channels === 0 || sampleRate === 0) return null;
  const step = bits / 8;
  const frames = Math.floor(length / (step * channels));
  const data = new Float32Array(frames * channels);
  for (let index = 0; index < data.length; index++) data[index] = read(view, start + index * step);
  return { sampleRate, channels, frames, data };
}

/** One channel at another rate. Each sample is the mean of those it stands for, which keeps out what would alias. */
export function toMono({ sampleRate, channels, frames, data }: Pcm, rate = AUDIO_SR, maxS = CLIP_MAX_S): Float32Array {
  const used = Math.min(frames, Math.floor(maxS * sampleRate));
  const mono = new Float32Array(used);
  for (let frame = 0; frame < used; frame++) {
    let sum = 0;
    for (let channel = 0; channel < channels; channel++) sum += data[frame * channels + channel]!;
    mono[frame] = sum / channels;
  }
  if (sampleRate === rate) return mono;
  const ratio = sampleRate / rate;
  const result = new Float32Array(Math.floor(used / ratio));
  for (let index = 0; index < result.length; index++) {
    const from = index * ratio;
    const to = Math.min(from + ratio, used);
    let sum = 0;
    let weights = 0;
    for (let frame = Math.floor(from); frame < to; frame++) {
      const overlap = Math.min(frame + 1, to) - Math.max(frame, from);
      sum += mono[frame]! * overlap;
      weights += overlap;
    }
    result[index] = weights > 0 ? sum / weights : 0;
  }
  return result;
}

/** A WAV file of one channel with 16 bits. */
export function wav16(samples: Float32Array, rate = AUDIO_SR): Uint8Array {
  const view = new DataView(new ArrayBuffer(44 + samples.length * 2));
  const name = (at: number, text: string) => {
    for (const [index, letter] of [...text].entries()) view.setUint8(at + index, letter.charCodeAt(0));
  };
  name(0, 'RIFF');
  view.setUint32(4, 36 + samples.length * 2, true);
  name(8, 'WAVEfmt ');
  view.setUint32(16, 16, true);
  view.setUint16(20, PCM, true);
  view.setUint16(22, 1, true);
  view.setUint32(24, rate, true);
  view.setUint32(28, rate * 2, true);
  view.setUint16(32, 2, true);
  view.setUint16(34, 16, true);
  name(36, 'data');
  view.setUint32(40, samples.length * 2, true);
  for (const [index, sample] of samples.entries())
    view.setInt16(44 + index * 2, Math.round(Math.min(Math.max(sample, -1), 1) * 32_767), true);
  return new Uint8Array(view.buffer);
}

/** A file's sound as models are sent it; null when it holds none. */
export function encodeClip(bytes: Uint8Array): { wav: Uint8Array; seconds: number } | null {
  const pcm = readWav(bytes);
  if (!pcm || pcm.frames === 0) return null;
  const mono = toMono(pcm);
  return { wav: wav16(mono), seconds: mono.length / AUDIO_SR };
}
