import { join } from 'node:path';
import type { AssetReference } from '@lumivane/core/music';
import { type Context, placeNamed, type Song } from '../engine/index.ts';

/** The pack of the recorded voice that comes with the engine. */
export const BUILT_IN_VOICE = 'builtin-voice';

export const BUILT_IN_VOICE_FOLDER = join(import.meta.dirname, '../../voices/erithacus');

/** Where a sound or a voice lies that a song names: in the library, in the song's own folder, or with the engine. */
export function placeOfAsset(libraryRoot: string, folder: string, { packId, path }: AssetReference): string {
  if (packId === BUILT_IN_VOICE) return BUILT_IN_VOICE_FOLDER;
  return placeNamed(packId ? join(libraryRoot, packId) : folder, path);
}

/** The folder of the recorded voice that sings a track. Without one it is the engine's own. */
export function bankOf({ options }: Pick<Context, 'options'>, song: Song, trackId: string): string | undefined {
  const { packId, path } = song.tables.tracks[trackId]?.vocal?.voicebank ?? {};
  return path ? placeOfAsset(options.libraryRoot, song.folder, { ...(packId && { packId }), path }) : undefined;
}
