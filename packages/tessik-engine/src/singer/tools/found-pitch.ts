import { PROJECT_ROW } from '@lumivane/core/music';
import type { Context, Song } from '../../engine/index.ts';
import { readAll, readDescription, soundFolder } from '../../material/index.ts';
import { bankOf } from '../built-in.ts';
import { findPitchWithNetworks, findsPitch } from '../networks/index.ts';
import { type PlacedPhrase, singerOf } from '../phrases.ts';
import { pitchStemOf } from '../sound.ts';

/** What trained networks make of a phrase's notes; undefined as long as nobody has asked them, or for other voices. */
export interface FoundPitch {
  model?: Float32Array;
  isPending: boolean;
}

/**
 * Asks the singer of a track for the pitch of phrases, as long as the song stays as it is. `cachedOnly` doesn't wait for
 * networks that haven't found it yet.
 */
export function pitchFinder(context: Pick<Context, 'options' | 'ports' | 'songs'>, song: Song, trackId: string) {
  const { version } = song;
  const isSame = () => song.version === version && context.songs.all().includes(song);
  const track = song.tables.tracks[trackId];
  const bank = track && bankOf(context, song, trackId);
  const singer = bank && findsPitch(bank) ? singerOf(track, bank, languageOf(song)) : undefined;
  return async ({ phrase }: PlacedPhrase, cachedOnly = false): Promise<FoundPitch> => {
    if (!singer) return { isPending: false };
    const { notes, lanes, room } = phrase;
    const sung = { ...singer, notes, lanes, room };
    const pitchStem = pitchStemOf(sung, soundFolder(context.ports.cacheFolder));
    const find = async () => {
      const kept = await readDescription(pitchStem);
      return kept && { model: readAll(kept)[0], isPending: false };
    };
    const kept = await find();
    if (kept || cachedOnly) return kept ?? { isPending: true };
    await findPitchWithNetworks({ phrase: sung, pitchStem }, isSame);
    return (await find()) ?? { isPending: !isSame() };
  };
}

const languageOf = ({ tables }: Song) => tables.project[PROJECT_ROW].metadata.primaryLanguage;
