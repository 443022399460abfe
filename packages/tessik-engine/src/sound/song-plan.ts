import { join, resolve } from 'node:path';
import type { Context, Song } from '../engine/index.ts';
import { materialsOf } from '../material/index.ts';
import { type Locate, Planner, type SongPlan } from './plan/index.ts';

export { materialsOf };

/** Where the files of a song's sounds lie. */
export const locatorOf =
  ({ options }: Pick<Context, 'options'>, { folder }: Pick<Song, 'folder'>): Locate =>
  ({ packId, path }) =>
    resolve(packId ? join(options.libraryRoot, packId) : folder, path);

export function plannerOf(context: Context, song: Pick<Song, 'folder' | 'tables'>): Planner {
  const materials = materialsOf(context);
  return new Planner((request) => materials.find(song, request), locatorOf(context, song));
}

/** What a song plays at this version, once all its recordings are decoded. */
export async function songPlan(
  context: Context,
  song: Pick<Song, 'folder' | 'tables' | 'version'>,
  signal: AbortSignal,
): Promise<SongPlan> {
  const planner = plannerOf(context, song);
  for (;;) {
    signal.throwIfAborted();
    const { song: plan, waits } = planner.plan(song.tables, song.version);
    if (waits.length === 0) return plan;
    await materialsOf(context).next();
  }
}
