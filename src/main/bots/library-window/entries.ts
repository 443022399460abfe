import { readFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { toDiskPath } from '../../disk-names/index.ts';
import { makeFolder, saveFile } from '../../save/index.ts';
import { isInside } from '../../workspace/index.ts';
import { isShared } from './records.ts';
import { type Before, fingerprint } from './states.ts';

/** What a run did at one path of the library. */
export interface Entry {
  /** Library path. */
  rel: string;
  before: Before;
  /** The fingerprint that the run's latest write left. */
  after: string;
  /** That of a write has been noted at least once. */
  noted?: true;
  /** The library path that a rename brought the content from. */
  from?: string;
  /** Somebody else changed it between two writes of the run. */
  contested?: true;
  /** A rewind has taken it back, as far as others' changes let it. */
  done?: true;
  /** A rewind has left it alone. Another may still take it back. */
  skipped?: true;
}

/** A run's entries while they are worked on. */
export interface OpenLedger {
  /** The library's. */
  root: string;
  /** The folder of what is too large for the entries. */
  copies: string;
  /** In the order in which the run first touched the paths. */
  entries: Entry[];
}

export function placeIn(root: string, rel: string): string {
  const place = resolve(root, toDiskPath(rel));
  if (place === resolve(root) || !isInside(place, resolve(root))) throw new Error(`outside vault: ${rel}`);
  return place;
}

/** The text that the run's latest write left in a file that others change as well. */
const leftFile = ({ copies, entries }: OpenLedger, entry: Entry) => join(copies, `${entries.indexOf(entry)}.left`);

export async function keepLeft(ledger: OpenLedger, entry: Entry): Promise<void> {
  if (!isShared(entry.rel) || !entry.after) return;
  await makeFolder(ledger.copies);
  await saveFile(leftFile(ledger, entry), await readFile(placeIn(ledger.root, entry.rel)));
}

export async function leftBy(ledger: OpenLedger, entry: Entry): Promise<Buffer | null> {
  const file = leftFile(ledger, entry);
  return isShared(entry.rel) && entry.after && (await fingerprint(file)) === entry.after ? readFile(file) : null;
}
