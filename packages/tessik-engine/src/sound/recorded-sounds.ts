import type { TrackRow } from '@lumivane/core/music';
import type { Song } from '../engine/index.ts';
import { isConverted } from '../voices/index.ts';

/** What a recording was made of: a track's sound, or a file of a pack. Its makers are still to be named. */
type Sound = Pick<TrackRow, 'kind' | 'instrument' | 'vocal' | 'voiceConversion'>;

const NAME = 'recordedSounds';

const assetIn = ({ kind, instrument, vocal }: Sound) => (kind === 'vocal' ? vocal?.voicebank : instrument?.asset);

/** Whoever has written the song's file. */
function isSound(value: unknown): value is Sound {
  const sound = (value ?? {}) as Sound;
  const { packId = '', path }: { packId?: unknown; path?: unknown } = assetIn(sound) ?? {};
  return typeof packId === 'string' && (typeof path === 'string' || (path === undefined && isConverted(sound)));
}

const soundsIn = (song: Pick<Song, 'record'>) => (song.record(NAME) ?? {}) as Record<string, unknown>;

/** Remembers of which sound a recording was made. */
export function keepSound(
  song: Pick<Song, 'record' | 'keep'>,
  path: string,
  { kind, instrument, vocal, voiceConversion }: Sound,
): void {
  const sound = {
    kind,
    ...(instrument && { instrument }),
    ...(vocal && { vocal }),
    ...(voiceConversion && { voiceConversion }),
  };
  if (isSound(sound)) song.keep(NAME, { ...soundsIn(song), [path]: sound });
}

function soundOf(song: Pick<Song, 'record'>, path: string): Sound | undefined {
  const sounds = soundsIn(song);
  const sound = Object.hasOwn(sounds, path) ? sounds[path] : undefined;
  return isSound(sound) ? sound : undefined;
}

/** The pack from which a recording came, as far as it is known. */
export function packOfRecording(song: Pick<Song, 'record'>, path: string): string | undefined {
  const sound = soundOf(song, path);
  return sound && assetIn(sound)?.packId;
}

/** The tracks that hold such recordings, as they were before. */
export function recordedSounds(song: Pick<Song, 'tables' | 'record'>): TrackRow[] {
  const { audioClips, tracks } = song.tables;
  const zones = Object.values(tracks).flatMap(({ id, instrument }) =>
    (instrument?.sampler?.zones ?? []).map(({ path }) => [path, id] as const),
  );
  const clips = Object.values(audioClips).map(({ source, trackId }) => [source.path, trackId] as const);
  return [...new Map([...zones, ...clips])].flatMap(([path, trackId]) => {
    const sound = soundOf(song, path);
    return sound ? [{ ...tracks[trackId], ...sound }] : [];
  });
}
