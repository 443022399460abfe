/*
 * Takes the onsets of each recording that a track's clips play and keeps those within the played
 * part. They are moved from frames of the material to ticks of the song, and sorted because clips
 * are gone through one by one.
 */
import { tickOfSample } from '@lumivane/core/music';
import type { Context, Song } from '../engine/index.ts';
import { materialsOf } from '../material/index.ts';
import { soundOfClip, timeOf } from './sounding.ts';

export interface Hit {
  clipId: string;
  tick: number;
  strength: number;
  peak: number;
}

/** Where sounds begin in the recordings of a track, in ticks of the song. */
export async function hitsOf(context: Context, song: Song, trackId: string, signal: AbortSignal): Promise<Hit[]> {
  const hits: Hit[] = [];
  for (const { id } of song.rowsOf('audioClips', trackId)) {
    const sound = await soundOfClip(context, song, id, signal);
    for (const { material, start, length, offset, gain, fadeIn } of sound?.pieces ?? []) {
      const onsets = await materialsOf(context).onsetsOf(material);
      signal.throwIfAborted();
      const time = timeOf(context, song);
      for (const { frame, strength, peak } of onsets) {
        // What fades in belongs to whatever lies before.
        if (frame < offset + fadeIn || frame >= offset + length) continue;
        // With `start` 48000 and `offset` 1000, an onset at frame 1500 sounds at sample 48500 of
        // the song.
        const tick = Math.round(tickOfSample(time, start + frame - offset));
        hits.push({ clipId: id, tick, strength, peak: Math.min(1, peak * gain) });
      }
    }
  }
  return hits.sort((a, b) => a.tick - b.tick);
}
