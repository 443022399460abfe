import { hash as digest, randomUUID } from 'node:crypto';
import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Bases } from '@lumivane/core/sync';
import { saveFile } from '../save/index.ts';

const PACK_SIZE = 8 * 2 ** 20;
/** So many packs that are not full are gathered into one, without what is no longer needed. */
const MOST_SMALL_PACKS = 50;

/** What a version takes beside its bytes. */
const LARGEST_LINE = 100;

/** For each version a line with its hash and length, then its bytes. Takes no memory before it is filled. */
class Pack {
  private readonly bytes: Buffer;
  private readonly starts = new Map<string, number>();
  private end = 0;

  constructor(size: number) {
    this.bytes = Buffer.allocUnsafeSlow(size);
  }

  /** False when it has no room left. */
  add(hash: string, content: Uint8Array): boolean {
    if (this.starts.has(hash)) return true;
    if (this.end + LARGEST_LINE + content.length > this.bytes.length) return false;
    this.starts.set(hash, this.end);
    this.end += this.bytes.write(`${hash} ${content.length}\n`, this.end, 'latin1');
    this.bytes.set(content, this.end);
    this.end += content.length;
    return true;
  }

  get(hash: string): Uint8Array | undefined {
    const start = this.starts.get(hash);
    return start === undefined ? undefined : unpack(this.bytes.subarray(start, this.end)).next().value?.[1];
  }

  filled(): Buffer {
    return this.bytes.subarray(0, this.end);
  }
}

function* unpack(bytes: Buffer): Generator<[hash: string, content: Uint8Array], undefined> {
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
  let added: Pack | undefined;
  let writing: Promise<unknown> = Promise.resolve();
  /** The pack of each hash; made when the first one is asked for. */
  let index: Promise<Map<string, string>> | undefined;

  const packs = async () => (await readdir(folder).catch(() => [])).filter((name) => name.endsWith('.pack'));
  const versionsIn = async (name: string) => unpack(await readFile(join(folder, name)).catch(() => Buffer.alloc(0)));

  /** False when it, or an earlier one, could not be written. */
  function writePack(isFull = false): Promise<unknown> {
    if (!added) return writing;
    const bytes = added.filled();
    const name = `${randomUUID()}${isFull ? '' : '.small'}.pack`;
    added = index = undefined;
    const write = async (before: unknown) => {
      await makeFolder();
      await saveFile(join(folder, name), bytes);
      return before;
    };
    writing = writing.then(write).catch(() => false);
    return writing;
  }

  function add(hash: string, bytes: Uint8Array): void {
    if (added?.add(hash, bytes)) return;
    void writePack(true);
    added = new Pack(Math.max(PACK_SIZE, LARGEST_LINE + bytes.length));
    added.add(hash, bytes);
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
      const recent = added?.get(hash);
      if (recent) return recent;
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
      const gathered: string[] = [];
      for (const name of all) {
        const pack = await readFile(join(folder, name)).catch(() => null);
        // One that can't be read now may still hold what nothing else does.
        if (!pack) continue;
        for (const [hash, bytes] of unpack(pack)) if (remaining.delete(hash)) add(hash, bytes);
        gathered.push(name);
        await writing;
      }
      if ((await writePack()) !== false) for (const name of gathered) await rm(join(folder, name)).catch(() => {});
    },
  };
}
