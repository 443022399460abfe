import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { INSTALLED_FILE } from '../../sound/index.ts';
import { type CatalogueFile, type CataloguePack, readFiles } from './catalogue.ts';

export { INSTALLED_FILE };

/** What lies in the folder of a pack that came from the catalogue. */
export interface Installed {
  id: string;
  version: string;
  /** The entries that are there. */
  instruments: string[];
}

/** What the catalogue said of the version that is installed. It may list another one by now. */
export interface InstalledListing {
  instruments: { entry: string }[];
  files: CatalogueFile[];
  /** Also of files that nothing needs yet. */
  paths: ReadonlySet<string>;
}

export const LISTING_FILE = '.listing.json';
/** Holds a pack's files until all have arrived. */
export const FETCHING = '.fetching-';

export async function readInstalled(folder: string): Promise<Installed | undefined> {
  const text = await readFile(join(folder, INSTALLED_FILE), 'utf8').catch(() => '');
  try {
    const found: unknown = JSON.parse(text);
    if (!isRecord(found) || typeof found.id !== 'string' || typeof found.version !== 'string') return undefined;
    const instruments = Array.isArray(found.instruments)
      ? found.instruments.filter((one) => typeof one === 'string')
      : [];
    return { id: found.id, version: found.version, instruments };
  } catch {
    return undefined;
  }
}

/** To be written before the pack itself is said to be there. */
export const listingOf = ({ instruments }: CataloguePack, table: string): Buffer =>
  Buffer.from(JSON.stringify({ entries: instruments.map(({ entry }) => entry), table }));

export async function readListing(folder: string): Promise<InstalledListing | undefined> {
  const found = parseJson(await readFile(join(folder, LISTING_FILE), 'utf8').catch(() => ''));
  if (!isRecord(found) || !Array.isArray(found.entries) || typeof found.table !== 'string') return undefined;
  return {
    instruments: found.entries.map((entry) => ({ entry: String(entry) })),
    files: readFiles(found.table),
    paths: new Set(found.table.split('\n').map((line) => line.split('\t')[4])),
  };
}
