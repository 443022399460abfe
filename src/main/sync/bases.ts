import { hash as digest, randomUUID } from 'node:crypto';
import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Bases } from '@lumivane/core/sync';
import { saveFile } from '../save/index.ts';

const PACK_SIZE = 8 * 2 ** 20;
/** So many packs that are not full are gathered into one, without what is no longer needed. */
const MOST_SMALL_PACKS = 50;

type Versions = Map<string, Uint8Array>;

/** For each version a line with its hash and length, then its bytes. */
const pack = (versions: Versions): Buffer =>
  Buffer.concat([...versions].flatMap(([hash, bytes]) => [Buffer.from(`${hash} ${bytes.length}\n`), bytes]));

function* unpack(bytes: Buffer): Iterable<[hash: string, content: Uint8Array]> {
  for (let at = 0; at < bytes.length; ) {
    const start = bytes.indexOf('\n', at) + 1;
    const [, hash, length] = /^(\w{64}) (\d+)\n$/.exec(bytes.toString('latin1', at, start)) ?? [];
    if (!hash) return;
    at = start + Number(length);
    yield [hash, bytes.subarray(start, at)];
  }
}

/** Keeps the agreed versions in a few packs: a file for each would double the writing of a first sync. */
export function packedBases(folder: string, makeFolder: () => Promise<unknown>): Bases {
  let added: Versions = new Map();
  let addedSize = 0;
  let writing: Promise<unknown> = Promise.resolve();
  /** The pack of each hash; made when the first one is asked for. */
  let index: Promise<Map<string, string>> | undefined;

  const packs = async () => (await readdir(folder).catch(() => [])).filter((name) => name.endsWith('.pack'));
  const versionsIn = async (name: string) => unpack(await readFile(join(folder, name)).catch(() => Buffer.alloc(0)));

  /** False when it, or an earlier one, could not be written. */
  function writePack(): Promise<unknown> {
    if (added.size === 0) return writing;
    const bytes = pack(added);
    const name = `${randomUUID()}${addedSize < PACK_SIZE ? '.small' : ''}.pack`;
    [added, addedSize, index] = [new Map(), 0, undefined];
    const write = async (before: unknown) => {
      await makeFolder();
      await saveFile(join(folder, name), bytes);
      return before;
    };
    writing = writing.then(write).catch(() => false);
    return writing;
  }

  function add(hash: string, bytes: Uint8Array): void {
    added.set(hash, bytes);
    addedSize += bytes.length;
    if (addedSize >= PACK_SIZE) void writePack();
  }

  async function readIndex(): Promise<Map<string, string>> {
    await writing;
    const places = new Map<string, string>();
    for (const name of await packs()) for (const [hash] of await versionsIn(name)) places.set(hash, name);
    return places;
  }

  return {
    add,

    async get(hash) {
      if (added.has(hash)) return added.get(hash)!;
      index ??= readIndex();
      const name = (await index).get(hash);
      const bytes = name && new Map(await versionsIn(name)).get(hash);
      return bytes && digest('sha256', bytes) === hash ? bytes : null;
    },

    async flush(needed) {
      await writePack();
      const all = needed ? await packs() : [];
      if (all.filter((name) => name.endsWith('.small.pack')).length <= MOST_SMALL_PACKS) return;
      const remaining = new Set(needed);
      for (const name of all) {
        for (const [hash, bytes] of await versionsIn(name)) if (remaining.delete(hash)) add(hash, bytes);
        await writing;
      }
      if ((await writePack()) !== false) for (const name of all) await rm(join(folder, name)).catch(() => {});
    },
  };
}
