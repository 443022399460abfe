import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '@lumivane/core/formats';

/** What lies in the folder of a pack that came from the catalogue. */
export interface Installed {
  id: string;
  version: string;
  /** The entries that are there. */
  instruments: string[];
}

export const INSTALLED_FILE = '.pack.json';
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
