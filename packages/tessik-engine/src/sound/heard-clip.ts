import { type AudioClipRow, PROJECT_ROW } from '@lumivane/core/music';
import type { Context, Song } from '../engine/index.ts';
import { type Material, materialsOf } from '../material/index.ts';
import { planAudioClip } from './plan/index.ts';
import { plannerOf } from './song-plan.ts';

/**
 * The recording of a clip whose notes were retuned or aligned, as it is heard, at its own tempo: its seconds are those that
 * the clip counts. Nothing when the recording's own file sounds the same.
 */
export async function changedSoundOf(
  context: Context,
  song: Song,
  { loopMode: _, gainDb: __, ...clip }: AudioClipRow,
  signal: AbortSignal | undefined,
): Promise<Material | undefined> {
  if (!clip.tuning && !clip.timing) return undefined;
  const { ppq } = song.tables.project[PROJECT_ROW].metadata;
  const time = plannerOf(context, song).timeOf(song.tables);
  const plans = await materialsOf(context).complete(song, signal, (find) => planAudioClip(clip, time, ppq, find));
  return plans[0]?.material;
}
