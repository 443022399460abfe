/*
 * Turns the patches of an edit into one range of bars for each track. Every patch leads to a row
 * of the mirror and from there to a track, and ranges of the same track are joined. Rows are read
 * as the mirror holds them at the call.
 */
import { type BarMap, barAt, type PatchEvent } from '@lumivane/core/music';
import type { ProjectMirror } from '@lumivane/tessik-client/mirror';

/** The bars of each track that an edit has touched. What is gone counts for nothing. */
export function touchedBars(
  { patches }: Pick<PatchEvent, 'patches'>,
  mirror: ProjectMirror,
  map: BarMap,
): Map<string, [first: number, last: number]> {
  const touched = new Map<string, [number, number]>();
  const add = (trackId: string | undefined, first: number, last: number) => {
    if (trackId === undefined) return;
    // Joined ranges also cover the bars between: bar 3 and bars 5 to 8 give 3 to 8.
    const [from, to] = touched.get(trackId) ?? [first, last];
    touched.set(trackId, [Math.min(from, first), Math.max(to, last)]);
  };
  for (const { table, id } of patches) {
    if (table === 'notes') {
      const note = mirror.getRow('notes', id);
      if (note) add(mirror.getRow('clips', note.clipId)?.trackId, note.bar, note.bar);
    } else if (table === 'clips') {
      const clip = mirror.getRow('clips', id);
      if (clip) add(clip.trackId, clip.startBar, clip.endBar);
    } else if (table === 'audioClips') {
      const sound = mirror.getRow('audioClips', id);
      // An audio clip counts from its first bar to the song's last, without asking where its sound
      // ends.
      if (sound) add(sound.trackId, barAt(map, sound.startTick).bar, map.totalBars);
    }
  }
  return touched;
}
