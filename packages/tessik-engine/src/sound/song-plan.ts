import { join, resolve } from 'node:path';
import type { Context, Song } from '../engine/index.ts';
import { Materials } from '../material/index.ts';
import { Planner, type SongPlan } from './plan/index.ts';

const shared = new WeakMap<Context['ports'], Materials>();

/** Decoded sound, the same for playing and for rendering. */
export function materialsOf({ ports }: Pick<Context, 'ports'>): Materials {
  let materials = shared.get(ports);
  if (!materials) {
    materials = new Materials(ports.cacheFolder, ports.log);
    shared.set(ports, materials);
  }
  return materials;
}

export function plannerOf(context: Context, song: Song): Planner {
  const materials = materialsOf(context);
  return new Planner(
    (request) => materials.find(song, request),
    ({ packId, path }) => resolve(packId ? join(context.options.libraryRoot, packId) : song.folder, path),
  );
}

/** What a song plays at this version, once all its recordings are decoded. */
export async function songPlan(context: Context, song: Song, signal: AbortSignal): Promise<SongPlan> {
  const planner = plannerOf(context, song);
  const { tables, version } = song;
  for (;;) {
    signal.throwIfAborted();
    const { song: plan, waits } = planner.plan(tables, version);
    if (waits.length === 0) return plan;
    await materialsOf(context).next();
  }
}
