/*
 * Turns requests for packs into jobs, runs them in the background and keeps the unfinished ones
 * across restarts. `queue` plans a request, refuses it or adds a job; `start` gives free places to
 * queued jobs, and `run` has the pack installed and clears up through `settle`. All of them share
 * the map of jobs, which has to be loaded from the shelf before it is read for ids or wishes.
 * Whoever pauses or cancels a job aborts its signal and sets the new state at once, and the
 * aborted run then leaves that state alone.
 */
import { lstat, readdir, readlink, rm } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import type {
  InstallPlan,
  InstallRequest,
  LibraryError,
  LibraryJob,
  LibraryJobState,
  LibraryLocation,
  LibraryTerms,
} from '@lumivane/core/music';
import { sizeOf } from '@lumivane/downloads';
import { type Context, refusal } from '../../engine/index.ts';
import type { Locations } from '../locations.ts';
import { errorOf, Refused } from '../refused.ts';
import { type StoredJob, shelfOf } from '../shelf.ts';
import { type Catalogue, type CataloguePack, readFiles } from './catalogue.ts';
import type { FileSource } from './download.ts';
import { changeOf, listedFingerprint } from './fingerprints.ts';
import { install } from './installation.ts';
import { FETCHING, readInstalled } from './installed.ts';
import { entriesIn, planOf, termsOf } from './plan.ts';

export interface QueueOptions {
  /** Nobody is asked for the terms again. */
  repair?: boolean;
  /** What it lacks is downloaded. */
  source?: FileSource;
}

const JOBS_AT_ONCE = 2;
/**
 * `failed` isn't among them: such a job can be resumed, so it stays on the shelf and keeps what
 * has arrived.
 */
const ENDED: readonly LibraryJobState[] = ['done', 'canceled'];
const BUSY: readonly LibraryJobState[] = ['downloading', 'installing'];

/** How much of a pack has arrived, in files that are whole and altogether. */
async function arrivedIn(folder: string): Promise<{ whole: number; all: number }> {
  // A folder that can't be read counts as empty.
  const entries = await readdir(folder, { withFileTypes: true, recursive: true }).catch(() => []);
  const arrived = { whole: 0, all: 0 };
  for (const entry of entries) {
    if (!entry.isFile() || entry.name.endsWith('.etag')) continue;
    const size = (await sizeOf(join(entry.parentPath, entry.name))) ?? 0;
    arrived.all += size;
    // A `.part` counts only in `all`. With a whole file of 30 bytes and a part of 50,000, `whole`
    // is 30 and `all` is 50,030.
    if (!entry.name.endsWith('.part')) arrived.whole += size;
  }
  return arrived;
}

/** Installs packs of the catalogue. */
export class Jobs {
  private readonly context: Pick<Context, 'options' | 'ports' | 'lang'>;
  private readonly catalogue: Catalogue;
  private readonly locations: Locations;
  private readonly onInstalled: (pack: string, change: 'installed' | 'repaired') => void;
  /**
   * In the order of their adding, which is also the order of their turns. Ended jobs stay until
   * `clearFinished`.
   */
  private readonly jobs = new Map<number, LibraryJob>();
  /**
   * Kept in memory only: a job that comes back after a restart has no source.
   */
  private readonly sources = new Map<number, FileSource>();
  /**
   * A job stays here until its run has really ended, so for a while after it was paused or
   * canceled too.
   */
  private readonly running = new Map<number, { stop: AbortController; ended: Promise<void> }>();
  private loaded: Promise<void> | undefined;
  private isClosing = false;

  constructor(
    context: Pick<Context, 'options' | 'ports' | 'lang'>,
    catalogue: Catalogue,
    locations: Locations,
    onInstalled: (pack: string, change: 'installed' | 'repaired') => void,
  ) {
    this.context = context;
    this.catalogue = catalogue;
    this.locations = locations;
    this.onInstalled = onInstalled;
  }

  private get shelf() {
    return shelfOf(this.context);
  }

  private async packNamed(id: string): Promise<CataloguePack> {
    const pack = await this.catalogue.pack(id);
    if (pack) return pack;
    throw new Refused('not_in_catalog', id);
  }

  /** Where a pack of the catalogue is installed. Refuses with `io` while the disk that holds it is away. */
  async folderOf(pack: string): Promise<string | undefined> {
    const own = join(this.context.options.libraryRoot, pack);
    // `lstat` looks at the link itself. A link whose disk is away is thus told from a pack that
    // isn't there at all.
    const entry = await lstat(own).catch(() => undefined);
    if (!entry) return undefined;
    // A relative link counts from the folder it lies in, not from the working directory.
    const folder = entry.isSymbolicLink() ? resolve(dirname(own), await readlink(own)) : own;
    if (!(await lstat(folder).catch(() => undefined))) throw new Refused('io', folder, { path: folder });
    // A folder that says nothing of this pack counts as not installed; `strangerAt` then tells of
    // it.
    return (await readInstalled(folder))?.id === pack ? folder : undefined;
  }

  private async placeFor(
    { pack, location }: Pick<InstallRequest, 'pack' | 'location'>,
    folder: string | undefined,
  ): Promise<LibraryLocation> {
    const all = await this.locations.all();
    // A pack that is installed stays where it is, whatever location the request names. Without an
    // id the default location is taken.
    const id = folder ? await this.locations.of(pack) : location;
    const place = all.find((one) => (id === undefined ? one.default : one.id === id));
    if (place) return place;
    throw new Refused('not_found', id);
  }

  /** A folder of the user's own that stands where the pack would go. */
  private async strangerAt(pack: string, { path }: LibraryLocation): Promise<LibraryError | null> {
    // Looks both at the place in the library, where a link may have to go, and at the location
    // itself. A folder that names this very pack is no stranger: a crash may have left it, and
    // `install` takes it up again.
    for (const place of [join(this.context.options.libraryRoot, pack), join(path, pack)])
      if ((await lstat(place).catch(() => undefined)) && (await readInstalled(place))?.id !== pack) {
        const { code, texts } = refusal('io', `那里已经有别的文件夹：${place}`, `There is another folder: ${place}`);
        return { code, message: texts[this.context.lang()], detail: { path: place } };
      }
    return null;
  }

  /** What the installation of one pack would do, also with files that the user has brought. */
  async plan(request: InstallRequest, isBrought = false): Promise<InstallPlan> {
    const pack = await this.packNamed(request.pack);
    const instruments = entriesIn(pack, request.instruments);
    const folder = await this.folderOf(pack.id);
    const location = await this.placeFor(request, folder);
    const terms = termsOf(pack);
    const { acceptedTerms, fingerprints } = await this.shelf.read();
    const table = await this.catalogue.table(pack);
    const plan = await planOf(pack, readFiles(table), instruments, { location, folder, isBrought });
    // The first reason wins: content that changed under the same version, then a stranger's
    // folder, then what the plan itself found. An installed pack isn't checked for strangers, as
    // the folder there is its own.
    return {
      ...plan,
      blocked:
        changeOf(pack, table, fingerprints[pack.id], this.context.lang()) ??
        (folder ? null : await this.strangerAt(pack.id, location)) ??
        plan.blocked,
      terms: terms && acceptedTerms.includes(terms.termsId) ? null : terms,
    };
  }

  /** The terms of a pack, also once they are agreed to. */
  async termsOf(pack: string): Promise<LibraryTerms | null> {
    return termsOf(await this.packNamed(pack));
  }

  /** Remembers that the user has agreed. */
  async accept(termsId: string): Promise<void> {
    await this.shelf.change(({ acceptedTerms }) => ({
      acceptedTerms: [...new Set([...acceptedTerms, termsId])],
    }));
  }

  /** Those of the last time come back paused. */
  private load(): Promise<void> {
    // Keeps the promise, not the result, so that calls which come together wait for one and the
    // same restoring.
    this.loaded ??= this.restore();
    return this.loaded;
  }

  private async restore(): Promise<void> {
    const { jobs } = await this.shelf.read();
    for (const stored of jobs) {
      const known = await this.catalogue.pack(stored.pack);
      // A job whose pack the catalogue no longer has is left out, and the next `store` writes the
      // shelf without it.
      if (!known) continue;
      const { pack, location, instruments } = stored;
      // Added before it is planned, so that it is listed even if the plan is refused. Its progress
      // then stays at zero.
      const job = this.add(stored, known, 'paused');
      // Without its disk it waits all the same.
      const plan = await this.plan({ pack, location, instruments: instruments ?? [] }).catch(() => undefined);
      const { whole, all } = await arrivedIn(join(plan?.locationPath ?? '', FETCHING + pack));
      if (plan) Object.assign(job.progress, { bytesDone: all, bytesTotal: whole + plan.downloadBytes });
    }
  }

  /**
   * Only in memory; the caller sees to the shelf. Attempts, progress and error aren't stored and
   * begin anew after a restart.
   */
  private add(stored: StoredJob, { tier }: Pick<CataloguePack, 'tier'>, state: LibraryJobState): LibraryJob {
    const progress = { bytesDone: 0, bytesTotal: 0, filesDone: 0, filesTotal: 0, bytesPerSec: 0 };
    const job: LibraryJob = { ...stored, state, tier, progress, error: null, attempts: 0, summary: null };
    this.jobs.set(job.id, job);
    return job;
  }

  private async store(): Promise<void> {
    // The state isn't written, as all that is stored comes back paused.
    const jobs = [...this.jobs.values()].filter(({ state }) => !ENDED.includes(state));
    // `lastJob` only grows, and it outlasts the jobs themselves: if job 1 was canceled and nothing
    // is left, the next one still gets 2.
    await this.shelf.change(({ lastJob }) => ({
      jobs: jobs.map(({ id, pack, instruments, repair, location, createdAt }) => ({
        id,
        pack,
        instruments,
        repair,
        location,
        createdAt,
      })),
      lastJob: Math.max(lastJob, ...this.jobs.keys()),
    }));
  }

  private tell(event: 'jobState' | 'jobProgress', job: LibraryJob): void {
    // A copy, since the job goes on changing after the event was sent.
    this.context.ports.emit({ ev: 'library', event: { event, job: structuredClone(job) } });
  }

  /**
   * Without an error given, that of an earlier failure is cleared.
   */
  private become(job: LibraryJob, state: LibraryJobState, error: LibraryError | null = null): void {
    job.state = state;
    job.error = error;
    job.progress.bytesPerSec = 0;
    this.tell('jobState', job);
  }

  /** Refuses with `consent_required`, with what blocks the plan, or with `conflict`. */
  async queue(request: InstallRequest, { repair = false, source }: QueueOptions = {}): Promise<LibraryJob> {
    // Both the search for an equal job and the new id need the jobs of the last time.
    await this.load();
    const plan = await this.plan(request, source !== undefined);
    const { pack, instruments, terms, blocked, location, downloadBytes } = plan;
    if (blocked) throw Refused.of(blocked);
    if (terms && !repair) {
      // Has to be the id of the present terms. `terms` is null here if they were agreed to before.
      if (request.acceptedTerms !== terms.termsId)
        throw new Refused('consent_required', pack, undefined, { terms: { ...terms } });
      await this.accept(terms.termsId);
    }
    // Compares by content: `["clavier",["Soft.sfz"],false]` is another wish than
    // `["clavier",null,false]`, the whole pack. The location plays no part in it.
    const wish = JSON.stringify([pack, instruments, repair]);
    const known = [...this.jobs.values()].find(
      (job) => !ENDED.includes(job.state) && JSON.stringify([job.pack, job.instruments, job.repair]) === wish,
    );
    // The same wish doesn't make a second job. The known one goes on if it was paused or had
    // failed, and otherwise is returned as it is.
    if (known) {
      if (source) this.sources.set(known.id, source);
      return this.resume(known.id);
    }
    // The keys are read after the shelf has answered, and the job is added without another wait.
    // Two calls at once thus can't get the same id.
    const id = Math.max((await this.shelf.read()).lastJob, ...this.jobs.keys()) + 1;
    const stored = { id, pack, instruments, repair, location, createdAt: Date.now() };
    const job = this.add(stored, plan, 'queued');
    job.progress.bytesTotal = downloadBytes;
    if (source) this.sources.set(id, source);
    try {
      await this.store();
    } catch (error) {
      // A job that couldn't be saved isn't left in the list.
      this.jobs.delete(id);
      throw error;
    }
    this.tell('jobState', job);
    this.start();
    return structuredClone(job);
  }

  /** Starts those whose turn it is. */
  private start(): void {
    for (const job of this.jobs.values()) {
      // Counted anew for each job, as the loop itself adds to those running. Two jobs of one pack
      // never run together, since they would share its `.fetching-` folder; a later job of another
      // pack may go first.
      const packs = [...this.running.keys()].map((id) => this.jobs.get(id)?.pack);
      if (this.isClosing || packs.length >= JOBS_AT_ONCE) return;
      if (job.state !== 'queued' || packs.includes(job.pack)) continue;
      const stop = new AbortController();
      // The callback comes after the entry below is set, even if the run ends quickly. It frees
      // the place and calls the next, which may be this same job if it was resumed while its old
      // run was ending.
      const ended = this.run(job, stop.signal).finally(() => {
        this.running.delete(job.id);
        this.start();
      });
      this.running.set(job.id, { stop, ended });
    }
  }

  private async run(job: LibraryJob, signal: AbortSignal): Promise<void> {
    job.attempts++;
    this.become(job, 'downloading');
    try {
      if (this.locations.isMoving(job.pack)) throw refusal('conflict', '这个包正在移动', 'The pack is moving');
      // Pack, folder and location are looked up again, as they may have changed while the job
      // waited or was paused.
      const pack = await this.packNamed(job.pack);
      const folder = await this.folderOf(job.pack);
      const location = await this.placeFor(job, folder);
      if (!location.available) throw new Refused('io', location.path, { path: location.path });
      const table = await this.catalogue.table(pack);
      job.summary = await install(this.context, this.locations, {
        pack,
        table,
        instruments: job.instruments,
        location,
        folder,
        source: this.sources.get(job.id),
        signal,
        onProgress: (progress) => {
          // What still arrives after an abort mustn't touch the progress of a paused job.
          if (signal.aborted) return;
          job.progress = progress;
          this.tell('jobProgress', job);
        },
        // From this state on `pause` does nothing, and `install` no longer looks at the signal.
        onArrived: () => this.become(job, 'installing'),
      });
      // Remembered only after the installation has succeeded. `changeOf` holds later tables of the
      // same version against it.
      await this.shelf.change(({ fingerprints }) => ({
        fingerprints: { ...fingerprints, [pack.id]: listedFingerprint(pack, table) },
      }));
      this.become(job, 'done');
      this.onInstalled(job.pack, job.repair ? 'repaired' : 'installed');
    } catch (error) {
      // Whoever stopped it has told its new state.
      const told = errorOf(error, this.context.lang()) ?? { code: 'engine', message: String(error) };
      if (!signal.aborted) this.become(job, 'failed', told);
    }
    // Only logged if it fails: `ended` mustn't reject for it, as `cancel` and `stop` wait for that
    // promise.
    await this.settle(job).catch((error: unknown) => this.context.ports.log(`library: ${String(error)}`));
  }

  /** Drops what had arrived for a job that has ended, unless another one goes on with it. */
  private async settle({ id, state, pack, location }: LibraryJob): Promise<void> {
    // After a pause or a failure everything is kept for the next try.
    if (!ENDED.includes(state)) return;
    this.sources.delete(id);
    await this.store();
    // The folder belongs to the pack, not to the job. If Soft.sfz is canceled while a job for all
    // of `clavier` waits, that one finds the files there.
    if ([...this.jobs.values()].some((job) => job.pack === pack && !ENDED.includes(job.state))) return;
    const place = (await this.locations.all()).find(({ id }) => id === location);
    if (place) await rm(join(place.path, FETCHING + pack), { recursive: true, force: true });
  }

  private async jobNamed(id: number): Promise<LibraryJob> {
    await this.load();
    const job = this.jobs.get(id);
    if (job) return job;
    throw new Refused('not_found', String(id));
  }

  async pause(id: number): Promise<LibraryJob> {
    const job = await this.jobNamed(id);
    if (job.state === 'queued' || job.state === 'downloading') {
      // The run notices the abort only after this method has set the state, so it finds `paused`
      // and tells no failure.
      this.running.get(id)?.stop.abort();
      this.become(job, 'paused');
      this.start();
    }
    return structuredClone(job);
  }

  async resume(id: number): Promise<LibraryJob> {
    const job = await this.jobNamed(id);
    if (job.state === 'paused' || job.state === 'failed') {
      // Takes its turn by its old place in the map, not behind the jobs that were added later.
      this.become(job, 'queued');
      this.start();
    }
    return structuredClone(job);
  }

  /** What had arrived is gone when it returns. */
  async cancel(id: number): Promise<LibraryJob> {
    const job = await this.jobNamed(id);
    if (!ENDED.includes(job.state)) {
      const running = this.running.get(id);
      running?.stop.abort();
      // Has to be set before the run gets to `settle`, which removes files only for a job that has
      // ended.
      this.become(job, 'canceled');
      // A running job settles itself at the end of its run. One that isn't running has nobody else
      // to do it.
      if (running) await running.ended;
      else await this.settle(job);
      this.start();
    }
    return structuredClone(job);
  }

  async clearFinished(): Promise<number> {
    await this.load();
    const ended = [...this.jobs.values()].filter(({ state }) => ENDED.includes(state));
    // The shelf needs no change: ended jobs were taken from it when they settled.
    for (const { id } of ended) this.jobs.delete(id);
    return ended.length;
  }

  async list(): Promise<LibraryJob[]> {
    await this.load();
    return structuredClone([...this.jobs.values()]);
  }

  /** Whether something is being downloaded or installed: for one pack, or at all. */
  isBusy(pack?: string): boolean {
    // Needs no loading, as jobs from the last time come back paused and so aren't busy.
    return [...this.jobs.values()].some((job) => BUSY.includes(job.state) && (pack === undefined || job.pack === pack));
  }

  /** What is on its way goes on after the next start. */
  async stop(): Promise<void> {
    // Set first, or each run that ends would start the next queued job.
    this.isClosing = true;
    for (const { stop } of this.running.values()) stop.abort();
    // A job that is already installing is waited for until its files are in place.
    await Promise.all([...this.running.values()].map(({ ended }) => ended));
  }
}
