import { copyFile, mkdir, readdir, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { isRecord } from '@lumivane/core/formats';
import type { Fingerprint, LibraryUsage, PendingRequest } from '@lumivane/core/music';
import { type Context, mountsIn, SHELF_FILE } from '../engine/index.ts';

type Mount = LibraryUsage['mounts'][number];

interface Stored {
  mounts: Mount[];
  favorites: string[];
  recents: { key: string; at: number }[];
  /** Folders beside the library's own that hold packs. */
  locations: { id: string; path: string }[];
  /** Where new packs go. */
  defaultLocation?: string;
  /** The `termsId`s that the user has agreed to. */
  acceptedTerms: string[];
  requests: PendingRequest[];
  /** By pack; `forgotten` are those that the user has given up, as long as they may come back. */
  fingerprints: Record<string, Fingerprint>;
  forgotten: Record<string, Fingerprint>;
  /** Installations that have not ended. */
  jobs: StoredJob[];
  /** The highest number that an installation has had. */
  lastJob: number;
}

export interface StoredJob {
  id: number;
  pack: string;
  instruments: string[] | null;
  repair: boolean;
  location: string;
  createdAt: number;
}

const MOST_RECENTS = 100;
const listIn = <T>(value: unknown, isOne: (one: unknown) => one is T): T[] =>
  Array.isArray(value) ? value.filter(isOne) : [];
const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

const isJob = (one: unknown): one is StoredJob =>
  isRecord(one) &&
  typeof one.id === 'number' &&
  isText(one.pack) &&
  isText(one.location) &&
  (one.instruments === null || (Array.isArray(one.instruments) && one.instruments.every(isText)));

const isFingerprint = (value: unknown): value is Fingerprint =>
  isRecord(value) && isText(value.version) && isText(value.sha256);

const isPending = (value: unknown): value is PendingRequest =>
  isRecord(value) &&
  isText(value.id) &&
  typeof value.note === 'string' &&
  typeof value.createdAt === 'number' &&
  isRecord(value.request) &&
  isText(value.request.pack) &&
  (value.request.instruments === undefined ||
    (Array.isArray(value.request.instruments) && value.request.instruments.every(isText)));

const fingerprintsIn = (value: unknown): Record<string, Fingerprint> =>
  Object.fromEntries(
    Object.entries(isRecord(value) ? value : {}).filter((one): one is [string, Fingerprint] => isFingerprint(one[1])),
  );

function readStored(text: string): Stored {
  const stored: unknown = JSON.parse(text);
  if (!isRecord(stored)) throw new Error('no record');
  return {
    mounts: mountsIn(stored),
    favorites: listIn(stored.favorites, isText),
    acceptedTerms: listIn(stored.acceptedTerms, isText),
    jobs: listIn(stored.jobs, isJob),
    lastJob: typeof stored.lastJob === 'number' ? stored.lastJob : 0,
    requests: listIn(stored.requests, isPending),
    fingerprints: fingerprintsIn(stored.fingerprints),
    forgotten: fingerprintsIn(stored.forgotten),
    locations: listIn(
      stored.locations,
      (one): one is Stored['locations'][number] => isRecord(one) && isText(one.id) && isText(one.path),
    ),
    ...(isText(stored.defaultLocation) && { defaultLocation: stored.defaultLocation }),
    recents: listIn(
      stored.recents,
      (one): one is Stored['recents'][number] => isRecord(one) && isText(one.key) && typeof one.at === 'number',
    ),
  };
}

/** The packs that lie elsewhere: the library has a link in their place, so songs find them as before. */
export async function linkedPacks(libraryRoot: string): Promise<string[]> {
  const entries = libraryRoot ? await readdir(libraryRoot, { withFileTypes: true }).catch(() => []) : [];
  return entries.flatMap((entry) =>
    entry.isSymbolicLink() && !entry.name.startsWith('.') ? join(libraryRoot, entry.name) : [],
  );
}

/** What the user has put into the library: folders, favourites, and what was used last. */
export class Shelf {
  private readonly context: Pick<Context, 'options' | 'ports'>;
  private stored: Promise<Stored> | undefined;
  private saving: Promise<void> = Promise.resolve();

  constructor(context: Pick<Context, 'options' | 'ports'>) {
    this.context = context;
  }

  private get file(): string {
    return join(this.context.options.libraryRoot, SHELF_FILE);
  }

  read(): Promise<Stored> {
    this.stored ??= this.load().catch((error) => {
      this.stored = undefined;
      throw error;
    });
    return this.stored;
  }

  private async load(): Promise<Stored> {
    const empty = readStored('{}');
    const text = await readFile(this.file, 'utf8').catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') throw error;
      return undefined;
    });
    if (text === undefined) return empty;
    try {
      return readStored(text);
    } catch {
      // Somebody may still find in it what we can't read.
      await copyFile(this.file, join(this.context.options.libraryRoot, `library (damaged ${Date.now()}).json`));
      return empty;
    }
  }

  /** Changes what is stored; what can't be written is not changed either. */
  async change(next: (stored: Stored) => Partial<Stored>): Promise<Stored> {
    const turn = this.saving.then(async () => {
      const before = await this.read();
      const after = { ...before, ...next(before) };
      await mkdir(this.context.options.libraryRoot, { recursive: true });
      await this.context.ports.save(this.file, Buffer.from(`${JSON.stringify(after, null, 2)}\n`));
      this.stored = Promise.resolve(after);
      return after;
    });
    this.saving = turn.then(
      () => undefined,
      () => undefined,
    );
    return turn;
  }

  async mount(path: string): Promise<Mount> {
    const { mounts } = await this.read();
    const known = mounts.find((one) => one.path === path);
    if (known) return known;
    const mount = { id: `user-${crypto.randomUUID().slice(0, 8)}`, path, name: basename(path) };
    await this.change((stored) => ({ mounts: [...stored.mounts, mount] }));
    return mount;
  }

  touch(key: string): Promise<unknown> {
    return this.change(({ recents }) => ({
      recents: [{ key, at: Date.now() }, ...recents.filter((one) => one.key !== key)].slice(0, MOST_RECENTS),
    }));
  }
}

const shelves = new WeakMap<Context['ports'], Shelf>();

export function shelfOf(context: Pick<Context, 'options' | 'ports'>): Shelf {
  let shelf = shelves.get(context.ports);
  if (!shelf) {
    shelf = new Shelf(context);
    shelves.set(context.ports, shelf);
  }
  return shelf;
}

/** The folders of the user's own, and the packs that lie on other disks; none when the list can't be read. */
export const mountedFolders = async (context: Pick<Context, 'options' | 'ports'>): Promise<string[]> => {
  const { mounts } = await shelfOf(context)
    .read()
    .catch(() => ({ mounts: [] as Mount[] }));
  return [...mounts.map(({ path }) => path), ...(await linkedPacks(context.options.libraryRoot))];
};
