import { mkdir, rename, rm, statfs } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { InstallProgress, InstallSummary, LibraryLocation } from '@lumivane/core/music';
import { paceOf, sizeOf } from '@lumivane/downloads';
import type { Context } from '../../engine/index.ts';
import type { Locations } from '../locations.ts';
import { Refused } from '../refused.ts';
import { addressOf, type CatalogueFile, type CataloguePack, readFiles } from './catalogue.ts';
import { isWhole, Turns } from './digest.ts';
import { arrivalOf, download, type FileSource, rewritten } from './download.ts';
import { FETCHING, INSTALLED_FILE, LISTING_FILE, listingOf, readInstalled, readListing } from './installed.ts';
import { isRewritten, rewrittenIn, setAside } from './own-files.ts';
import { goalOf } from './plan.ts';

export interface Installation {
  pack: CataloguePack;
  /** As `readFiles` takes it. */
  table: string;
  /** Entries, or null for the whole pack. */
  instruments: string[] | null;
  location: LibraryLocation;
  /** Where the pack is installed already. */
  folder: string | undefined;
  source?: FileSource;
  signal: AbortSignal;
  onProgress(progress: InstallProgress): void;
  /** Everything has arrived. */
  onArrived(): void;
}

/** In the folder of what arrives: a new pack, while it is put together. */
const WHOLE = '.whole';
const LOOKS_AT_ONCE = 8;

const sum = (numbers: readonly number[]) => numbers.reduce((a, b) => a + b, 0);

/** What an older version had under names that the new one doesn't have. */
async function outdatedIn(folder: string, listed: readonly CatalogueFile[]): Promise<CatalogueFile[]> {
  const known = new Set(listed.map(({ path }) => path));
  const older = (await readListing(folder))?.files ?? [];
  return older.filter(({ path }) => !known.has(path) && !path.split(/[\\/]/).includes('..'));
}

/** Which of the files that are to be replaced are the user's, or changed by them. */
async function ownAmong(folder: string, replaced: readonly CatalogueFile[]): Promise<string[]> {
  const listing = await readListing(folder);
  const before = new Map(listing?.files.map((file) => [file.path, file]));
  const isOwn = async (file: CatalogueFile) => {
    const known = listing ? before.get(file.path) : file;
    return known ? isRewritten(folder, known) : (await sizeOf(join(folder, file.path))) !== undefined;
  };
  const found = await Promise.all(replaced.map(async (file) => ((await isOwn(file)) ? [file.path] : [])));
  return found.flat();
}

/**
 * Brings a pack, or some of its instruments, into the library. Nothing of it is seen there before all files have
 * arrived and were compared with their digests, and what has arrived is found again by the next try.
 */
export async function install(
  { options, ports }: Pick<Context, 'options' | 'ports'>,
  locations: Locations,
  { pack, table, instruments, location, folder, source, signal, onProgress, onArrived }: Installation,
): Promise<InstallSummary> {
  const staging = join(location.path, FETCHING + pack.id);
  const target = join(location.path, pack.id);
  // A crash may have kept the library from being told of it.
  const existing = folder ?? ((await readInstalled(target))?.id === pack.id ? target : undefined);
  const home = existing ?? join(staging, WHOLE);
  const listed = readFiles(table);
  const { files, before, after } = await goalOf(pack, listed, instruments, existing);

  await mkdir(staging, { recursive: true });
  const turns = new Turns(LOOKS_AT_ONCE);
  const missing: CatalogueFile[] = [];
  const look = async (file: CatalogueFile) => {
    signal.throwIfAborted();
    if (!(await isWhole(join(home, file.path), file))) missing.push(file);
  };
  await Promise.all(files.map((file) => turns.take(() => look(file))));

  const arrivals = await Promise.all(missing.map((file) => turns.take(() => arrivalOf(file, staging))));
  const done = () => sum(arrivals.map((one) => one.done));
  const bytesTotal = sum(missing.map(({ bytes }) => bytes));
  const resumedBytes = done();
  const tell = (bytesPerSec: number) =>
    onProgress({
      bytesDone: done(),
      bytesTotal,
      filesDone: arrivals.filter((one) => one.done === one.file.bytes).length,
      filesTotal: arrivals.length,
      bytesPerSec,
    });
  tell(0);
  const disk = await statfs(staging);
  const short = bytesTotal - resumedBytes - disk.bavail * disk.bsize;
  if (short > 0) throw new Refused('disk', staging, { missingBytes: short });
  await download(arrivals, {
    addressOf: (path) => rewritten(addressOf(pack, path), options.libraryDev?.fetchRewrite),
    homepage: pack.homepage,
    source,
    signal,
    onBytes: paceOf(done, ({ speed }) => tell(speed)),
  });
  tell(0);

  // From here on it is brought to its end: between two versions it would play neither.
  signal.throwIfAborted();
  onArrived();
  const outdated = await outdatedIn(home, listed);
  const kept =
    existing &&
    (await setAside(existing, [...(await ownAmong(existing, missing)), ...(await rewrittenIn(existing, outdated))]));
  for (const { file, destination } of arrivals) {
    await mkdir(dirname(join(home, file.path)), { recursive: true });
    await rename(destination, join(home, file.path));
  }
  for (const { path } of outdated) await rm(join(home, path), { force: true });
  await mkdir(home, { recursive: true });
  await ports.save(join(home, LISTING_FILE), listingOf(pack, table));
  await ports.save(join(home, INSTALLED_FILE), Buffer.from(`${JSON.stringify(after, null, 2)}\n`));
  if (!existing) await rename(home, target);
  if (!folder) await locations.adopt(pack.id, target);
  return {
    files: files.length,
    bytes: sum(files.map(({ bytes }) => bytes)),
    reusedFiles: files.length - missing.length,
    fetchedBytes: bytesTotal - resumedBytes,
    resumedBytes,
    path: existing ?? target,
    alreadyInstalled: missing.length === 0 && JSON.stringify(before) === JSON.stringify(after),
    ...(kept && { kept }),
  };
}
