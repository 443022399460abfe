import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Context, Song } from '../engine/index.ts';
import { materialsOf } from '../material/index.ts';
import { placeOfAsset } from '../singer/index.ts';
import { voicesOf } from '../voices/index.ts';
import {
  type ClipPlan,
  type Conversions,
  type FindSound,
  isSung,
  type Locate,
  Planner,
  type SongPlan,
} from './plan/index.ts';

export { materialsOf };

/** Where the files of a song's sounds lie. */
export const locatorOf =
  ({ options }: Pick<Context, 'options'>, { folder }: Pick<Song, 'folder'>): Locate =>
  (asset) =>
    placeOfAsset(options.libraryRoot, folder, asset);

/** Lies in every pack that came from the catalogue, which says whose work it is. */
export const INSTALLED_FILE = '.pack.json';

export const isCatalogued = ({ options }: Pick<Context, 'options'>, packId: string): boolean =>
  existsSync(join(options.libraryRoot, packId, INSTALLED_FILE));

const conversionsOf = (context: Context): Conversions => ({
  voiceOf: (track) => voicesOf(context).of(track),
  piecesOf: (material) => materialsOf(context).piecesOf(material),
});

export function plannerOf(
  context: Context,
  song: Pick<Song, 'folder' | 'tables'>,
  onFault?: (error: Error) => void,
  playhead?: () => number,
): Planner {
  const materials = materialsOf(context);
  const find: FindSound = (request) => materials.find(song, request, onFault);
  return new Planner(find, locatorOf(context, song), playhead, conversionsOf(context));
}

async function complete<T>(
  context: Context,
  song: Pick<Song, 'folder' | 'tables'>,
  signal: AbortSignal,
  make: (planner: Planner) => T | undefined,
  lookUp = (find: FindSound): FindSound => find,
  conversions: Conversions | null = conversionsOf(context),
): Promise<T> {
  let planner: Planner | undefined;
  try {
    return await materialsOf(context).complete(song, signal, (find) => {
      planner ??= new Planner(lookUp(find), locatorOf(context, song), undefined, conversions);
      return make(planner);
    });
  } finally {
    planner?.end();
  }
}

const wholePlan =
  (song: Pick<Song, 'tables' | 'version'>) =>
  (planner: Planner): SongPlan | undefined => {
    const { song: plan, waits } = planner.plan(song.tables, song.version);
    return waits.length === 0 ? plan : undefined;
  };

/** What a song plays at this version, once all its recordings are decoded. */
export function songPlan(
  context: Context,
  song: Pick<Song, 'folder' | 'tables' | 'version'>,
  signal: AbortSignal,
): Promise<SongPlan> {
  return complete(context, song, signal, wholePlan(song));
}

/** The same without its voices, which may take minutes: for whoever looks for files that are missing. */
export function unsungPlan(
  context: Context,
  song: Pick<Song, 'folder' | 'tables' | 'version'>,
  signal: AbortSignal,
): Promise<SongPlan> {
  return complete(
    context,
    song,
    signal,
    wholePlan(song),
    (find) => (request) => ('make' in request ? 'missing' : find(request)),
  );
}

/** What a vocal track sings with the voice of its own singer, once all of it is sung. */
export function sungClips(
  context: Context,
  song: Pick<Song, 'folder' | 'tables' | 'version'>,
  trackId: string,
  signal: AbortSignal,
): Promise<ClipPlan[]> {
  const sung = (planner: Planner) => {
    const track = planner.plan(song.tables, song.version).song.tracks.find(({ id }) => id === trackId);
    return track && !isSung(track) ? undefined : (track?.clips ?? []);
  };
  return complete(context, song, signal, sung, undefined, null);
}
