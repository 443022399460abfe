import type { Context, Song } from '../engine/index.ts';
import { Playback } from './playback.ts';

const playbacks = new WeakMap<Song, Playback>();

/** What plays a song: one for each, from its first use until it is closed. */
export function playbackOf(context: Context, song: Song): Playback {
  const known = playbacks.get(song);
  if (known) return known;
  const playback = new Playback(context, song);
  playbacks.set(song, playback);
  song.onClose(() => {
    playbacks.delete(song);
    void playback.dispose();
  });
  return playback;
}

export async function endAll({ songs }: Context): Promise<void> {
  await Promise.all(songs.all().map((song) => playbacks.get(song)?.dispose()));
}
