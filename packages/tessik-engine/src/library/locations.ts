import { randomUUID } from 'node:crypto';
import { constants, existsSync } from 'node:fs';
import { copyFile, lstat, mkdir, open, readdir, readlink, rename, rm, stat, statfs, symlink } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { type LibraryEvent, type LibraryLocation, liesIn } from '@lumivane/core/music';
import { type Context, leadsInto } from '../engine/index.ts';
import { Refused } from './refused.ts';
import { linkedPacks, shelfOf } from './shelf.ts';

const MAIN = 'main';
/** Beginnings of names that stand for a pack in between. */
const LEAVING = '.leaving-';
export const ARRIVING = '.arriving-';

const linkOf = (path: string): Promise<string | undefined> =>
  readlink(path).then(
    (target) => resolve(dirname(path), target),
    () => undefined,
  );

/** Every file with its size; of a link to one its content is taken. */
async function filesBelow(folder: string): Promise<{ path: string; size: number; changedMs: number }[]> {
  const entries = await readdir(folder, { withFileTypes: true, recursive: true });
  const paths = entries.filter((entry) => !entry.isDirectory()).map((entry) => join(entry.parentPath, entry.name));
  return Promise.all(
    paths.map(async (path) => {
      const found = await stat(path);
      // What can't be taken along must not be deleted afterwards.
      if (!found.isFile()) throw new Refused('io', path);
      return { path, size: found.size, changedMs: found.mtimeMs };
    }),
  );
}

/** Returns once the disk has a file, which may be unplugged right after. */
async function settleOnDisk(path: string): Promise<void> {
  // Windows only does it for who may write, which a copy that is read-only forbids.
  const file = await open(path, process.platform === 'win32' ? 'r+' : 'r').catch(() => undefined);
  try {
    await file?.sync();
  } finally {
    await file?.close();
  }
}

/** The folders that hold packs, and the way of a pack from one to another. */
export class Locations {
  private readonly context: Pick<Context, 'options' | 'ports'>;
  private readonly moving = new Map<string, AbortController>();
  private tidied: Promise<void> | undefined;

  constructor(context: Pick<Context, 'options' | 'ports'>) {
    this.context = context;
  }

  private get root(): string {
    return this.context.options.libraryRoot;
  }

  private get shelf() {
    return shelfOf(this.context);
  }

  private tell(event: LibraryEvent): void {
    this.context.ports.emit({ ev: 'library', event });
  }

  async all(): Promise<LibraryLocation[]> {
    const { locations, defaultLocation } = await this.shelf.read();
    const known = [{ id: MAIN, path: this.root }, ...locations];
    const standard = known.some(({ id }) => id === defaultLocation) ? defaultLocation : MAIN;
    return Promise.all(
      known.map(async ({ id, path }) => {
        const disk = await statfs(path).catch(() => undefined);
        return {
          id,
          path,
          primary: id === MAIN,
          default: id === standard,
          available: id === MAIN || disk !== undefined,
          freeBytes: disk ? disk.bavail * disk.bsize : null,
        };
      }),
    );
  }

  /** Which location holds a pack of the library. */
  async of(pack: string): Promise<string> {
    const target = await linkOf(join(this.root, pack));
    const { locations } = await this.shelf.read();
    return locations.find(({ path }) => target === join(path, pack))?.id ?? MAIN;
  }

  private async changed(): Promise<LibraryLocation[]> {
    const locations = await this.all();
    this.tell({ event: 'locationsChanged', locations });
    return locations;
  }

  /** Instruments would be synced with what lies there, and some systems take two letter cases for one folder. */
  private refuseProtected(path: string): void {
    const { protectedPaths = [] } = this.context.options.library ?? {};
    if (protectedPaths.some((own) => leadsInto(own, path) || liesIn(own.toLowerCase(), path.toLowerCase())))
      throw new Refused('protected', path);
  }

  async add(folder: string): Promise<LibraryLocation> {
    const { locations } = await this.shelf.read();
    if (!isAbsolute(folder)) throw new Refused('io', 'The path is not absolute');
    const { locationDirName: own } = this.context.options.library ?? {};
    // What else lies in a folder is never taken for instruments.
    const isOwn = !own || basename(folder).toLowerCase() === own.toLowerCase();
    if (!isOwn && !existsSync(folder)) throw new Refused('not_found', folder);
    const path = isOwn ? folder : join(folder, own);
    this.refuseProtected(path);
    if ([this.root, ...(await linkedPacks(this.root))].some((own) => leadsInto(own, path)))
      throw new Refused('conflict', 'The library lies there already');
    // Refuses what is no folder.
    await mkdir(path, { recursive: true });
    let id = locations.find((one) => one.path === path)?.id;
    if (!id) {
      const added = { id: `place-${randomUUID().slice(0, 8)}`, path };
      await this.shelf.change((stored) => ({ locations: [...stored.locations, added] }));
      id = added.id;
    }
    return (await this.changed()).find((one) => one.id === id)!;
  }

  async remove(id: string): Promise<LibraryLocation[]> {
    const { locations } = await this.shelf.read();
    const gone = locations.find((one) => one.id === id);
    if (!gone) throw new Refused(id === MAIN ? 'conflict' : 'not_found', id);
    const targets = await Promise.all((await linkedPacks(this.root)).map(linkOf));
    if (targets.some((target) => target && dirname(target) === gone.path))
      throw new Refused('conflict', 'It holds packs');
    await this.shelf.change((stored) => ({ locations: stored.locations.filter((one) => one.id !== id) }));
    return this.changed();
  }

  async setDefault(id: string): Promise<LibraryLocation[]> {
    if (!(await this.all()).some((one) => one.id === id)) throw new Refused('not_found', id);
    await this.shelf.change(() => ({ defaultLocation: id }));
    return this.changed();
  }

  /** Moves that a crash has broken off and that can't end, since the disk with the new files is away. */
  async unfinished(): Promise<{ pack: string; to: string }[]> {
    await this.tidy();
    const names = this.root ? await readdir(this.root).catch(() => []) : [];
    const packs = names.filter((name) => name.startsWith(LEAVING)).map((name) => name.slice(LEAVING.length));
    return Promise.all(
      packs.filter((pack) => !this.isMoving(pack)).map(async (pack) => ({ pack, to: await this.of(pack) })),
    );
  }

  /** Ends broken off moves whose disk is back; the others stay as they are. */
  async recover(): Promise<{ pack: string; to: string; done: boolean }[]> {
    const before = await this.unfinished();
    for (const { pack } of before) await this.settlePack(pack);
    const left = new Set((await this.unfinished()).map(({ pack }) => pack));
    return before.map((move) => ({ ...move, done: !left.has(move.pack) }));
  }

  /** Takes the old files again for packs whose move was broken off. */
  async abort(): Promise<string[]> {
    const packs = (await this.unfinished()).map(({ pack }) => pack);
    for (const pack of packs) {
      const own = join(this.root, pack);
      // Only ever the link to the new place.
      if ((await linkOf(own)) !== undefined) await rm(own, { force: true });
      await this.settlePack(pack);
    }
    return packs;
  }

  cancel(pack: string): boolean {
    const running = this.moving.get(pack);
    running?.abort();
    return running !== undefined;
  }

  /** Copies a pack and only then lets go of the old files: a move that breaks off has changed nothing. */
  move(pack: string, to: string): Promise<{ pack: string; to: string; bytes: number }> {
    return this.hold(pack, (signal) => this.carry(pack, to, signal));
  }

  /** Nothing else moves, removes or installs a pack meanwhile. */
  async hold<T>(pack: string, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    if (this.moving.has(pack)) throw new Refused('conflict', 'It is already moving');
    const stop = new AbortController();
    this.moving.set(pack, stop);
    try {
      return await work(stop.signal);
    } finally {
      this.moving.delete(pack);
    }
  }

  private async carry(pack: string, to: string, signal: AbortSignal) {
    const place = (await this.all()).find(({ id }) => id === to);
    if (!place) throw new Refused('not_found', to);
    if (!place.available) throw new Refused('io', place.path);
    this.refuseProtected(place.path);
    const own = join(this.root, pack);
    const source = (await linkOf(own)) ?? own;
    const target = join(place.path, pack);
    if (source === target) return { pack, to, bytes: 0 };
    if (target !== own && existsSync(target)) throw new Refused('conflict', 'A folder of this name is there already');
    if (leadsInto(source, place.path)) throw new Refused('conflict', 'This folder lies in the pack itself');
    await this.settlePack(pack);
    const arriving = join(place.path, ARRIVING + pack);
    let bytes = 0;
    let total = 0;
    const progress = (done: boolean, error: { code: string; message: string } | null = null) =>
      this.tell({ event: 'migrateProgress', pack, to, bytesDone: bytes, bytesTotal: total, done, error });
    try {
      const files = await filesBelow(source);
      total = files.reduce((sum, { size }) => sum + size, 0);
      if (place.freeBytes !== null && place.freeBytes < total)
        throw new Refused('disk', place.path, { missingBytes: total - place.freeBytes });
      await rm(arriving, { recursive: true, force: true });
      await mkdir(arriving, { recursive: true });
      progress(false);
      let told = Date.now();
      for (const { path, size } of files) {
        if (signal.aborted) throw new Refused('cancelled');
        const copy = join(arriving, relative(source, path));
        await mkdir(dirname(copy), { recursive: true });
        await copyFile(path, copy, constants.COPYFILE_FICLONE);
        if ((await stat(copy)).size !== size) throw new Refused('io', path);
        await settleOnDisk(copy);
        bytes += size;
        if (Date.now() - told < 150) continue;
        told = Date.now();
        progress(false);
      }
      if (signal.aborted) throw new Refused('cancelled');
      if (JSON.stringify(await filesBelow(source)) !== JSON.stringify(files))
        throw new Refused('conflict', 'The pack has changed while it was copied');
      await this.swap(pack, arriving, target, source);
      progress(true);
      return { pack, to, bytes };
    } catch (error) {
      await rm(arriving, { recursive: true, force: true }).catch(() => undefined);
      const { code = 'io', message } = error as { code?: string; message: string };
      progress(true, { code, message });
      throw error;
    }
  }

  isMoving(pack: string): boolean {
    return this.moving.has(pack);
  }

  /** Puts a pack that lies in one of the locations into the library. */
  async adopt(pack: string, folder: string): Promise<void> {
    const own = join(this.root, pack);
    if (folder !== own) await rename(await this.linkTo(folder, pack), own);
  }

  /** Made beside the place of the pack, which it can take in one step. */
  private async linkTo(folder: string, pack: string): Promise<string> {
    const link = join(this.root, ARRIVING + pack);
    await rm(link, { recursive: true, force: true });
    await symlink(folder, link, 'junction');
    return link;
  }

  /** At every moment either the old or the new files stand at the pack's place, or `tidy` puts the old ones back. */
  private async swap(pack: string, arriving: string, target: string, source: string): Promise<void> {
    const own = join(this.root, pack);
    const leaving = join(this.root, LEAVING + pack);
    const link = join(this.root, ARRIVING + pack);
    const { locations } = await this.shelf.read();
    // A folder that the user has linked into the library is not ours to delete.
    const isOurs = locations.some(({ path }) => join(path, pack) === source);
    if (target !== own) await rename(arriving, target);
    try {
      if (target !== own) await this.linkTo(target, pack);
      await rename(own, leaving);
      await rename(link, own).catch(async (error: unknown) => {
        await rename(leaving, own);
        throw error;
      });
    } catch (error) {
      await rm(link, { recursive: true, force: true });
      if (target !== own) await rm(target, { recursive: true, force: true });
      throw error;
    }
    // The pack has moved, also when some of its old files can't be deleted.
    for (const old of isOurs ? [leaving, source] : [leaving])
      await rm(old, { recursive: true, force: true }).catch((error: unknown) =>
        this.context.ports.log(`library: ${String(error)}`),
      );
  }

  /** Ends what a crash has left half done. */
  tidy(): Promise<void> {
    this.tidied ??= this.settle().catch((error: unknown) => this.context.ports.log(`library: ${String(error)}`));
    return this.tidied;
  }

  private async settle(): Promise<void> {
    const names = this.root ? await readdir(this.root).catch(() => []) : [];
    for (const name of names) if (name.startsWith(LEAVING)) await this.settlePack(name.slice(LEAVING.length));
    // Copies that were never finished: nobody would look for the room that they take.
    for (const { path } of this.root ? await this.all() : []) {
      const begun = (await readdir(path).catch(() => [])).filter((name) => name.startsWith(ARRIVING));
      for (const name of begun)
        if (!this.moving.has(name.slice(ARRIVING.length))) await rm(join(path, name), { recursive: true, force: true });
    }
  }

  private async settlePack(pack: string): Promise<void> {
    const own = join(this.root, pack);
    const leaving = join(this.root, LEAVING + pack);
    const isThere = (path: string, look: typeof stat | typeof lstat) =>
      look(path).then(
        () => true,
        () => false,
      );
    if (!(await isThere(leaving, lstat))) return;
    if (!(await isThere(own, lstat))) await rename(leaving, own);
    // While the disk with the new files is away, the old ones may be all there is.
    else if (await isThere(own, stat)) await rm(leaving, { recursive: true });
  }
}
