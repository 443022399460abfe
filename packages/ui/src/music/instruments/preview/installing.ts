/*
 * Works out what installing a pack would take and turns an accepted plan into a job. `install`
 * goes through `planOf`, so what the plan shows as blocked is also what gets refused, and requests
 * made by others end in the same `install`. Packs and accepted terms live on the shared shelf,
 * while pending requests are kept here. Removal happens at once, without a job.
 */
import type { InstallPlan, LibraryError, LibraryLocation, PendingRequest } from '@lumivane/core/music';
import { type FixturePack, pageOf } from './catalog.ts';
import type { Jobs } from './jobs.ts';
import { termsOf } from './rows.ts';
import { type Args, Refused, type Shelf } from './shelf.ts';

export const FINGERPRINT = { version: 'fixture-1', sha256: '0123456789abcdef0123456789abcdef' };

/** What it would take to install a pack, and what installs and removes it. */
export function createInstalling(shelf: Shelf, jobs: Jobs, main: () => LibraryLocation) {
  const { packs, accepted, emit, packNamed, changed } = shelf;
  let requests: PendingRequest[] = [];
  let lastRequest = 0;

  // The first reason that applies wins: a pack to be downloaded by hand or without a source says
  // so even when the disk is full too.
  function blockOf(pack: FixturePack, bytes: number): LibraryError | null {
    const homepage = pageOf(pack.id);
    if (pack.state === 'manual')
      return { code: 'manual_download', message: '要自己下载', pageUrl: pack.manualUrl, homepage };
    if (pack.state === 'unavailable') return { code: 'no_source', message: '还没有下载地址', homepage };
    // Packs already on the disk are not held back for lack of space.
    const isThere = pack.state === 'installed' || pack.state === 'update';
    const { freeBytes } = main();
    // Room is needed for the download and the installed files, hence twice the bytes. For 747 MB
    // with 1000 MB free, 1494 − 1000 leaves 494 MB short. Unknown free space counts as endless, so
    // the result is negative.
    const short = 2 * bytes - (freeBytes ?? Number.POSITIVE_INFINITY);
    if (isThere || short <= 0) return null;
    const message = `磁盘空间不够：下载加安装要 ${2 * bytes}，剩 ${freeBytes}`;
    return { code: 'disk', message, detail: { missingBytes: short } };
  }

  function planOf(args: Args): InstallPlan {
    const pack = packNamed(args);
    const { id, name, tier, license, size, insts, update } = pack;
    // An empty list, or something that isn't a list, means the whole pack.
    const wanted = Array.isArray(args.instruments) ? args.instruments.length : 0;
    if (wanted > 0 && pack.wholeOnly) {
      const detail = {
        pack: id,
        instruments: args.instruments,
        wholePackBytes: size,
        reason: '原包是一个整的 .sf2（夹具）',
      };
      throw new Refused('no_instrument_list', `${id} 没有逐件名单：要装就整包`, { detail });
    }
    const whole = update === 'mapping' ? 42_000 : size;
    // Every instrument counts as an equal share: two of the three in a pack of 184,000,000 bytes
    // make 122,666,667. The small size of a mapping update applies only when nothing is picked
    // out.
    const downloadBytes = wanted > 0 ? Math.round((size * wanted) / insts.length) : whole;
    const terms = termsOf(pack);
    return {
      pack: id,
      name: { zh: name, en: name },
      tier,
      license,
      downloadBytes,
      downloads: [
        {
          ...{ kind: 'archive', urls: [], bytes: downloadBytes, files: 1 },
          from: tier === 3 ? 'original-author' : 'official-mirror',
        },
      ],
      terms: terms && accepted.has(terms.termsId) ? null : terms,
      blocked: blockOf(pack, downloadBytes),
      ...{ version: FINGERPRINT.version, instruments: null, homepage: pageOf(id), steps: [], notes: [] },
      ...{ location: main().id, locationPath: main().path, installBytes: downloadBytes },
      ...{ reuseFiles: 0, reuseBytes: 0, wholeArchive: false, alreadyInstalled: false },
    };
  }

  function install(args: Args) {
    // A blocked plan is refused before any terms are recorded or a job is queued. The whole error
    // goes along, so the caller still gets the page address or the missing bytes.
    const plan = planOf(args);
    const { blocked } = plan;
    if (blocked) throw new Refused(blocked.code, blocked.message, blocked);
    const pack = packNamed(args);
    shelf.agree(pack, args.acceptedTerms);
    return jobs.queue(pack, args.instruments, plan.downloadBytes);
  }

  return {
    planOf,
    install,

    /** Somebody else, such as an agent, wants a pack. */
    request(pack: string, note: string): string {
      lastRequest += 1;
      const request: PendingRequest = { id: `req${lastRequest}`, request: { pack }, note, createdAt: jobs.now() };
      requests.push(request);
      emit({ event: 'requestCreated', request });
      return request.id;
    },

    commands: {
      plan: (args: Args) => ({ plans: [planOf(args)] }),
      install,
      // Queues the full size directly, without a plan, so blocks and terms play no part. The null
      // stands for all instruments.
      repair(args: Args) {
        const pack = packNamed(args);
        return jobs.queue(pack, null, pack.size);
      },
      // Plans are made anew on each call, so they follow changes in free space, accepted terms and
      // pack state since the request came in.
      requests: () => ({ requests: requests.map((request) => ({ request, plans: [planOf({ ...request.request })] })) }),
      confirmRequest({ id, acceptedTerms }: Args) {
        const request = requests.find((one) => one.id === id);
        if (!request) throw new Refused('not_found', '没有这个请求');
        // Install comes first: if it is refused, the request stays in the list and can be
        // confirmed again.
        const started = install({ ...request.request, acceptedTerms });
        requests = requests.filter((one) => one !== request);
        emit({ event: 'requestResolved', id: request.id, approved: true, jobs: started.jobs.map((job) => job.id) });
        return { jobs: started.jobs };
      },
      rejectRequest({ id }: Args) {
        const before = requests.length;
        requests = requests.filter((one) => one.id !== id);
        // Rejecting an unknown id sends no event but is still answered as rejected.
        if (requests.length < before) emit({ event: 'requestResolved', id: String(id), approved: false, jobs: [] });
        return { rejected: true };
      },
      remove(args: Args) {
        const pack = packNamed(args);
        const { entry, force } = args;
        // Only dependents in state 'installed' hold a pack back. 'fixture.drums2' needs
        // 'fixture.drums1', so removing the latter is refused while the former is installed.
        const dependents = [...packs.values()]
          .filter(({ requires, state }) => requires?.includes(pack.id) && state === 'installed')
          .map(({ id }) => id);
        // The check precedes any change. Removing a single entry skips it, as does `force`.
        if (dependents.length > 0 && entry === undefined && !force) {
          const message = `${dependents.join('、')} 依赖 ${pack.id}，先卸载它们或加 force`;
          throw new Refused('conflict', message, { detail: { dependents } });
        }
        for (const inst of pack.insts) if (entry === undefined || inst.entry === entry) inst.installed = false;
        // Taking the horn out of the four-instrument orchestra leaves 'partial'; removing the last
        // installed instrument, or the whole pack, gives 'available'.
        pack.state = pack.insts.some(({ installed }) => installed) ? 'partial' : 'available';
        changed(pack.id, 'removed');
        return { removed: true, pack: pack.id };
      },
    },
  };
}
