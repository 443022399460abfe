/*
 * Works out whom a song has to credit for its sounds, and writes that down as text. `creditsFor`
 * groups the tracks by pack and then by rights within the pack, checks the files in use for
 * changes, and gives one credit for each group. `creditsText` starts from those credits and adds
 * the singers of tracks that have none, the voices in use and the names of the recordings.
 */
import { stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { sizeOf } from '@lumivane/downloads';
import { singersIn } from '../delivery/index.ts';
import type { Context, Song } from '../engine/index.ts';
import { creditOf } from '../singer/index.ts';
import { isCatalogued, recordedSounds } from '../sound/index.ts';
import { voicesOf } from '../voices/index.ts';
import { Catalogue, type CatalogueFile, type CataloguePack, filesFor } from './catalogue/catalogue.ts';
import { type Installed, readInstalled, readListing } from './catalogue/installed.ts';
import { isRewritten } from './catalogue/own-files.ts';

/** What a song owes to the makers of its sounds. */
export interface Credit {
  /** The tracks that play them. */
  trackIds: string[];
  text: string;
}

/** What the packs that came from the catalogue are licensed under, by their ids. */
export async function installedLicenses(context: Context): Promise<ReadonlyMap<string, string>> {
  // Gives the label of the pack's own licence, even where an instrument in it has another.
  const packs = await new Catalogue(context).packs();
  return new Map(packs.filter(({ id }) => isCatalogued(context, id)).map(({ id, license }) => [id, license.label]));
}

const CHANGED = { zh: '有改动', en: 'changed' };

/**
 * Compares sizes first, and asks `isRewritten` only about files whose size still fits. A missing
 * file is no change, and the first changed one ends the search.
 */
async function isChanged(folder: string, files: readonly CatalogueFile[]): Promise<boolean> {
  for (const file of files) {
    const size = await sizeOf(join(folder, file.path));
    if (size === undefined) continue;
    if (size !== file.bytes || (await isRewritten(folder, file))) return true;
  }
  return false;
}

/** The file of the library that a track plays, as songs name it. */
const assetOf = ({ kind, instrument, vocal }: Song['tables']['tracks'][string]) =>
  kind === 'vocal' ? vocal?.voicebank : instrument?.asset;

/** The credits for packs of the catalogue, one for each pack and each author in it. */
export async function creditsFor(context: Context, song: Pick<Song, 'tables' | 'record'>, lang = context.lang()) {
  const catalogue = new Catalogue(context);
  const { libraryRoot } = context.options;
  // Recorded sounds are credited in the same way as tracks, so both go through the grouping
  // together.
  const tracks = [...Object.values(song.tables.tracks), ...recordedSounds(song)];
  const credits: Credit[] = [];

  async function add(pack: CataloguePack, installed: Installed | undefined, used: typeof tracks): Promise<void> {
    const entries = new Map(used.map((track) => [track.id, assetOf(track)?.path ?? '']));
    const listing = installed && (await readListing(join(libraryRoot, pack.id)));
    // Arrays are compared by identity as keys of a map, so the rights are turned into JSON: two
    // instruments with equal authors, licence and names share a credit. Names of an instrument
    // count only if it has a licence of its own. Otherwise that place is empty, which JSON gives
    // back as null, and `names?.` below copes with it.
    const byRights = Map.groupBy(used, ({ id }) => {
      const one = pack.instruments.find(({ entry }) => entry === entries.get(id));
      return JSON.stringify([one?.authors ?? pack.authors, one?.license ?? pack.license, one?.license && one.names]);
    });
    for (const [rights, own] of byRights) {
      const [authors, license, names] = JSON.parse(rights) as [string[], CataloguePack['license'], typeof pack.names];
      // Only files for the entries that these tracks play are checked, so a change elsewhere in
      // the pack isn't mentioned. Without a listing there is nothing to compare, and the credit
      // stays unmarked.
      const wanted = own.map(({ id }) => entries.get(id) ?? '');
      const files = listing ? filesFor(listing, listing.files, wanted) : [];
      const changed = await isChanged(join(libraryRoot, pack.id), files);
      // A pack `Strings` with a separately licensed `Viola` becomes `Strings – Viola`; without a
      // name for the instrument the dash goes too.
      const name = [pack.names[lang], names?.[lang]].filter(Boolean).join(' – ');
      const parts = [
        `${name} (${authors.join(', ')})`,
        license.label,
        license.url,
        ...(changed ? [CHANGED[lang]] : []),
      ];
      credits.push({ trackIds: own.map(({ id }) => id), text: parts.join(', ') });
    }
  }

  // Tracks without an asset, or with one outside of any pack, gather under `undefined` and are
  // passed over, as are packs that the catalogue doesn't know.
  for (const [id, used] of Map.groupBy(tracks, (track) => assetOf(track)?.packId)) {
    const pack = id === undefined ? undefined : await catalogue.pack(id);
    if (!pack) continue;
    const folder = join(libraryRoot, pack.id);
    const installed = await readInstalled(folder);
    // A folder of the user's own may be called like a pack.
    const isOwn = !installed && (await stat(folder).catch(() => undefined)) !== undefined;
    // A pack that has no folder at all is still credited, since the song names it.
    if (!isOwn) await add(pack, installed, used);
  }
  return credits;
}

const HEADINGS = {
  instruments: { zh: '乐器和歌手', en: 'Instruments and singers' },
  singers: { zh: '歌手', en: 'Singers' },
  recordings: { zh: '录音和采样', en: 'Recordings and samples' },
};

/** Everybody whose work is heard in a song, as a text to go with it. */
export async function creditsText(context: Context, song: Song, lang: 'zh' | 'en'): Promise<string> {
  const credits = await creditsFor(context, song, lang);
  // Singers whose tracks are credited through a pack are left out below, or they would appear
  // twice.
  const credited = new Set(credits.flatMap(({ trackIds }) => trackIds));
  const others = (await singersIn(context, song)).filter(({ trackId }) => !credited.has(trackId));
  const listed = (heading: keyof typeof HEADINGS, names: readonly string[]) => {
    // Equal lines are merged before sorting. A section without lines gives nothing, not even its
    // heading, and the empty string at the end sets a blank line before the next.
    const lines = [...new Set(names)].sort().map((name) => `- ${name}`);
    return lines.length > 0 ? [`${HEADINGS[heading][lang]}:`, ...lines, ''] : [];
  };
  // Recordings appear by file name alone, so `a/Kick.wav` and `b/Kick.wav` make one line.
  const { audioClips, project, tracks } = song.tables;
  const sampled = Object.values(tracks).flatMap(({ instrument }) => instrument?.sampler?.zones ?? []);
  return [
    project._.metadata.title,
    '',
    ...listed(
      'instruments',
      credits.map(({ text }) => text),
    ),
    ...listed('singers', [
      ...others.map(({ voice }) => creditOf(voice)),
      ...voicesOf(context)
        .usedIn([...Object.values(song.tables.tracks), ...recordedSounds(song)])
        .map(({ voice: { name, owner, license } }) =>
          [owner && owner !== name ? `${name} (${owner})` : name, license].filter(Boolean).join(', '),
        ),
    ]),
    ...listed(
      'recordings',
      [...Object.values(audioClips).map(({ source }) => source), ...sampled].map(({ path }) => basename(path)),
    ),
  ].join('\n');
}
