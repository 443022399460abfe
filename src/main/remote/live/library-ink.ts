import { readFile } from 'node:fs/promises';
import { type IncomingInk, isUnreadableInk } from '@lumivane/core/ink';
import { resolveInVault, writeInVault } from '../../library/index.ts';
import { setAside } from '../../save/index.ts';
import type { PhoneWindows } from '../windows/index.ts';

export type InkMerge = IncomingInk | 'full' | null;

/** Devices without a page in this application write under numbers that no window has. */
let strangers = Number.MIN_SAFE_INTEGER;

const textAt = (place: string): Promise<string | null> =>
  readFile(place, 'utf8').catch((error) => {
    if (error.code === 'ENOENT') return null;
    throw error;
  });

/** Merges what devices write into the library's files. */
export function createLibraryInk({ ofDevice, ofPage }: Pick<PhoneWindows, 'ofDevice' | 'ofPage'>) {
  const writing = new Map<number, string>();
  return {
    read: (path: string): Promise<string | null> => textAt(resolveInVault(path)),
    /** The device's client behind a change that the library reports, if it was one. */
    clientOf: (page = 0): string | undefined => writing.get(page) ?? ofPage(page)?.cid,
    /** `merge` gets the stored text in the file's turn. All windows hear of the change but the one that sent it. */
    async mergeInto(
      path: string,
      device: string,
      cid: string,
      merge: (stored: string | null) => InkMerge,
    ): Promise<InkMerge> {
      const window = ofDevice(device).find((page) => page.cid === cid)?.window ?? null;
      const page = window?.id ?? strangers++;
      let merged: InkMerge = null;
      if (!window) writing.set(page, cid);
      try {
        await writeInVault({ page, load: 1, window }, path, async (place) => {
          const stored = await textAt(place);
          merged = merge(stored);
          if (!merged || merged === 'full' || !merged.changed) return null;
          if (isUnreadableInk(path, stored)) setAside(place);
          return [Buffer.from(merged.text)];
        });
      } finally {
        writing.delete(page);
      }
      return merged;
    },
  };
}
