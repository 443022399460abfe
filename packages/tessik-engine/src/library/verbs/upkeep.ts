/*
 * Checks, mends and removes installed packs, and looks after their fingerprints and the catalogue.
 * upkeepVerbs binds the handlers to one host, through which they reach the folders, the catalogue,
 * the job queue and the shelf with its stored state. A removal looks up the pack, asks who needs
 * it, then works inside host.locations.hold, where files of the user are set aside before the
 * pack's own are deleted. A precondition that fails is thrown as Refused.
 */
import { readdir, rename, rm, rmdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Fingerprint, LibraryJob, LibraryVerbs } from '@lumivane/core/music';
import { filesFor, readFiles } from '../catalogue/catalogue.ts';
import { rewritten } from '../catalogue/download.ts';
import { INSTALLED_FILE, type Installed, LISTING_FILE, readInstalled, readListing } from '../catalogue/installed.ts';
import { REMOVED } from '../catalogue/leftovers.ts';
import { ownFilesIn, rewrittenIn, setAside } from '../catalogue/own-files.ts';
import { verify } from '../catalogue/verification.ts';
import { Refused } from '../refused.ts';
import { type Handlers, type Host, textIn } from './host.ts';

/**
 * A folder without a readable state counts as not installed, which keeps verify and remove away
 * from the user's own folders. The listing may be lacking: verify then reports it as missing, and
 * removeEntry refuses, as it couldn't tell the files apart.
 */
async function installedFor(host: Host, id: string) {
  const folder = await host.jobs.folderOf(id);
  const installed = folder && (await readInstalled(folder));
  if (!installed) throw new Refused('not_in_catalog', id);
  return { folder, installed, listing: await readListing(folder) };
}

/** The installed packs that can't do without this one. */
async function dependentsOf(host: Host, id: string): Promise<string[]> {
  const dependents: string[] = [];
  // For a pack whose disk is away folderOf fails. 'away' then stands in for a folder, so the pack
  // still counts as one that needs this one.
  for (const pack of await host.catalogue.packs())
    if (pack.requires?.includes(id) && (await host.jobs.folderOf(pack.id).catch(() => 'away')))
      dependents.push(pack.id);
  return dependents;
}

/** Brings back what is missing or damaged of the instruments that are installed. */
export async function repair(host: Host, id: string): Promise<LibraryJob> {
  const folder = await host.jobs.folderOf(id);
  const installed = folder && (await readInstalled(folder));
  const pack = await host.catalogue.pack(id);
  // A pack that the catalogue knows is refused as not_installed, one that it doesn't know as
  // not_in_catalog, even if its folder is there.
  if (!installed || !pack) throw new Refused(pack ? 'not_installed' : 'not_in_catalog', id);
  // Instruments that the catalogue no longer has drop out: with A and B installed and B and C in
  // the catalogue, only B is queued.
  const known = pack.instruments.filter(({ entry }) => installed.instruments.includes(entry));
  return host.jobs.queue({ pack: id, instruments: known.map(({ entry }) => entry) }, { repair: true });
}

/** What the user has put into a pack's folder, or changed there, goes into one of his own. */
async function rescue(host: Host, id: string, folder: string): Promise<string | undefined> {
  const pack = await host.catalogue.pack(id);
  // The catalogue's table stands in where the pack's own listing is lost. With neither of them the
  // list is empty and nothing is set aside.
  const files = pack ? readFiles(await host.catalogue.table(pack)) : [];
  const listing = (await readListing(folder)) ?? { files, paths: new Set(files.map(({ path }) => path)) };
  // Nobody knows any more what belonged to it.
  if (listing.files.length === 0) return undefined;
  return setAside(folder, await ownFilesIn(folder, listing));
}

/** First the pack leaves its place as a whole, then its files go: what breaks off leaves no half pack. */
async function removePack(host: Host, id: string, folder: string): Promise<string | undefined> {
  const kept = await rescue(host, id, folder);
  const own = join(host.context.options.libraryRoot, id);
  // Beside the folder and thus on the same disk, as a rename can't cross file systems. For a pack
  // in another location this lies there and not in the library folder.
  const gone = join(dirname(folder), REMOVED + id);
  // A leftover from an earlier removal would stand in the way of the rename.
  await rm(gone, { recursive: true, force: true });
  await rename(folder, gone);
  // The link, where the pack lies in another location.
  if (folder !== own) await rm(own, { force: true });
  // The pack has left its place already, so files that can't be deleted are only logged and the
  // removal counts as done.
  await rm(gone, { recursive: true, force: true }).catch((error) => host.context.ports.log(`library: ${error}`));
  return kept;
}

async function removeEntry(host: Host, id: string, entry: string): Promise<string | undefined> {
  const { folder, installed, listing } = await installedFor(host, id);
  if (!installed.instruments.includes(entry)) throw new Refused('not_found', `${id}: ${entry}`);
  const rest: Installed = { ...installed, instruments: installed.instruments.filter((one) => one !== entry) };
  if (rest.instruments.length === 0) return removePack(host, id, folder);
  if (!listing) throw new Refused('integrity', `It isn’t known which files belong to ${entry}`);
  // The state is saved before the files go. If it breaks off in between, surplus files remain, but
  // no instrument is listed whose files are gone.
  await host.context.ports.save(join(folder, INSTALLED_FILE), Buffer.from(JSON.stringify(rest)));
  // Files shared with a remaining instrument stay, as LICENSE does when the horn leaves band. The
  // set compares objects and not paths, so filesFor has to return the very entries of
  // listing.files.
  const needed = new Set(filesFor(listing, listing.files, rest.instruments));
  const unneeded = listing.files.filter((file) => !needed.has(file));
  // Files that the user has changed are set aside before the rest is deleted; force lets the loop
  // pass over one that is no longer there.
  const kept = await setAside(folder, await rewrittenIn(folder, unneeded));
  for (const { path } of unneeded) await rm(join(folder, path), { force: true });
  // '.' is the pack's own folder, which has to stay for the other instruments.
  const folders = new Set(unneeded.map(({ path }) => dirname(path)).filter((path) => path !== '.'));
  // Longest path first, so that 'a/b' is gone before 'a' is looked at and found empty. A folder
  // that can't be read counts as full and is left.
  for (const inside of [...folders].sort((a, b) => b.length - a.length))
    if ((await readdir(join(folder, inside)).catch(() => ['?'])).length === 0) await rmdir(join(folder, inside));
  return kept;
}

/**
 * Undefined means that none was given, and the caller falls back on the backup. Anything else has
 * to be complete: a hash with capitals or with 63 digits is refused, not ignored.
 */
const fingerprintIn = (value: unknown): Fingerprint | undefined => {
  if (value === undefined || value === null) return undefined;
  const { version, sha256 } = value as Partial<Fingerprint>;
  if (typeof version === 'string' && typeof sha256 === 'string' && /^[0-9a-f]{64}$/.test(sha256))
    return { version, sha256 };
  throw new Refused('bad_request', 'This is no fingerprint');
};

export const upkeepVerbs = (
  host: Host,
): Pick<
  Handlers,
  'verify' | 'repair' | 'remove' | 'forgetFingerprint' | 'restoreFingerprint' | 'catalog' | 'updateCatalog'
> => ({
  async verify(args, { signal }) {
    const id = textIn(args, 'pack');
    const { folder, installed, listing } = await installedFor(host, id);
    // A repair brings it back.
    if (!listing) return { pack: id, ok: false, checked: 0, missing: [LISTING_FILE], corrupted: [], extra: [] };
    // Only what the installed instruments need is checked, so one that was removed or never chosen
    // isn't reported as missing.
    const files = filesFor(listing, listing.files, installed.instruments);
    return { pack: id, ...(await verify(folder, files, listing.paths, signal)) };
  },
  repair: async (args) => ({ result: 'queued', jobs: [await repair(host, textIn(args, 'pack'))] }),
  async remove(args) {
    const id = textIn(args, 'pack');
    const { folder } = await installedFor(host, id);
    const entry = typeof args.entry === 'string' ? args.entry : undefined;
    // Naming an entry or passing force: true skips the question. Only true itself counts, not
    // another truthy value.
    const dependents = entry !== undefined || args.force === true ? [] : await dependentsOf(host, id);
    if (dependents.length > 0) throw new Refused('conflict', `${dependents.join(', ')} need ${id}`, { dependents });
    // isBusy is asked inside the hold and directly before the removal starts, with no await
    // between them, so the answer is still fresh.
    const kept = await host.locations.hold(id, () => {
      if (host.jobs.isBusy(id)) throw new Refused('conflict', 'It is being installed');
      return entry === undefined ? removePack(host, id, folder) : removeEntry(host, id, entry);
    });
    host.changed(id, 'removed');
    return { removed: true, pack: id, ...(kept && { kept }) };
  },
  async forgetFingerprint(args) {
    const id = textIn(args, 'pack');
    const { [id]: previous = null } = (await host.shelf.read()).fingerprints;
    // The fingerprint moves to forgotten as a backup. Where there is none, forgotten stays as it
    // is, so forgetting twice doesn't cost the backup.
    await host.shelf.change(({ fingerprints: { [id]: gone, ...fingerprints }, forgotten }) => ({
      fingerprints,
      forgotten: gone ? { ...forgotten, [id]: gone } : forgotten,
    }));
    return { forgotten: true, previous };
  },
  async restoreFingerprint(args) {
    const id = textIn(args, 'pack');
    const given = fingerprintIn(args.fingerprint);
    // A given fingerprint wins over the backup, and the backup leaves forgotten either way.
    const { fingerprints } = await host.shelf.change((stored) => {
      const { [id]: backup, ...forgotten } = stored.forgotten;
      const fingerprint = given ?? backup;
      if (!fingerprint) throw new Refused('io', `There is no earlier fingerprint of ${id}`);
      return { fingerprints: { ...stored.fingerprints, [id]: fingerprint }, forgotten };
    });
    return { restored: true, fingerprint: fingerprints[id] };
  },
  async catalog() {
    const { official, trusted } = await host.catalogue.keys();
    return { ...(await host.catalogue.about()), updateUrl: null, officialKeys: official, trustedKeys: trusted };
  },
  async updateCatalog({ url }) {
    const { dropRelease, update } = await import('../catalogue/updates.ts');
    const { official, trusted } = await host.catalogue.keys();
    const keys = [...official, ...trusted];
    // Without one, nothing that is fetched could be believed.
    if (url !== '' && keys.length === 0) throw new Refused('unsupported', 'updateCatalog');
    // The serial from before the update is kept to tell at the end whether the catalogue has
    // really changed.
    const { serial, version } = await host.catalogue.about();
    const answer: LibraryVerbs['updateCatalog'][1] = { result: 'up-to-date', version, reason: null };
    // Without an address only the built-in catalogue counts.
    if (url === '') await dropRelease(host.context);
    else {
      const reach = (address: string) => rewritten(address, host.context.options.libraryDev?.fetchRewrite);
      const found = await update(host.context, { url: String(url), serial, keys, reach });
      // The reason comes in several languages and is given in the host's. Neither this answer nor
      // up-to-date clears what is held of the catalogue.
      if ('reason' in found) return { ...answer, result: found.result, reason: found.reason[host.lang] };
      if (found.result === 'up-to-date') return answer;
      answer.result = found.result;
    }
    // Both have to let go of the old catalogue before about() is asked again, or the serial and
    // version below could still be the old ones.
    host.catalogue.forget();
    host.packs.forget();
    const about = await host.catalogue.about();
    if (about.serial !== serial) host.tell({ event: 'catalogUpdated', ...about });
    return { ...answer, version: about.version };
  },
});
