import type { Context, Song } from '../engine/index.ts';
import { describeVoice, type VoiceDescription } from '../singer/index.ts';
import { locatorOf } from '../sound/index.ts';

/** Folders of the project with what was made in it. */
const OWN = /^(recordings|bounces)\//;

/** The recorded voices that sing in a song, each with one of its tracks. */
export async function singersIn(
  context: Context,
  song: Pick<Song, 'folder' | 'tables'>,
): Promise<{ trackId: string; voice: VoiceDescription }[]> {
  const locate = locatorOf(context, song);
  const tracks = new Map(
    Object.values(song.tables.tracks).flatMap(({ id, kind, vocal }) => {
      const { packId, path } = vocal?.voicebank ?? {};
      return kind === 'vocal' && path ? [[locate({ ...(packId && { packId }), path }), id] as const] : [];
    }),
  );
  const found = await Promise.all(
    [...tracks].map(async ([path, trackId]) => ({ trackId, voice: await describeVoice(path) })),
  );
  return found.flatMap(({ trackId, voice }) => (voice ? [{ trackId, voice }] : []));
}

/** The recordings and voices that came from elsewhere. Of most nobody but the user knows whether they may be released. */
export async function creditsOf(context: Context, song: Pick<Song, 'folder' | 'tables'>) {
  const found = new Map(Object.values(song.tables.audioClips).map(({ source, trackId }) => [source.path, trackId]));
  const recordings = [...found]
    .filter(([path]) => !OWN.test(path))
    .map(([path, trackId]) => ({ path, trackId, origin: { license: '' } }));
  const singers = (await singersIn(context, song)).map(({ trackId, voice }) => ({
    path: voice.path,
    trackId,
    origin: { license: voice.license?.label ?? '' },
  }));
  const samples = [...recordings, ...singers];
  return { refs: [], samples: { samples, needsReview: samples.filter(({ origin }) => !origin.license).length } };
}
