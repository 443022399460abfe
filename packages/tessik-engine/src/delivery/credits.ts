import type { Context, Song } from '../engine/index.ts';
import { describeVoice, type VoiceDescription } from '../singer/index.ts';
import { isCatalogued, locatorOf, packOfRecording, recordedSounds } from '../sound/index.ts';
import { voicesOf } from '../voices/index.ts';

/** Folders of the project with what was made in it. */
const OWN = /^(recordings|bounces)\//;

/** The recorded voices that sing in a song, each with one of its tracks. */
export async function singersIn(
  context: Context,
  song: Pick<Song, 'folder' | 'tables' | 'record'>,
): Promise<{ trackId: string; voice: VoiceDescription }[]> {
  const locate = locatorOf(context, song);
  const tracks = new Map(
    [...Object.values(song.tables.tracks), ...recordedSounds(song)].flatMap(({ id, kind, vocal }) => {
      const { packId, path } = vocal?.voicebank ?? {};
      return kind === 'vocal' && path ? [[locate({ ...(packId && { packId }), path }), id] as const] : [];
    }),
  );
  const found = await Promise.all(
    [...tracks].map(async ([path, trackId]) => ({ trackId, voice: await describeVoice(path) })),
  );
  return found.flatMap(({ trackId, voice }) => (voice ? [{ trackId, voice }] : []));
}

/** The packs of the catalogue that a song plays, each with its tracks. */
function packsIn(context: Context, song: Pick<Song, 'tables' | 'record'>) {
  const tracks = [...Object.values(song.tables.tracks), ...recordedSounds(song)];
  const packOf = ({ kind, instrument, vocal }: (typeof tracks)[number]) =>
    (kind === 'vocal' ? vocal?.voicebank : instrument?.asset)?.packId;
  return [...Map.groupBy(tracks, packOf)].flatMap(([pack, own]) =>
    pack && isCatalogued(context, pack) ? [{ pack, trackIds: own.map(({ id }) => id) }] : [],
  );
}

/**
 * The packs that have to be named, and the recordings and voices that came from elsewhere. Of most of these nobody but
 * the user knows whether they may be released.
 */
export async function creditsOf(context: Context, song: Pick<Song, 'folder' | 'tables' | 'record'>) {
  const refs = packsIn(context, song);
  const known = new Set(refs.flatMap(({ trackIds }) => trackIds));
  const { audioClips, tracks } = song.tables;
  const found = new Map([
    ...Object.values(tracks).flatMap(({ id, instrument }) =>
      (instrument?.sampler?.zones ?? []).map(({ path }) => [path, id] as const),
    ),
    ...Object.values(audioClips).map(({ source, trackId }) => [source.path, trackId] as const),
  ]);
  const isCredited = (path: string) => {
    const pack = packOfRecording(song, path);
    return pack !== undefined && isCatalogued(context, pack);
  };
  const recordings = [...found]
    .filter(([path]) => !OWN.test(path) && !isCredited(path))
    .map(([path, trackId]) => ({ path, trackId, origin: { license: '' } }));
  const unknown = (await singersIn(context, song)).filter(({ trackId }) => !known.has(trackId));
  const singers = unknown.map(({ trackId, voice }) => ({
    path: voice.path,
    trackId,
    origin: { license: voice.license?.label ?? '' },
  }));
  const used = voicesOf(context).usedIn([...Object.values(tracks), ...recordedSounds(song)]);
  const voices = new Map(
    used.map(({ trackId, voice: { path, license } }) => [path, { path, trackId, origin: { license } }]),
  );
  const samples = [...recordings, ...singers, ...voices.values()];
  return { refs, samples: { samples, needsReview: samples.filter(({ origin }) => !origin.license).length } };
}
