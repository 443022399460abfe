import { lstat, readlink } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import type { Readable } from 'node:stream';
import type { Context } from '../../engine/index.ts';
import type { Location, Locations } from '../locations.ts';
import { type LibraryError, Refused } from '../refused.ts';
import { shelfOf } from '../shelf.ts';
import type { Catalogue, CatalogueFile, CataloguePack } from './catalogue.ts';
import { readInstalled } from './installed.ts';
import { entriesIn, type InstallPlan, type InstallRequest, type LibraryTerms, planOf, termsOf } from './plan.ts';

export type JobState = 'queued' | 'downloading' | 'paused' | 'installing' | 'failed' | 'done' | 'canceled';

/** One installation, update or repair. */
export interface LibraryJob {
  id: number;
  pack: string;
  /** Entries, or null for the whole pack. */
  instruments: string[] | null;
  repair: boolean;
  state: JobState;
  tier: 1 | 2 | 3;
  createdAt: number;
  progress: { bytesDone: number; bytesTotal: number; filesDone: number; filesTotal: number; bytesPerSec: number };
  error: LibraryError | null;
  attempts: number;
  summary: {
    files: number;
    bytes: number;
    reusedFiles: number;
    fetchedBytes: number;
    resumedBytes: number;
    path: string;
    alreadyInstalled: boolean;
  } | null;
}

export interface QueueOptions {
  /** Every file is compared with its digest, and nobody is asked for the terms again. */
  repair?: boolean;
  /** Gives a file's content, where the user has it already; what it lacks is downloaded. */
  source?: (file: CatalogueFile) => Promise<Readable | undefined>;
}

/** Installs packs of the catalogue. */
export class Jobs {
  private readonly context: Pick<Context, 'options' | 'ports'>;
  private readonly catalogue: Catalogue;
  private readonly locations: Locations;
  private readonly jobs: LibraryJob[] = [];

  constructor(context: Pick<Context, 'options' | 'ports'>, catalogue: Catalogue, locations: Locations) {
    this.context = context;
    this.catalogue = catalogue;
    this.locations = locations;
  }

  private async packNamed(id: string): Promise<CataloguePack> {
    const pack = await this.catalogue.pack(id);
    if (pack) return pack;
    throw new Refused('not_in_catalog', id);
  }

  /** Where a pack of the catalogue is installed. Refuses with `io` while the disk that holds it is away. */
  async folderOf(pack: string): Promise<string | undefined> {
    const own = join(this.context.options.libraryRoot, pack);
    const entry = await lstat(own).catch(() => undefined);
    if (!entry) return undefined;
    const folder = entry.isSymbolicLink() ? resolve(dirname(own), await readlink(own)) : own;
    if (!(await lstat(folder).catch(() => undefined))) throw new Refused('io', folder, { path: folder });
    return (await readInstalled(folder))?.id === pack ? folder : undefined;
  }

  private async placeFor({ pack, location }: InstallRequest, folder: string | undefined): Promise<Location> {
    const all = await this.locations.all();
    const id = folder ? await this.locations.of(pack) : location;
    const place = all.find((one) => (id === undefined ? one.default : one.id === id));
    if (place) return place;
    throw new Refused('not_found', id);
  }

  /** What the installation of one pack would do. */
  async plan(request: InstallRequest): Promise<InstallPlan> {
    const pack = await this.packNamed(request.pack);
    const instruments = entriesIn(pack, request.instruments);
    const folder = await this.folderOf(pack.id);
    const location = await this.placeFor(request, folder);
    const terms = termsOf(pack);
    const { acceptedTerms } = await shelfOf(this.context).read();
    return {
      ...(await planOf(pack, await this.catalogue.files(pack), instruments, { location, folder })),
      terms: terms && acceptedTerms.includes(terms.termsId) ? null : terms,
    };
  }

  /** The terms of a pack, also once they are agreed to. */
  async termsOf(pack: string): Promise<LibraryTerms | null> {
    return termsOf(await this.packNamed(pack));
  }

  /** Remembers that the user has agreed. */
  async accept(termsId: string): Promise<void> {
    await shelfOf(this.context).change(({ acceptedTerms }) => ({
      acceptedTerms: [...new Set([...acceptedTerms, termsId])],
    }));
  }

  /** Refuses with `consent_required`, with what blocks the plan, or with `conflict`. */
  async queue(request: InstallRequest, _options: QueueOptions = {}): Promise<LibraryJob> {
    throw new Refused('unsupported', request.pack);
  }

  async list(): Promise<LibraryJob[]> {
    return this.jobs;
  }

  /** Whether something is being downloaded or installed: for one pack, or at all. */
  isBusy(pack?: string): boolean {
    return this.jobs.some(
      (job) => ['downloading', 'installing'].includes(job.state) && (pack === undefined || job.pack === pack),
    );
  }
}
