import type { TrackRow } from '@lumivane/core/music';
import type { Song } from '../engine/index.ts';

/** What a track played before it was turned into a recording. Its makers are still to be named. */
type Sound = Pick<TrackRow, 'kind' | 'instrument' | 'vocal'>;

const NAME = 'recordedSounds';

const assetIn = ({ kind, instrument, vocal }: Sound) => (kind === 'vocal' ? vocal?.voicebank : instrument?.asset);

/** Whoever has written the song's file. */
function isSound(value: unknown): value is Sound {
  const { packId = '', path }: { packId?: unknown; path?: unknown } = assetIn((value ?? {}) as Sound) ?? {};
  return typeof packId === 'string' && typeof path === 'string';
}

const soundsIn = (song: Pick<Song, 'record'>) => (song.record(NAME) ?? {}) as Record<string, unknown>;

/** Remembers of which sound a recording was made. */
export function keepSound(song: Song, path: string, { kind, instrument, vocal }: TrackRow): void {
  const sound = { kind, ...(instrument && { instrument }), ...(vocal && { vocal }) };
  if (isSound(sound)) song.keep(NAME, { ...soundsIn(song), [path]: sound });
}

/** The tracks that hold such recordings, as they were before. */
export function recordedSounds(song: Pick<Song, 'tables' | 'record'>): TrackRow[] {
  const sounds = soundsIn(song);
  const tracks = new Map(Object.values(song.tables.audioClips).map(({ source, trackId }) => [source.path, trackId]));
  return [...tracks].flatMap(([path, trackId]) => {
    const sound = Object.hasOwn(sounds, path) ? sounds[path] : undefined;
    return isSound(sound) ? [{ ...song.tables.tracks[trackId], ...sound }] : [];
  });
}
