/*
 * Picks the audio clip a request is about, tells which measured stretches are audible in it, and
 * keeps what the `voice` job found in source files. `hear` resolves the file, looks it up by path,
 * size and time of change, and runs the job only when no facts are held for that state.
 */
import { stat } from 'node:fs/promises';
import { type AudioClipRow, heardSecond, REFUSALS } from '@lumivane/core/music';
import { type Call, type Context, refusal, type Song } from '../engine/index.ts';
import type { Blob, VoiceFacts } from './jobs/index.ts';
import { soundAt } from './places.ts';
import { clipAt } from './sampler-tools.ts';
import { work } from './work.ts';

const MOST_REMEMBERED = 20;

/** The clip that is meant, the track's first one if none is named. */
export function clipFor(song: Song, trackId: string, audioClipId: string | undefined) {
  if (!song.tables.tracks[trackId]) throw refusal(REFUSALS.notFound, '这条轨已经不在了', 'This track no longer exists');
  // Sorted by place in the song, so "first" means earliest on the timeline. An empty track gives
  // undefined unless a clip is named.
  const [first] = song.rowsOf('audioClips', trackId).sort((a, b) => a.startTick - b.startTick);
  const id = audioClipId ?? first?.id;
  return id === undefined ? undefined : clipAt(song, id);
}

/** What of a recording is heard in its clip. */
export const heardIn = ({ clip, start, end }: ReturnType<typeof clipAt>, blobs: readonly Blob[]): Blob[] =>
  blobs.filter(
    ({ startSeconds, endSeconds }) => heardSecond(clip, endSeconds) > start && heardSecond(clip, startSeconds) < end,
  );

/** What was heard in recorded voices, each listened to once. */
export class RecordedVoices {
  private readonly context: Context;
  private readonly remembered = new Map<string, VoiceFacts>();

  constructor(context: Context) {
    this.context = context;
  }

  async hear(song: Song, { source, comp, id, trackId }: AudioClipRow, call: Call): Promise<VoiceFacts> {
    if (comp?.length)
      throw refusal(
        REFUSALS.notAvailable,
        '这个片段由几遍录音拼成：先在「修音」里把它合成一段录音',
        'This clip is put together from takes: turn it into one recording first, under “Pitch”',
        `track:${trackId}/clip:${id}`,
      );
    const path = soundAt(this.context, song, source.path);
    const { size, mtimeMs } = await stat(path);
    // A file that is written anew gets another key and is listened to again.
    const key = JSON.stringify([path, size, mtimeMs]);
    const { remembered } = this;
    const facts = remembered.get(key) ?? (await work('voice', { path }, call));
    // Taking the key out and putting it back moves it to the end of the map's order, so the first
    // key is the one unused for longest.
    remembered.delete(key);
    remembered.set(key, facts);
    if (remembered.size > MOST_REMEMBERED) remembered.delete(remembered.keys().next().value!);
    return facts;
  }
}
