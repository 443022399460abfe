import { type AudioClipRow, PROJECT_ROW, type TimeMap } from '@lumivane/core/music';
import type { Context, Song } from '../engine/index.ts';
import { materialsOf } from '../material/index.ts';
import { type ClipPlan, planAudioClip, plannerOf } from '../sound/index.ts';

const times = new WeakMap<Song, () => TimeMap>();

/** Where the song's ticks lie in time; worked out anew only after a change of the tempo. */
export function timeOf(context: Context, song: Song): TimeMap {
  let time = times.get(song);
  if (!time) {
    const planner = plannerOf(context, song);
    time = () => planner.timeOf(song.tables);
    times.set(song, time);
  }
  return time();
}

/** What is heard of a clip, as soon as it is decoded; nothing of a clip that is gone. */
export async function soundOfClip(
  context: Context,
  song: Song,
  clipId: string,
  signal: AbortSignal,
): Promise<{ clip: AudioClipRow; pieces: ClipPlan[] } | undefined> {
  const found = await materialsOf(context).complete(song, signal, (find) => {
    const clip = song.tables.audioClips[clipId];
    if (!clip) return null;
    const { ppq } = song.tables.project[PROJECT_ROW].metadata;
    const pieces = planAudioClip(clip, timeOf(context, song), ppq, find);
    return pieces && { clip, pieces };
  });
  return found ?? undefined;
}
