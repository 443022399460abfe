/*
 * Provides the sounds of one export as WAV files and describes each of them for the objects that
 * refer to it. Recordings are split, copied or left where they are, and rendered stretches are
 * encoded. All names come from one shared set, and recordings are remembered by their path, so
 * clips of the same recording share its sounds. Files written here must not exist before, and they
 * are read back so that the description fits what lies on the disk.
 */
import { constants } from 'node:fs';
import { copyFile, open, writeFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { type DeliveryOutput, fileNameOf } from '@lumivane/core/music';
import { wavHead } from '../../signal/index.ts';
import { encode } from '../encoder.ts';
import type { Sound } from './mobs.ts';
import { shortened } from './shortened.ts';
import { readWav, type WavFile } from './wav-file.ts';

/** One sound, or the left and the right one. */
export type Channels = [Sound] | [left: Sound, right: Sound];

export interface SoundOptions {
  /** Where sounds are written. */
  folder: string;
  /** Sounds that stay as they are needn't be copied there: they are read once more. */
  isEmbedded: boolean;
  isSplit: boolean;
  signal: AbortSignal;
}

/**
 * Limits how much is held in memory at once: with 24-bit stereo, a piece is 393,216 bytes.
 */
const PIECE_FRAMES = 2 ** 16;

/** Writes each channel of a stereo file to one of its own, with every sample as it is. */
async function splitWav(wav: WavFile, paths: readonly string[], signal: AbortSignal): Promise<void> {
  const { summary, frames, sampleBytes, sampleRate, isFloat } = wav;
  await using from = await open(wav.path);
  await using left = await open(paths[0], 'wx');
  await using right = await open(paths[1], 'wx');
  const files = [left, right];
  // Writing to an open handle goes on where the last write ended, so the head, the pieces and the
  // padding follow each other without positions.
  for (const file of files)
    await file.writeFile(wavHead(frames, { sampleRate, channels: 1 }, sampleBytes * 8, isFloat));
  for (let at = 0; at < frames; at += PIECE_FRAMES) {
    signal.throwIfAborted();
    const count = Math.min(PIECE_FRAMES, frames - at);
    const both = Buffer.alloc(count * sampleBytes * 2);
    // `summary` stands for everything before the samples, so its length is where they begin.
    const { bytesRead } = await from.read(both, 0, both.length, summary.length + at * sampleBytes * 2);
    if (bytesRead < both.length) throw shortened(wav.path);
    for (const [channel, file] of files.entries()) {
      const own = Buffer.alloc(count * sampleBytes);
      for (let i = 0; i < own.length; i += sampleBytes) {
        // Frames hold left and right in turn. With 3 bytes per sample, the second sample of the
        // right channel (`i` = 3) starts at byte 9.
        const sample = i * 2 + channel * sampleBytes;
        for (let byte = 0; byte < sampleBytes; byte++) own[i + byte] = both[sample + byte];
      }
      await file.writeFile(own);
    }
  }
  // WAV chunks are padded to an even size: 5 frames of 24 bits are 15 bytes and get one zero more.
  if ((frames * sampleBytes) % 2 === 1) for (const file of files) await file.writeFile(Buffer.alloc(1));
}

/** Puts the sounds of a song where its AAF file finds them, each under a name of its own. */
export class Sounds {
  private readonly options: SoundOptions;
  private readonly names = new Set<string>();
  /**
   * Holds promises and not results, so a second clip that asks during the copying waits for the
   * same files instead of writing them again.
   */
  private readonly known = new Map<string, Promise<Channels>>();

  constructor(options: SoundOptions) {
    this.options = options;
  }

  /** Names that differ on every system, also where capitals don't count. */
  private namesFor(name: string, endings: readonly string[]): string[] {
    // All endings share one number, and none is claimed unless all are free: if `Take.L` is taken,
    // the pair becomes `Take (2).L` and `Take (2).R`. Nothing is awaited between the test and the
    // claim, so calls that run side by side can't get the same name.
    for (let number = 1; ; number++) {
      const wanted = endings.map((ending) => `${name}${number === 1 ? '' : ` (${number})`}${ending}`);
      const keys = wanted.map((one) => one.normalize('NFC').toLowerCase());
      if (keys.some((key) => this.names.has(key))) continue;
      for (const key of keys) this.names.add(key);
      return wanted;
    }
  }

  private async written(names: readonly string[]): Promise<Channels> {
    const sounds = names.map(async (name): Promise<Sound> => {
      const wav = await readWav(join(this.options.folder, `${name}.wav`));
      if (!wav) throw new Error(`This is no WAV file any more: ${name}`);
      return { ...wav, name };
    });
    return (await Promise.all(sounds)) as Channels;
  }

  /**
   * An arrow function, because it is handed to `map` by itself and still needs `this`.
   */
  private pathOf = (name: string) => join(this.options.folder, `${name}.wav`);

  /** A recording as it is. */
  recording(wav: WavFile): Promise<Channels> {
    let sounds = this.known.get(wav.path);
    if (!sounds) {
      sounds = this.bring(wav);
      this.known.set(wav.path, sounds);
    }
    return sounds;
  }

  private async bring(wav: WavFile): Promise<Channels> {
    const { isSplit, isEmbedded, signal } = this.options;
    const title = fileNameOf(basename(wav.path, extname(wav.path)), 'Audio');
    if (isSplit && wav.channels === 2) {
      const names = this.namesFor(title, ['.L', '.R']);
      await splitWav(wav, names.map(this.pathOf), signal);
      return this.written(names);
    }
    const names = this.namesFor(title, ['']);
    // The path goes on pointing at the recording, and only the name is new.
    if (isEmbedded) return [{ ...wav, name: names[0] }];
    signal.throwIfAborted();
    // Shares the blocks with the recording where the file system can do that and copies them
    // otherwise. It fails if the target exists.
    await copyFile(wav.path, this.pathOf(names[0]), constants.COPYFILE_FICLONE | constants.COPYFILE_EXCL);
    return this.written(names);
  }

  /** A stretch of what was rendered of a track. */
  async rendered(
    track: string,
    stretch: { file: string; from: number; length: number; isMono: boolean; sampleRate: number },
    bitDepth: DeliveryOutput['bitDepth'],
  ): Promise<Channels> {
    const { file, from, length, isMono, sampleRate } = stretch;
    const { isSplit, signal } = this.options;
    // A mono track takes just the left channel of the rendering. The order of the kinds has to
    // match that of the endings, since both are paired by index.
    const kinds = isMono ? (['left'] as const) : isSplit ? (['left', 'right'] as const) : (['both'] as const);
    const names = this.namesFor(fileNameOf(track, 'Track'), kinds.length === 2 ? ['.L', '.R'] : ['']);
    for (const [index, kind] of kinds.entries()) {
      const part = { kind, from, length };
      const wav = await encode({ file, frames: from + length, sampleRate, part, output: { bitDepth } }, signal);
      await writeFile(this.pathOf(names[index]), wav, { flag: 'wx', signal });
    }
    return this.written(names);
  }
}
