/*
 * Runs ffmpeg as a separate program to write FLAC and Opus files and to measure a finished one.
 * `findFfmpeg` yields the program's path, which `convert` and `truePeakOf` take as an argument
 * instead of searching themselves. Both hand over an abort signal that ends the running process.
 * `convert` needs one run for most files, but two runs with a step between them for Opus with a
 * cover.
 */
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { promisify } from 'node:util';
import { type DeliveryOutput, REFUSALS, type ReleaseMetadata } from '@lumivane/core/music';
import { type Context, refusal } from '../engine/index.ts';
import { writePictureTag } from './cover.ts';

const run = promisify(execFile);
const windows = process.platform === 'win32';
/** A program started from a desktop often lacks these on its path. */
const PLACES = windows ? [] : ['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin', join(homedir(), '.local/bin')];

export function findFfmpeg({ options }: Pick<Context, 'options'>): string {
  const places = [...(process.env.PATH ?? '').split(delimiter), ...PLACES].filter(Boolean);
  const files = places.map((place) => join(place, windows ? 'ffmpeg.exe' : 'ffmpeg'));
  // The configured path comes first, then the folders of PATH, then `PLACES`. A configured path
  // that doesn't exist is passed over, not refused.
  const found = [options.ffmpeg, ...files].find((file) => file && existsSync(file));
  if (found) return found;
  throw refusal(
    REFUSALS.notAvailable,
    '导出 FLAC 和 Opus 要用 ffmpeg，这台电脑上没有找到',
    'FLAC and Opus are written by ffmpeg, which was not found on this computer',
  );
}

interface Conversion {
  from: string;
  to: string;
  output: DeliveryOutput;
  info: ReleaseMetadata;
  /** A PNG or JPEG picture. */
  cover?: string | undefined;
}

const PICTURE = ['-c:v', 'copy', '-disposition:v', 'attached_pic', '-metadata:s:v', 'comment=Cover (front)'];

/** Makes a FLAC or Opus file of a WAV file. */
export async function convert(
  ffmpeg: string,
  { from, to, output, info, cover }: Conversion,
  signal: AbortSignal,
): Promise<void> {
  const { format, bitDepth, bitRateKbps = 160 } = output;
  // The cover is taken out so that it doesn't end up among the text tags; empty values get no tag
  // either.
  const { cover: _, ...texts } = info;
  const tags = Object.entries(texts).flatMap(([name, value]) => (value ? ['-metadata', `${name}=${value}`] : []));
  const write = (...args: string[]) =>
    run(ffmpeg, ['-v', 'error', '-nostdin', '-y', '-i', from, ...args], { signal }).catch((error) => {
      // ffmpeg's failure carries its exit code, so a full disk shows only in its error text.
      // ENOSPC is the code Node's own file calls give for it.
      throw /No space left/.test(error.stderr) ? Object.assign(error, { code: 'ENOSPC' }) : error;
    });
  // Any depth but 16, a missing one too, is written from 32-bit samples.
  const flac = ['-c:a', 'flac', '-sample_fmt', bitDepth === 16 ? 's16' : 's32'];
  // This has to come first among the arguments: it opens the picture as input 1, next to the WAV
  // as input 0, and ffmpeg wants its inputs before the options of the output.
  const withPicture = ['-i', cover ?? '', '-map', '0:a', '-map', '1:v', ...PICTURE];
  const plain = ['-map_metadata', '-1', ...tags];
  if (format === 'flac') await write(...(cover ? withPicture : []), ...plain, ...flac, to);
  else {
    const opus = ['-c:a', 'libopus', '-b:a', `${bitRateKbps}k`, to];
    if (!cover) return void (await write(...plain, ...opus));
    // Opus carries its picture as a text tag, not as a stream. So a FLAC of 0.1 seconds is made
    // just to hold the picture, its tag goes to a text file, and the last run reads that file as
    // input 1, from which `-map_metadata 1` takes it.
    const short = `${to}.flac`;
    const tag = `${to}.txt`;
    await write(...withPicture, '-t', '0.1', '-c:a', 'flac', short);
    await writePictureTag(short, tag);
    await write('-f', 'ffmetadata', '-i', tag, '-map', '0:a', '-map_metadata', '1', ...tags, ...opus);
  }
}

/** The true peak of a finished file in dB: what a lossy format makes of it may be louder than its source. */
export async function truePeakOf(ffmpeg: string, file: string, signal: AbortSignal): Promise<number | undefined> {
  const args = ['-nostdin', '-hide_banner', '-i', file, '-af', 'ebur128=peak=true', '-f', 'null', '-'];
  // The filter logs its progress to stderr all along, which for a long file can exceed Node's
  // default limit and would end the process.
  const { stderr } = await run(ffmpeg, args, { signal, maxBuffer: 2 ** 28 });
  const [, peak] = /True peak:\s+Peak:\s+(\S+) dBFS/.exec(stderr) ?? [];
  // No match, or "-inf" for pure silence, gives NaN and so undefined.
  return Number.isFinite(Number(peak)) ? Number(peak) : undefined;
}
