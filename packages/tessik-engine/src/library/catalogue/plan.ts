/*
 * Works out what installing a pack would fetch, reuse and need, reading the disk but changing
 * nothing there. The entries of a request, where null stands for the whole pack, go through
 * goalOf, which sets the files and the record to reach against what is installed. planOf then
 * looks for those files by size and turns what is absent into the download, the space needed and a
 * reason to block. The terms of a pack are derived apart from this and are left out of the plan.
 */
import { createHash } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { InstallPlan, LibraryError, LibraryLocation, LibraryTerms } from '@lumivane/core/music';
import { Refused } from '../refused.ts';
import { type CatalogueFile, type CataloguePack, filesFor, sourceFault, versionOf } from './catalogue.ts';
import { FETCHING, type Installed, readInstalled } from './installed.ts';

/**
 * The id follows the wording: another text in either language or another licence label gives a new
 * termsId, while a changed address or restriction alone keeps the old one.
 */
export function termsOf({ id, terms, license, restrictions = [] }: CataloguePack): LibraryTerms | null {
  if (!terms) return null;
  const digest = createHash('sha256').update(`${terms.zh}\n${terms.en}\n${license.label}`).digest('hex');
  return {
    termsId: `${id}-${digest.slice(0, 8)}`,
    summary: terms,
    url: license.url,
    restrictions,
    license: license.label,
  };
}

/** The entries that a request names, or null for the whole pack. */
export function entriesIn({ id, instruments }: CataloguePack, wanted: readonly string[] = []): string[] | null {
  const unknown = wanted.find((entry) => !instruments.some((one) => one.entry === entry));
  if (unknown !== undefined) throw new Refused('not_in_catalog', `${id}: ${unknown}`);
  // Naming nothing and naming every entry both become null. Of a pack with A and B, a request for
  // A, A gives just A.
  return wanted.length === 0 || instruments.every(({ entry }) => wanted.includes(entry)) ? null : [...new Set(wanted)];
}

interface Goal {
  /** All that have to be there. */
  files: CatalogueFile[];
  before: Installed | undefined;
  after: Installed;
}

/** What an installation is to reach. Instruments of an older version are renewed along with the wished ones. */
export async function goalOf(
  pack: CataloguePack,
  table: readonly CatalogueFile[],
  wished: readonly string[] | null,
  folder: string | undefined,
): Promise<Goal> {
  const before = folder ? await readInstalled(folder) : undefined;
  const version = versionOf(pack);
  const all = pack.instruments.map(({ entry }) => entry);
  // Filtering the pack's own list keeps the catalogue's order and drops entries it no longer has.
  // With B installed and C wished from A, B, C, this gives B, C.
  const instruments = all.filter((entry) => (wished ?? all).includes(entry) || before?.instruments.includes(entry));
  // In that example an unchanged version needs the files of C alone, but another version needs
  // those of B and C, as both must match the new record.
  const isRenewed = before !== undefined && before.version !== version;
  return {
    files: filesFor(pack, table, isRenewed ? instruments : wished),
    before,
    after: { id: pack.id, version, instruments },
  };
}

interface Place {
  location: LibraryLocation;
  /** Where the pack is installed. */
  folder: string | undefined;
  /** Whether the user has brought its files. */
  isBrought: boolean;
}

/** Why a pack finds no room where it is to go. */
function placeFault(
  { available, path, freeBytes }: LibraryLocation,
  folder: string | undefined,
  needed: number,
): LibraryError | null {
  if (!available) return { code: 'io', message: path, detail: { path } };
  // An installed pack isn't held back for space, and unknown free space counts as enough.
  if (folder || freeBytes === null || freeBytes >= needed) return null;
  return { code: 'disk', message: path, detail: { missingBytes: needed - freeBytes } };
}

const sum = (files: readonly CatalogueFile[]) => files.reduce((bytes, file) => bytes + file.bytes, 0);

/** What an installation would do, by the sizes of the files that are there. */
export async function planOf(
  pack: CataloguePack,
  table: readonly CatalogueFile[],
  instruments: string[] | null,
  { location, folder, isBrought }: Place,
): Promise<Omit<InstallPlan, 'terms'>> {
  const { files, before, after } = await goalOf(pack, table, instruments, folder);
  const places = [...(folder ? [folder] : []), join(location.path, FETCHING + pack.id)];
  // Length decides here, not content: a text edited to the same number of bytes still counts as
  // there.
  const isThere = async ({ path, bytes }: CatalogueFile) => {
    const found = await Promise.all(places.map((place) => stat(join(place, path)).catch(() => undefined)));
    return found.some((one) => one?.isFile() && one.size === bytes);
  };
  const there = await Promise.all(files.map(isThere));
  const reused = files.filter((_, index) => there[index]);
  const downloadBytes = sum(files) - sum(reused);
  // Twice the download has to be free: 300 MB to fetch with 500 MB free is blocked with 100 MB
  // missing.
  const needed = downloadBytes * 2;
  // A source matters when something must be fetched from it, and its fault comes before the
  // place's. An unavailable location blocks even when nothing is to be fetched.
  const blocked = (isBrought || downloadBytes === 0 ? null : sourceFault(pack)) ?? placeFault(location, folder, needed);
  // alreadyInstalled compares the records as JSON, so the order of keys and instruments counts,
  // and without an earlier record it is false.
  return {
    pack: pack.id,
    name: pack.names,
    version: after.version,
    tier: pack.tier,
    license: pack.license.label,
    instruments,
    location: location.id,
    locationPath: location.path,
    homepage: pack.homepage,
    steps: ['download', 'verify', 'extract', 'register'],
    downloads: [
      {
        kind: 'archive',
        from: 'original-author',
        urls: pack.base === undefined ? [] : [pack.base],
        bytes: downloadBytes,
        files: files.length - reused.length,
      },
    ],
    downloadBytes,
    installBytes: downloadBytes,
    reuseFiles: reused.length,
    reuseBytes: sum(reused),
    wholeArchive: false,
    alreadyInstalled: downloadBytes === 0 && JSON.stringify(before) === JSON.stringify(after),
    blocked,
    notes: [],
  };
}
