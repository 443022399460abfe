/*
 * Simulates a download queue in which a job goes from queued through downloading and installing to
 * done. `step` moves the clock and the running jobs; whenever a place may have come free,
 * `startWaiting` fills it with the next queued job. Changes of state go through `setJob`, which
 * tells the listeners. A finished job writes its result to the pack and clears its recorded
 * damage.
 */
import type { LibraryError, LibraryJob } from '@lumivane/core/music';
import { type FixturePack, MB, pageOf } from './catalog.ts';
import { type Args, Refused, type Shelf } from './shelf.ts';

/**
 * A pack of 38 MB downloads in 1.9 seconds of the pretend clock, and installing adds at least 300
 * ms.
 */
const BYTES_PER_SECOND = 20 * MB;
const INSTALL_MS = 300;
const AT_ONCE = 2;
const BUSY = new Set(['downloading', 'installing']);
/**
 * 'failed' is not in here: such a job can be resumed, and clearing the list keeps it.
 */
const FINISHED = new Set(['done', 'canceled']);

/** Downloads that only pretend to be some. Their clock moves only when told. */
export function createJobs({ damaged, emit, packNamed, changed }: Shelf, location: () => string) {
  // Changed in place and never replaced, because `all` and the `jobs` command hand out this very
  // array.
  const jobs: LibraryJob[] = [];
  const installingUntil = new Map<number, number>();
  let now = 0;

  function setJob(job: LibraryJob, state: LibraryJob['state']): void {
    job.state = state;
    // Speed is shown only while bytes arrive; the next download step sets it again.
    job.progress.bytesPerSec = 0;
    emit({ event: 'jobState', job });
  }

  function startWaiting(): void {
    for (const job of jobs) {
      // Counted anew for each job, since starting one uses up a place. Jobs are in the order they
      // were queued, so the oldest waiting one goes first.
      if (jobs.filter(({ state }) => BUSY.has(state)).length >= AT_ONCE) return;
      if (job.state === 'queued') setJob(job, 'downloading');
    }
  }

  function finish(job: LibraryJob): void {
    const pack = packNamed({ pack: job.pack });
    // Null instruments mean the whole pack. Others keep their flag, so installing one of three
    // leaves the pack 'partial' below.
    for (const inst of pack.insts) if (!job.instruments || job.instruments.includes(inst.entry)) inst.installed = true;
    pack.state = pack.insts.every(({ installed }) => installed) ? 'installed' : 'partial';
    pack.update = undefined;
    damaged.delete(pack.id);
    setJob(job, 'done');
    changed(pack.id, 'installed');
    // Has to follow the change to 'done', which is what frees the place.
    startWaiting();
  }

  // A job outside the `from` states stays as it is, but its state is sent again so that a listener
  // with an outdated view catches up.
  function steer({ job: id }: Args, from: readonly string[], state: LibraryJob['state']) {
    const job = jobs.find((one) => one.id === id);
    if (!job) throw new Refused('not_found', '没有这个任务');
    if (from.includes(job.state)) {
      job.error = null;
      setJob(job, state);
    } else emit({ event: 'jobState', job });
    startWaiting();
    return { job };
  }

  return {
    now: () => now,
    all: (): readonly LibraryJob[] => jobs,
    isBusy: () => jobs.some(({ state }) => BUSY.has(state)),

    queue(pack: FixturePack, instruments: unknown, bytesTotal: number): { result: 'queued'; jobs: LibraryJob[] } {
      const job: LibraryJob = {
        id: jobs.length + 1,
        pack: pack.id,
        instruments: Array.isArray(instruments) && instruments.length > 0 ? instruments.map(String) : null,
        state: 'queued',
        progress: { bytesDone: 0, bytesTotal, filesDone: 0, filesTotal: 1, bytesPerSec: 0 },
        error: null,
        ...{ repair: false, location: location(), tier: pack.tier, createdAt: now, attempts: 1, summary: null },
      };
      jobs.push(job);
      emit({ event: 'jobState', job });
      startWaiting();
      return { result: 'queued', jobs: [job] };
    },

    step(ms: number): void {
      now += ms;
      // `filter` makes a copy, so a job that starts because another finishes in this step gets its
      // first bytes in the next one.
      for (const job of jobs.filter(({ state }) => BUSY.has(state))) {
        const { progress } = job;
        if (job.state === 'installing') {
          if (now >= (installingUntil.get(job.id) ?? 0)) finish(job);
          continue;
        }
        // A step of 150 ms adds 3,000,000 bytes, cut off at the total.
        progress.bytesDone = Math.min(progress.bytesTotal, progress.bytesDone + (BYTES_PER_SECOND * ms) / 1000);
        progress.bytesPerSec = BYTES_PER_SECOND;
        if (progress.bytesDone < progress.bytesTotal) emit({ event: 'jobProgress', job });
        else {
          // `now` already includes this step, so with steps of 150 ms the job finishes two steps
          // later.
          installingUntil.set(job.id, now + INSTALL_MS);
          setJob(job, 'installing');
        }
      }
    },

    fail(which: number | string, code: string, extra: Partial<LibraryError> = {}): boolean {
      // A number finds a job by id in whatever state it is; a pack's name finds its first job that
      // is neither done nor canceled.
      const job = jobs.find(({ id, pack, state }) => id === which || (pack === which && !FINISHED.has(state)));
      if (!job) return false;
      job.error = { code, message: `夹具失败：${code}`, homepage: pageOf(job.pack), ...extra };
      setJob(job, 'failed');
      startWaiting();
      return true;
    },

    commands: {
      jobs: () => ({ jobs }),
      pause: (args: Args) => steer(args, ['queued', 'downloading'], 'paused'),
      // `bytesDone` is kept, so a paused or failed download goes on where it stopped, once it gets
      // a place.
      resume: (args: Args) => steer(args, ['paused', 'failed'], 'queued'),
      cancel: (args: Args) => steer(args, ['queued', 'downloading', 'paused', 'installing', 'failed'], 'canceled'),
      clearFinished() {
        const kept = jobs.filter(({ state }) => !FINISHED.has(state));
        // `splice` empties the array, puts the kept jobs back and returns all the old ones: five
        // jobs with three kept gives 5 − 3 = 2 cleared.
        return { cleared: jobs.splice(0, jobs.length, ...kept).length - kept.length };
      },
    },
  };
}

export type Jobs = ReturnType<typeof createJobs>;
