/*
 * Finds out what a file or folder on the user's disk is and takes it into the library. `ingest`
 * tries the possibilities in turn: a voice model, then a pack that the catalogue knows, which is
 * queued as an install job with the local files as its source, and otherwise a folder of the
 * user's own, which is mounted where it lies. Identifying, scanning and ingesting share one
 * remembered reading, so an archive that was just identified isn't read again when it is ingested.
 * Unmounting takes an entry off the shelf's list of mounts.
 */
import { statSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { LibraryTerms, Recognition } from '@lumivane/core/music';
import { voicesOf } from '../../voices/index.ts';
import { soundsIn } from '../assets.ts';
import { type Contents, contentsOf, fingerprintOf } from '../catalogue/contents.ts';
import { termsOf } from '../catalogue/plan.ts';
import { type Match, recognise, resembling, sourceOf } from '../catalogue/recognition.ts';
import { readPack } from '../packs.ts';
import { Refused } from '../refused.ts';
import { type Handlers, type Host, placeIn, textIn } from './host.ts';

async function hasSounds(path: string): Promise<boolean> {
  const { files, voices } = await soundsIn(path);
  return files.length + voices.length > 0;
}

/** Refuses a pack that isn't there as a whole, or not as the catalogue knows it. */
function refuseFaulty({ pack, same, changed, missing }: Match): void {
  // Changes are reported before gaps, so a copy with both faults is refused as `source_changed`.
  // Both fingerprints cover the same paths, those of the changed files only. With `samples/0.wav`
  // and `samples/3.wav` changed, the message names the first, while the fingerprints and the
  // `changed` list cover both.
  if (changed.length > 0) {
    const expected = fingerprintOf(changed);
    const received = fingerprintOf(changed.map(({ path, found }) => ({ path, sha256: found ?? '' })));
    throw new Refused(
      'source_changed',
      `${changed[0].path}: expected ${expected}, received ${received}`,
      { pack: pack.id, expected, received, changed: changed.map(({ path }) => path) },
      { homepage: pack.homepage },
    );
  }
  if (missing.length > 0)
    throw new Refused('incomplete', `${pack.id}: ${same.length} files are there, ${missing.length} are not`, {
      pack: pack.id,
      missing: missing.map(({ path }) => path),
      missingCount: missing.length,
    });
}

export const recogniseVerbs = (
  host: Host,
): Pick<Handlers, 'identify' | 'scanFolder' | 'ingest' | 'mount' | 'unmount'> => {
  /** The archive that was read last, which is mostly taken in right after. */
  let last: { path: string; state: string; seen: Awaited<ReturnType<typeof read>> } | undefined;

  // A failure to read the contents becomes an `io` refusal that names the path. Where `contentsOf`
  // yields nothing there are no matches either, and `ingest` goes on to mount the place.
  async function read(path: string) {
    const contents = await contentsOf(path).catch((error: NodeJS.ErrnoException) => {
      throw new Refused('io', error.message, { path });
    });
    return { contents, matches: contents ? await recognise(contents, host.catalogue) : [] };
  }

  // The remembered reading holds only while the catalogue's serial and the file's size,
  // modification time and inode stay the same. Folders are read anew each time, since a folder's
  // own times don't show that a file deeper inside has changed.
  async function lookAt(path: string) {
    const found = await stat(path);
    const { serial } = await host.catalogue.about();
    // Taken before the contents are read: if the file changes during the reading, the next call
    // finds another state and reads again.
    const state = [serial, found.size, found.mtimeMs, found.ino].join();
    if (found.isFile() && last?.path === path && last.state === state) return last.seen;
    const seen = await read(path);
    last = { path, state, seen };
    return seen;
  }

  /** Terms that the user has still to agree to. */
  async function openTerms({ pack }: Match): Promise<LibraryTerms | null> {
    // A pack without terms and a pack whose terms were accepted earlier both give null, so null
    // means that there is nothing left to ask.
    const terms = termsOf(pack);
    const { acceptedTerms } = await host.shelf.read();
    return terms && !acceptedTerms.includes(terms.termsId) ? terms : null;
  }

  async function recognition(path: string): Promise<Recognition> {
    const { matches } = await lookAt(path);
    // One changed file is enough to lower the confidence to `name-only`. Missing files don't
    // affect it; they only make `complete` false. A copy with 10 of 11 files, all unaltered, is
    // therefore `hash` and incomplete.
    return {
      path,
      kind: statSync(path).isFile() ? 'file' : 'folder',
      matches: await Promise.all(
        matches.map(async (match) => ({
          pack: match.pack.id,
          name: match.pack.names,
          tier: match.pack.tier,
          license: match.pack.license.label,
          confidence: match.changed.length > 0 ? 'name-only' : 'hash',
          what: 'archive',
          complete: match.missing.length === 0,
          matchedFiles: match.same.length,
          missingCount: match.missing.length,
          missing: match.missing.map((file) => file.path),
          terms: await openTerms(match),
        })),
      ),
    };
  }

  // The check for sounds comes before the shelf is changed, so a place without any is refused
  // without leaving a mount behind. The shelf gives the id and name under which the folder is then
  // read.
  async function mount(path: string) {
    if (!(await hasSounds(path))) throw new Refused('not_in_catalog', 'There are no sounds here');
    const mounted = await host.shelf.mount(path);
    const { id, name, instruments } = await readPack(mounted.id, mounted.name, path, true);
    host.changed(id, 'mounted');
    return { id, name, path, instruments: instruments.map(({ entry, name: title }) => ({ entry, name: title })) };
  }

  // These terms are shown whether or not they were accepted before, unlike those in a recognition.
  const looksLike = async (contents: Contents) =>
    (await resembling(contents, host.catalogue)).map((pack) => ({
      pack: pack.id,
      name: pack.names,
      tier: pack.tier,
      license: pack.license.label,
      homepage: pack.homepage,
      terms: termsOf(pack),
    }));

  return {
    identify: (args) => recognition(placeIn(args, 'path')),
    async scanFolder(args, { signal }) {
      const dir = placeIn(args, 'dir', 'path');
      const entries = await readdir(dir, { withFileTypes: true }).catch(() => {
        throw new Refused('io', dir);
      });
      const found = [];
      for (const entry of entries) {
        // Looking into an archive can take long, so a cancelled scan stops before the next entry.
        signal.throwIfAborted();
        // Only direct children are looked at: folders and names ending in `.zip`, in upper or
        // lower case, but nothing that starts with a dot.
        if (entry.name.startsWith('.') || !(entry.isDirectory() || /\.zip$/i.test(entry.name))) continue;
        // One that can't be read keeps none of the others from being found.
        const one = await recognition(join(dir, entry.name)).catch(() => undefined);
        if (one && one.matches.length > 0) found.push(one);
      }
      return { found };
    },
    async ingest(args, { signal }) {
      const path = placeIn(args, 'path');
      // Voice models are asked about first; such a file returns here and is never compared with
      // the catalogue.
      const voice = await voicesOf(host.context).collection.look(path, path, signal);
      if (voice === 'encoder')
        return { result: 'voice-model', kind: 'content-encoder', id: path, name: basename(path) };
      if (voice) return { result: 'voice-model', id: path, name: voice.name };
      const { contents, matches } = await lookAt(path);
      const match = matches.at(0);
      if (!contents || !match) {
        const mounted = await mount(path);
        return {
          result: 'user-library',
          ...mounted,
          license: '',
          resembles: contents ? await looksLike(contents) : [],
        };
      }
      // Must come before the queueing: it throws for changed or missing files, which is why the
      // result below can state `hash` as its confidence.
      refuseFaulty(match);
      const { id } = match.pack;
      const acceptedTerms = typeof args.acceptedTerms === 'string' ? { acceptedTerms: args.acceptedTerms } : {};
      const job = await host.jobs.queue({ pack: id, ...acceptedTerms }, { source: sourceOf(contents, match) });
      return { result: 'recognized', packs: [id], confidence: 'hash', jobs: [job] };
    },
    mount: (args) => mount(placeIn(args, 'path', 'dir')),
    async unmount(args) {
      const id = textIn(args, 'id');
      const { mounts } = await host.shelf.read();
      // An unknown id is refused before anything is written. The removal then filters the list as
      // stored at that moment, not the copy read above.
      if (!mounts.some((one) => one.id === id)) throw new Refused('not_found', id);
      await host.shelf.change((stored) => ({ mounts: stored.mounts.filter((one) => one.id !== id) }));
      host.changed(id, 'unmounted');
      return { unmounted: true };
    },
  };
};
