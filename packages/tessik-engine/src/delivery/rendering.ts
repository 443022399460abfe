import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Call, Context, Song } from '../engine/index.ts';
import type { Loudness } from '../signal/index.ts';
import { type Output, render, type SongPlan, songPlan } from '../sound/index.ts';

/** Echoes and long notes may sound on for so long after the last bar. */
const TAIL_SECONDS = 15;

export interface Rendered {
  plan: SongPlan;
  /** For what is made on the way; it goes with the end of the work. */
  folder: string;
  frames: number;
  files: string[];
  loudness: (Loudness | undefined)[];
}

export interface Range {
  from?: number;
  to?: number;
  tailSeconds?: number | undefined;
}

/** Renders strips of a song, at the version that it has now, and hands over what came of it. */
export async function withRendered<Result>(
  context: Context,
  song: Pick<Song, 'folder' | 'tables' | 'version'>,
  call: Call,
  choose: (plan: SongPlan) => { outputs: Omit<Output, 'file'>[]; range?: Range; plan?: SongPlan },
  use: (rendered: Rendered) => Promise<Result>,
): Promise<Result> {
  const whole = await songPlan(context, song, call.signal);
  const { outputs, range = {}, plan = whole } = choose(whole);
  const { cacheFolder } = context.ports;
  await mkdir(cacheFolder, { recursive: true });
  const folder = await mkdtemp(join(cacheFolder, 'render-'));
  try {
    const files = outputs.map((_, index) => join(folder, `${index}.f32`));
    const { from = 0, to = plan.end, tailSeconds = TAIL_SECONDS } = range;
    const job = { plan, from, to, tailSeconds, outputs: outputs.map((one, index) => ({ ...one, file: files[index] })) };
    const { frames, loudness } = await render(job, call);
    return await use({ plan, folder, frames, files, loudness });
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Levels as replies carry them: to a tenth, and absent where there is nothing to hear. */
export const told = (value: number | undefined): number | undefined =>
  value !== undefined && Number.isFinite(value) ? Math.round(value * 10) / 10 : undefined;
