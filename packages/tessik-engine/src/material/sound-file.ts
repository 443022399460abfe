import { type FileHandle, open } from 'node:fs/promises';
import decode from 'audio-decode';

/** What lies between two frames sounds again and again while a key is held. */
export interface SampleLoop {
  start: number;
  end: number;
}

export interface DecodedSound {
  channelData: Float32Array[];
  sampleRate: number;
  loop?: SampleLoop | undefined;
}

const PIECE_BYTES = 2 ** 22;
/** Instead of a size: whoever wrote the file didn't know it yet, or it took more than 32 bits. */
const UNKNOWN = 0xffffffff;

interface WavPlan {
  format: Buffer;
  start: number;
  end: number;
  loop?: SampleLoop | undefined;
}

async function piece(file: FileHandle, at: number, length: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, at);
  return buffer.subarray(0, bytesRead);
}

/** The first loop of a `smpl` chunk; its last frame is part of it. */
function loopIn(chunk: Buffer): SampleLoop | undefined {
  if (chunk.length < 60 || chunk.readUInt32LE(28) === 0) return undefined;
  return { start: chunk.readUInt32LE(44), end: chunk.readUInt32LE(48) + 1 };
}

/** The loop of a WAV file from which a FLAC file was made: its chunks are kept in blocks of their own. */
async function flacLoop(file: FileHandle): Promise<SampleLoop | undefined> {
  if ((await piece(file, 0, 4)).toString('latin1') !== 'fLaC') return undefined;
  for (let at = 4; ; ) {
    const head = await piece(file, at, 16);
    if (head.length < 16) return undefined;
    const isApplication = (head[0] & 0x7f) === 2;
    if (isApplication && head.toString('latin1', 4, 8) === 'riff' && head.toString('latin1', 8, 12) === 'smpl')
      return loopIn(await piece(file, at + 16, Math.min(head.readUInt32LE(12), 60)));
    if (head[0] & 0x80) return undefined;
    at += 4 + head.readUIntBE(1, 3);
  }
}

/** Where the sound of a WAV file lies, also of one beyond 4 GB (RF64). Undefined for other files. */
export async function readWavPlan(file: FileHandle): Promise<WavPlan | undefined> {
  const head = await piece(file, 0, 12);
  if (!/^(RIFF|RF64|BW64)....WAVE$/s.test(head.toString('latin1'))) return undefined;
  const { size } = await file.stat();
  let format: Buffer | undefined;
  let data: { start: number; end: number } | undefined;
  let loop: SampleLoop | undefined;
  let longSize = 0;
  for (let at = head.length; ; ) {
    const chunk = await piece(file, at, 8);
    const name = chunk.toString('latin1', 0, 4);
    const isChunk = chunk.length === 8 && /^[ -~]{4}$/.test(name);
    if (!isChunk) return format && data && { format, ...data, loop };
    const start = at + 8;
    let length = chunk.readUInt32LE(4);
    if (name === 'ds64') longSize = Number((await piece(file, start, 16)).readBigUInt64LE(8));
    if (name === 'fmt ') format = await piece(file, start, Math.min(length, 64));
    if (name === 'smpl') loop = loopIn(await piece(file, start, Math.min(length, 60)));
    if (name === 'data' && !data) {
      if (length === UNKNOWN && longSize > 0) length = longSize;
      const isKnown = length > 0 && length !== UNKNOWN;
      data = { start, end: isKnown ? Math.min(start + length, size) : size };
    }
    at = name === 'data' ? (data?.end ?? size) : start + length;
    // Chunks begin at even places, but not every program keeps to that.
    if (length % 2 === 1 && (await piece(file, at, 1))[0] === 0) at++;
  }
}

async function* soundBytes(file: FileHandle, { start, end }: WavPlan): AsyncGenerator<Uint8Array> {
  for (let at = start; at < end; ) {
    const bytes = await piece(file, at, Math.min(PIECE_BYTES, end - at));
    if (bytes.length === 0) return;
    at += bytes.length;
    yield bytes;
  }
}

const PCM = 1;
const MP3 = 0x55;
const EXTENSIBLE = 0xfffe;

/** What kind of sound it is; the general format names the real one further on. */
function codecOf(format: Buffer): number {
  const named = format.readUInt16LE(0);
  return named === EXTENSIBLE && format.length >= 26 ? format.readUInt16LE(24) : named;
}

/** As the decoder wants it: with nothing between the format and the sound. */
async function* plainWav(file: FileHandle, plan: WavPlan): AsyncGenerator<Uint8Array> {
  const format = Buffer.from(plan.format);
  // Samples of 20 or 24 bits may stand in the upper part of larger ones.
  const bits = (format.readUInt16LE(12) * 8) / format.readUInt16LE(2);
  if (codecOf(format) === PCM && Number.isInteger(bits)) format.writeUInt16LE(bits, 14);
  const head = Buffer.alloc(28);
  head.write('RIFF    WAVEfmt ', 'latin1');
  head.writeUInt32LE(format.length, 16);
  head.write('data', 20, 'latin1');
  head.writeUInt32LE(UNKNOWN, 24);
  yield Buffer.concat([head.subarray(0, 20), format, head.subarray(20)]);
  yield* soundBytes(file, plan);
}

/** Where each channel of a surround sound belongs, by their number: left, right or both. The deep one is left out. */
const SURROUND: Record<number, string> = { 3: 'lrc', 4: 'lrLR', 5: 'lrcLR', 6: 'lrc-LR', 7: 'lrc-CLR', 8: 'lrc-LRLR' };
const SIDE_GAIN = Math.SQRT1_2;
/** Frames a second. A file that claims less would grow without end when it is brought to a song's rate. */
const RATES = { least: 1000, most: 1_000_000 };

/** Whatever comes from the middle or from behind is heard, too. */
function inStereo({ channelData: channels, sampleRate }: DecodedSound): DecodedSound {
  if (!(sampleRate >= RATES.least && sampleRate <= RATES.most))
    throw new Error(`no sound: ${sampleRate} frames a second`);
  const places = SURROUND[channels.length];
  if (!places) return { channelData: channels.slice(0, 2), sampleRate };
  const mixed = ['l', 'r'].map((side, index) => {
    const sum = Float32Array.from(channels[index]);
    for (const [channel, place] of [...places].entries()) {
      const isHeard = channel > 1 && (place.toLowerCase() === 'c' || place.toLowerCase() === side);
      if (isHeard) for (let i = 0; i < sum.length; i++) sum[i] += channels[channel][i] * SIDE_GAIN;
    }
    return sum;
  });
  return { channelData: mixed, sampleRate };
}

/**
 * The sound in a file in one channel or two, piece by piece: recordings may be larger than the memory. Throws for a file
 * without sound.
 */
export async function* decodeFile(path: string): AsyncGenerator<DecodedSound> {
  await using file = await open(path);
  const wav = await readWavPlan(file);
  if (!wav) {
    yield { ...inStereo(await decode(await file.readFile())), loop: await flacLoop(file) };
    return;
  }
  const isMp3 = codecOf(wav.format) === MP3;
  const pieces = isMp3 ? decode(soundBytes(file, wav), 'mp3') : decode(plainWav(file, wav), 'wav');
  for await (const one of pieces) yield { ...inStereo(one), loop: wav.loop };
}

/** All of it at once. */
export async function decodeWhole(path: string): Promise<DecodedSound> {
  const pieces: DecodedSound[] = [];
  for await (const one of decodeFile(path)) pieces.push(one);
  const [first] = pieces;
  if (!first || pieces.length === 1) return first ?? { channelData: [], sampleRate: 0 };
  const frames = pieces.reduce((sum, { channelData }) => sum + channelData[0].length, 0);
  const channelData = first.channelData.map((_, channel) => {
    const whole = new Float32Array(frames);
    let at = 0;
    for (const one of pieces) {
      whole.set(one.channelData[channel], at);
      at += one.channelData[channel].length;
    }
    return whole;
  });
  return { channelData, sampleRate: first.sampleRate };
}
