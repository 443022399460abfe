/*
 * Renders strips of a song and brings the sound into memory. A plan is made first and may be
 * changed by the caller; each output is then written to its own file in a temporary folder and
 * read back as floats, in the order of the outputs. The folder goes in the end, whether or not
 * this worked.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { MASTER } from '@lumivane/core/music';
import type { Call, Context, Song } from '../engine/index.ts';
import { type Output, render, type SongPlan, songPlan } from '../sound/index.ts';

/** Echoes and long notes may sound on for so long after the last bar. */
export const TAIL_SECONDS = 15;

export interface Rendered {
  sampleRate: number;
  frames: number;
  /** Interleaved stereo, one for each output. */
  sounds: Float32Array[];
}

/** Renders strips of a song, at the version that it has now. */
export async function renderStrips(
  context: Context,
  song: Song,
  outputs: Omit<Output, 'file'>[],
  call: Call,
  range: { from?: number; to?: number; tailSeconds?: number; change?: (plan: SongPlan) => SongPlan } = {},
): Promise<Rendered> {
  const made = await songPlan(context, song, call.signal);
  // What follows uses the changed plan, so the default for `to` is its end and not that of the
  // plan first made.
  const plan = range.change?.(made) ?? made;
  const folder = await mkdtemp(join(context.ports.cacheFolder, 'render-'));
  try {
    const files = outputs.map((output, index) => ({ ...output, file: join(folder, `${index}.f32`) }));
    const { from = 0, to = plan.end, tailSeconds = TAIL_SECONDS } = range;
    const frames = await render({ plan, from, to, tailSeconds, outputs: files }, call);
    const sounds: Float32Array[] = [];
    for (const { file } of files) {
      const bytes = await readFile(file);
      // This is a view onto the bytes that were read, with 4 bytes to a float: 8 bytes of file are
      // one stereo frame.
      sounds.push(new Float32Array(bytes.buffer, bytes.byteOffset, bytes.byteLength / 4));
    }
    return { sampleRate: plan.sampleRate, frames, sounds };
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

export async function renderMix(context: Context, song: Song, call: Call): Promise<Rendered> {
  return renderStrips(context, song, [{ strip: MASTER, tap: 'post' }], call);
}
