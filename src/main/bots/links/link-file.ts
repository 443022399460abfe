import { copyFile, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isRecord, parseJson } from '@lumivane/core/formats';
import type { HostLink } from '@lumivane/core/remote';
import { inOrder, makeFolder } from '../../save/index.ts';
import type { Cipher } from '../services/index.ts';

/** Another computer that this one is paired with, for its bots. */
export interface Link extends HostLink {
  id: string;
  name: string;
  /** When it was paired. */
  added: number;
}

const isLink = (value: unknown): value is Link =>
  isRecord(value) && ['id', 'name', 'rv', 'd', 'hostId', 'last'].every((key) => typeof value[key] === 'string');

/**
 * The pairings, encrypted. What the keychain refuses for the moment is neither shown as missing nor written over: each
 * call then rejects, and a later one tries again.
 */
export function createLinkFile(file: string, { encrypt, decrypt }: Cipher) {
  let links: Link[] | undefined;

  async function read(): Promise<Link[]> {
    const bytes = await readFile(file).catch((error) => {
      if (error.code === 'ENOENT') return null;
      throw error;
    });
    if (!bytes) return [];
    const stored = parseJson((await decrypt(bytes)) ?? '');
    if (Array.isArray(stored)) return stored.filter(isLink);
    // It can never be opened again here, but perhaps where it came from.
    await copyFile(file, `${file}.old-${Date.now()}`);
    return [];
  }

  return {
    list: (): Promise<Link[]> =>
      inOrder([file], async () => {
        links ??= await read();
        return links;
      }),
    /** As last read, without waiting. */
    known: (): readonly Link[] => links ?? [],
    change: (edit: (links: readonly Link[]) => Link[]): Promise<void> =>
      inOrder([file], async ({ save }) => {
        links ??= await read();
        const next = edit(links);
        await makeFolder(dirname(file));
        await save(file, await encrypt(JSON.stringify(next)), { mode: 0o600 });
        links = next;
      }),
  };
}

export type LinkFile = ReturnType<typeof createLinkFile>;
