/*
 * Turns short descriptions of sound packs into a catalogue on disk, and can serve the files it
 * names from a hub on loopback. One pass over a pack's files yields both its entry in `packs.json`
 * and its gzipped table in `files/`, so sizes and hashes agree between the two. When served, the
 * catalogue is written from the same `contents` that the hub was given, and can be written again
 * later. The last function puts questions to a running engine.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { gzipSync } from 'node:zlib';
import type { LibraryReply } from '@lumivane/core/music';
import type { CataloguePack } from '../../packages/tessik-engine/src/library/catalogue/catalogue.ts';
import { startFakeHub } from './fake-hub.ts';
import type { startMusicEngine } from './music-engine.ts';

type MusicEngine = Awaited<ReturnType<typeof startMusicEngine>>;

export interface TinyPack {
  id: string;
  /** 3 has terms. */
  tier?: 1 | 2 | 3;
  kind?: 'instrument' | 'voicebank';
  family?: string;
  languages?: string[];
  /** The mapping files of the instruments. The files beside and below each belong to it, all others to the pack. */
  entries: string[];
  files: Record<string, Uint8Array | string>;
  /** What else the catalogue says of it. */
  about?: Partial<CataloguePack>;
}

const ADDRESS = 'https://sounds.example/';

/** A pack as the catalogue lists it, and the table of its files. */
export function listed(
  { id, tier = 1, kind = 'instrument', family = 'piano', languages = [], entries, files, about }: TinyPack,
  version = 'main',
): { pack: CataloguePack; table: string } {
  const rows = Object.entries(files).map(([path, given]) => {
    const content = Buffer.from(given);
    // The mapping file itself counts, and so does a file under its folder that is no mapping file.
    // An entry at the top level has `.` as its folder and takes all files that are not entries.
    // With entries `a/x.sfz` and `b/y.sfz`, `a/s.wav` gets the users `[0]` and `readme.txt` gets
    // `[]`.
    const uses = (entry: string) =>
      path === entry || (!entries.includes(path) && (dirname(entry) === '.' || path.startsWith(`${dirname(entry)}/`)));
    const users = path === 'LICENSE' ? [] : entries.flatMap((entry, place) => (uses(entry) ? [place] : []));
    return { path, users, bytes: content.length, sha256: createHash('sha256').update(content).digest('hex') };
  });
  // Files without users count towards each instrument, so instruments can add up to more than
  // their pack: with 10 shared bytes and 20 and 30 of their own, the pack has 60 and the
  // instruments 30 and 40.
  const bytesOf = (place?: number) =>
    rows
      .filter(({ users }) => place === undefined || users.length === 0 || users.includes(place))
      .reduce((sum, { bytes }) => sum + bytes, 0);
  const names = { zh: id, en: id };
  const pack: CataloguePack = {
    id,
    names,
    description: names,
    kind,
    family: [family],
    tier,
    languages,
    license: { label: tier === 3 ? 'CC BY-NC 4.0' : 'CC0', url: 'https://sounds.example/license' },
    authors: ['Somebody'],
    homepage: `${ADDRESS}makers/${id}`,
    ...(tier === 3 && { terms: { zh: '请署名', en: 'Name the author' } }),
    base: `${ADDRESS}makers/${id}/resolve/${version}/`,
    bytes: bytesOf(),
    files: rows.length,
    instruments: entries.map((entry, place) => ({
      entry,
      names: { zh: entry, en: entry },
      type: kind === 'voicebank' ? 'utau' : 'sfz',
      family,
      range: [21, 108],
      velocityLayers: 1,
      articulations: ['sustain'],
      bytes: bytesOf(place),
    })),
    ...about,
  };
  // Users are positions in `entries`, which is also the order of `instruments`; `*` marks a file
  // of the whole pack.
  const lines = rows.map(({ path, users, bytes, sha256 }) =>
    [users.join(',') || '*', '', bytes, sha256, path].join('\t'),
  );
  return { pack, table: lines.join('\n') };
}

/** Writes a catalogue of instruments into a folder. */
export function writeCatalogue(folder: string, packs: readonly TinyPack[], version?: string): void {
  const all = packs.map((pack) => listed(pack, version));
  mkdirSync(join(folder, 'files'), { recursive: true });
  for (const { pack, table } of all) writeFileSync(join(folder, 'files', `${pack.id}.tsv.gz`), gzipSync(table));
  writeFileSync(join(folder, 'packs.json'), JSON.stringify(all.map(({ pack }) => pack)));
}

/** Writes a catalogue, and serves its files on loopback in place of their address. */
export async function startCatalogue(folder: string, packs: TinyPack[]) {
  const contents = Object.fromEntries(
    packs.map(({ id, files }) => [
      `makers/${id}`,
      Object.fromEntries(Object.entries(files).map(([path, content]) => [path, Buffer.from(content)])),
    ]),
  );
  const hub = await startFakeHub(contents);
  // Reads `contents` anew at each call, so a file replaced there is listed with its new size and
  // hash. The version changes only the `base` address.
  const write = (version?: string) =>
    writeCatalogue(
      folder,
      packs.map((pack) => ({ ...pack, files: contents[`makers/${pack.id}`] })),
      version,
    );
  write();
  const libraryDev = { catalogDir: folder, fetchRewrite: `${ADDRESS}=${hub.url}/` };
  return { ...hub, contents, write, libraryDev };
}

/** What the engine's library answers, or why it refuses. */
// biome-ignore lint/suspicious/noExplicitAny: answers of many verbs.
export async function askLibrary(music: Pick<MusicEngine, 'call'>, verb: string, args: object = {}): Promise<any> {
  const reply = await music.call<LibraryReply>(`library.${verb}`, { args });
  // A refusal comes back as a value with its code in `refused`, so a test can compare it without
  // catching.
  return reply.ok ? reply.result : { refused: reply.error.code, ...reply.error };
}
