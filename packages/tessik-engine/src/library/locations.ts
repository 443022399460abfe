import { randomUUID } from 'node:crypto';
import { constants, existsSync } from 'node:fs';
import { copyFile, lstat, mkdir, readdir, readlink, rename, rm, stat, statfs, symlink } from 'node:fs/promises';
import { dirname, join, relative, resolve } from 'node:path';
import type { Context } from '../engine/index.ts';
import { Refused } from './refused.ts';
import { linkedPacks, shelfOf } from './shelf.ts';

export interface Location {
  id: string;
  path: string;
  /** The library's own folder, which can't be taken away. */
  primary: boolean;
  default: boolean;
  /** False while its disk is not connected. */
  available: boolean;
  freeBytes: number | null;
}

const MAIN = 'main';
/** Beginnings of names that stand for a pack in between. */
const LEAVING = '.leaving-';
const ARRIVING = '.arriving-';

const linkOf = (path: string): Promise<string | undefined> =>
  readlink(path).then(
    (target) => resolve(dirname(path), target),
    () => undefined,
  );

/** Every file with its size; of a link to one its content is taken. */
async function filesBelow(folder: string): Promise<{ path: string; size: number }[]> {
  const entries = await readdir(folder, { withFileTypes: true, recursive: true });
  const paths = entries.filter((entry) => !entry.isDirectory()).map((entry) => join(entry.parentPath, entry.name));
  return Promise.all(
    paths.map(async (path) => {
      const found = await stat(path);
      // What can't be taken along must not be deleted afterwards.
      if (!found.isFile()) throw new Refused('io', path);
      return { path, size: found.size };
    }),
  );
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

  private tell(event: { event: string } & Record<string, unknown>): void {
    this.context.ports.emit({ ev: 'library', event });
  }

  async all(): Promise<Location[]> {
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

  private async changed(): Promise<Location[]> {
    const locations = await this.all();
    this.tell({ event: 'locationsChanged', locations });
    return locations;
  }

  async add(path: string): Promise<Location> {
    const { locations } = await this.shelf.read();
    const inside = relative(this.root, path);
    if (!(await stat(path)).isDirectory()) throw new Refused('io', 'This is no folder');
    if (inside === '' || !inside.startsWith('..')) throw new Refused('conflict', 'The library lies there already');
    let id = locations.find((one) => one.path === path)?.id;
    if (!id) {
      const added = { id: `place-${randomUUID().slice(0, 8)}`, path };
      await this.shelf.change((stored) => ({ locations: [...stored.locations, added] }));
      id = added.id;
    }
    return (await this.changed()).find((one) => one.id === id)!;
  }

  async remove(id: string): Promise<Location[]> {
    const { locations } = await this.shelf.read();
    const gone = locations.find((one) => one.id === id);
    if (!gone) throw new Refused(id === MAIN ? 'conflict' : 'not_found', id);
    const targets = await Promise.all((await linkedPacks(this.root)).map(linkOf));
    if (targets.some((target) => target && dirname(target) === gone.path))
      throw new Refused('conflict', 'It holds packs');
    await this.shelf.change((stored) => ({ locations: stored.locations.filter((one) => one.id !== id) }));
    return this.changed();
  }

  async setDefault(id: string): Promise<Location[]> {
    if (!(await this.all()).some((one) => one.id === id)) throw new Refused('not_found', id);
    await this.shelf.change(() => ({ defaultLocation: id }));
    return this.changed();
  }

  cancel(pack: string): boolean {
    const running = this.moving.get(pack);
    running?.abort();
    return running !== undefined;
  }

  /** Copies a pack and only then lets go of the old files: a move that breaks off has changed nothing. */
  async move(pack: string, to: string): Promise<{ pack: string; to: string; bytes: number }> {
    if (this.moving.has(pack)) throw new Refused('conflict', 'It is already moving');
    const place = (await this.all()).find(({ id }) => id === to);
    if (!place) throw new Refused('not_found', to);
    if (!place.available) throw new Refused('io', place.path);
    const own = join(this.root, pack);
    const source = (await linkOf(own)) ?? own;
    const target = join(place.path, pack);
    if (source === target) return { pack, to, bytes: 0 };
    if (target !== own && existsSync(target)) throw new Refused('conflict', 'A folder of this name is there already');
    const stop = new AbortController();
    this.moving.set(pack, stop);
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
        if (stop.signal.aborted) throw new Refused('cancelled');
        const copy = join(arriving, relative(source, path));
        await mkdir(dirname(copy), { recursive: true });
        await copyFile(path, copy, constants.COPYFILE_FICLONE);
        if ((await stat(copy)).size !== size) throw new Refused('io', path);
        bytes += size;
        if (Date.now() - told < 150) continue;
        told = Date.now();
        progress(false);
      }
      if (stop.signal.aborted) throw new Refused('cancelled');
      await this.swap(pack, arriving, target, source);
      progress(true);
      return { pack, to, bytes };
    } catch (error) {
      await rm(arriving, { recursive: true, force: true }).catch(() => undefined);
      const { code = 'io', message } = error as { code?: string; message: string };
      progress(true, { code, message });
      throw error;
    } finally {
      this.moving.delete(pack);
    }
  }

  /** At every moment either the old or the new files stand at the pack's place, or `tidy` puts the old ones back. */
  private async swap(pack: string, arriving: string, target: string, source: string): Promise<void> {
    const own = join(this.root, pack);
    const leaving = join(this.root, LEAVING + pack);
    if (target === own) {
      await rename(own, leaving);
      await rename(arriving, own);
      await rm(leaving);
      await rm(source, { recursive: true, force: true });
      return;
    }
    await rename(arriving, target);
    await rename(own, leaving);
    await symlink(target, own, 'junction');
    // A link, or the files themselves.
    await rm(leaving, { recursive: true });
    if (source !== own) await rm(source, { recursive: true, force: true });
  }

  /** Ends what a crash has left half done. */
  tidy(): Promise<void> {
    this.tidied ??= this.settle().catch((error: unknown) => this.context.ports.log(`library: ${String(error)}`));
    return this.tidied;
  }

  private async settle(): Promise<void> {
    const names = this.root ? await readdir(this.root).catch(() => []) : [];
    for (const name of names.filter((one) => one.startsWith(LEAVING))) {
      const leaving = join(this.root, name);
      const own = join(this.root, name.slice(LEAVING.length));
      const isThere = await lstat(own).then(
        () => true,
        () => false,
      );
      if (isThere) await rm(leaving, { recursive: true });
      else await rename(leaving, own);
    }
  }
}
