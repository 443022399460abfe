import type { LocationPick } from '@lumivane/core/channels';
import type {
  InstallPlan,
  LibraryError,
  LibraryEvent,
  LibraryJob,
  LibraryPort,
  PackState,
  PendingRequest,
} from '@lumivane/core/music';
import { basePacks, bigPacks, type FixturePack, MB, pageOf } from './catalog.ts';
import { createLocations } from './locations.ts';
import { detailsOf, listOf, termsOf } from './rows.ts';
import { auditOf, creditsOf, missingOf, type Use } from './song.ts';

type Args = Record<string, unknown>;

class Refused extends Error {
  readonly error: LibraryError;
  constructor(code: string, message: string, more: Partial<LibraryError> = {}) {
    super(message);
    this.error = { code, message, ...more };
  }
}

const BYTES_PER_SECOND = 20 * MB;
const INSTALL_MS = 300;
const LONGEST_STEP = 150;
const AT_ONCE = 2;
const BUSY = new Set(['downloading', 'installing']);
const FINISHED = new Set(['done', 'canceled']);

const FINGERPRINT = { version: 'fixture-1', sha256: '0123456789abcdef0123456789abcdef' };

/** 0.2 seconds of silence, as a WAV file. */
export function silentWav(): Uint8Array<ArrayBuffer> {
  const [samples, rate] = [1600, 8000];
  const view = new DataView(new ArrayBuffer(44 + samples * 2));
  const text = (at: number, letters: string) =>
    [...letters].forEach((letter, i) => {
      view.setUint8(at + i, letter.charCodeAt(0));
    });
  text(0, 'RIFF');
  view.setUint32(4, 36 + samples * 2, true);
  text(8, 'WAVEfmt ');
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, 1, true);
  view.setUint32(24, rate, true);
  view.setUint32(28, rate * 2, true);
  view.setUint16(32, 2, true);
  view.setUint16(34, 16, true);
  text(36, 'data');
  view.setUint32(40, samples * 2, true);
  return new Uint8Array(view.buffer);
}

/** An instrument library in the page, for the browser preview. Its clock moves only when told. */
export function createLibraryFixture(big = false) {
  const packs = new Map([...basePacks(), ...(big ? bigPacks() : [])].map((pack) => [pack.id, pack]));
  const listeners = new Set<(event: LibraryEvent) => void>();
  const accepted = new Set<string>();
  const jobs: LibraryJob[] = [];
  const installingUntil = new Map<number, number>();
  let requests: PendingRequest[] = [];
  let recents: { key: string; at: number }[] = [];
  let uses: Use[] = [];
  let now = 0;
  let lastRequest = 0;
  let sign = { official: 0, trusted: 0, source: 'builtin' };
  const damaged = new Map<string, { missing: string[]; corrupted: string[] }>();
  /** What fails once, the next time. */
  const faults = new Set<'favorite' | 'restore'>();
  const takeFault = (name: 'favorite' | 'restore') => faults.delete(name);

  const emit = (event: LibraryEvent) => {
    for (const listener of listeners) listener(structuredClone(event));
  };
  const places = createLocations(
    packs,
    emit,
    (code, message) => new Refused(code, message),
    () => jobs.some(({ state }) => BUSY.has(state)),
  );
  const packNamed = ({ pack }: Args): FixturePack => {
    const found = packs.get(String(pack));
    if (!found) throw new Refused('not_in_catalog', `目录里没有 ${pack}`);
    return found;
  };
  const jobNamed = ({ job }: Args): LibraryJob => {
    const found = jobs.find(({ id }) => id === job);
    if (!found) throw new Refused('not_found', '没有这个任务');
    return found;
  };
  const changed = (pack: string, change: string) => emit({ event: 'libraryChanged', pack, change });

  function setJob(job: LibraryJob, state: LibraryJob['state']): void {
    job.state = state;
    job.progress.bytesPerSec = 0;
    emit({ event: 'jobState', job });
  }

  function startWaiting(): void {
    for (const job of jobs) {
      if (jobs.filter(({ state }) => BUSY.has(state)).length >= AT_ONCE) return;
      if (job.state === 'queued') setJob(job, 'downloading');
    }
  }

  function blockOf(pack: FixturePack, bytes: number): LibraryError | null {
    const homepage = pageOf(pack.id);
    if (pack.state === 'manual')
      return { code: 'manual_download', message: '要自己下载', pageUrl: pack.manualUrl, homepage };
    if (pack.state === 'unavailable') return { code: 'no_source', message: '还没有下载地址', homepage };
    const isThere = pack.state === 'installed' || pack.state === 'update';
    const { freeBytes } = places.main();
    const short = 2 * bytes - (freeBytes ?? Number.POSITIVE_INFINITY);
    if (isThere || short <= 0) return null;
    const message = `磁盘空间不够：下载加安装要 ${2 * bytes}，剩 ${freeBytes}`;
    return { code: 'disk', message, detail: { missingBytes: short } };
  }

  function planOf(args: Args): InstallPlan {
    const pack = packNamed(args);
    const { id, name, tier, license, size, insts, update } = pack;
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
      ...{ location: places.main().id, locationPath: places.main().path, installBytes: downloadBytes },
      ...{ reuseFiles: 0, reuseBytes: 0, wholeArchive: false, alreadyInstalled: false },
    };
  }

  function agree(pack: FixturePack, acceptedTerms: unknown): void {
    const terms = termsOf(pack);
    if (!terms || accepted.has(terms.termsId)) return;
    if (acceptedTerms !== terms.termsId) throw new Refused('consent_required', '要先同意条款', { terms });
    accepted.add(terms.termsId);
  }

  function queue(
    pack: FixturePack,
    instruments: unknown,
    bytesTotal: number,
  ): { result: 'queued'; jobs: LibraryJob[] } {
    const job: LibraryJob = {
      id: jobs.length + 1,
      pack: pack.id,
      instruments: Array.isArray(instruments) && instruments.length > 0 ? instruments.map(String) : null,
      state: 'queued',
      progress: { bytesDone: 0, bytesTotal, filesDone: 0, filesTotal: 1, bytesPerSec: 0 },
      error: null,
      ...{ repair: false, location: places.main().id, tier: pack.tier, createdAt: now, attempts: 1, summary: null },
    };
    jobs.push(job);
    emit({ event: 'jobState', job });
    startWaiting();
    return { result: 'queued', jobs: [job] };
  }

  function install(args: Args) {
    const plan = planOf(args);
    const { blocked } = plan;
    if (blocked) throw new Refused(blocked.code, blocked.message, blocked);
    const pack = packNamed(args);
    agree(pack, args.acceptedTerms);
    return queue(pack, args.instruments, plan.downloadBytes);
  }

  function finish(job: LibraryJob): void {
    const pack = packNamed({ pack: job.pack });
    for (const inst of pack.insts) if (!job.instruments || job.instruments.includes(inst.entry)) inst.installed = true;
    pack.state = pack.insts.every(({ installed }) => installed) ? 'installed' : 'partial';
    pack.update = undefined;
    damaged.delete(pack.id);
    setJob(job, 'done');
    changed(pack.id, 'installed');
    startWaiting();
  }

  function step(ms: number): void {
    now += ms;
    places.step(ms);
    for (const job of jobs.filter(({ state }) => BUSY.has(state))) {
      const { progress } = job;
      if (job.state === 'installing') {
        if (now >= (installingUntil.get(job.id) ?? 0)) finish(job);
        continue;
      }
      progress.bytesDone = Math.min(progress.bytesTotal, progress.bytesDone + (BYTES_PER_SECOND * ms) / 1000);
      progress.bytesPerSec = BYTES_PER_SECOND;
      if (progress.bytesDone < progress.bytesTotal) emit({ event: 'jobProgress', job });
      else {
        installingUntil.set(job.id, now + INSTALL_MS);
        setJob(job, 'installing');
      }
    }
  }

  function recognize(path: string) {
    const last = path.split('/').pop()?.toLowerCase() ?? '';
    const match = (pack: string, confidence = 'hash', complete = true) => {
      const found = packNamed({ pack });
      const missing = complete ? [] : Array.from({ length: 12 }, (_, i) => `samples/a${i}.flac`);
      const { name, tier, license } = found;
      const facts = { pack, name: { zh: name, en: name }, tier, license, confidence, complete };
      return { ...facts, missingCount: missing.length, missing, terms: termsOf(found) };
    };
    const named = ['drums3', 'guitar', 'grand'].find((name) => last.includes(name));
    let matches = named ? [match(`fixture.${named}`)] : [];
    if (last.includes('unverified')) matches = [match('fixture.grand', 'name-and-size')];
    else if (last.includes('changed')) matches = [match('fixture.grand', 'name-only')];
    else if (last.includes('incomplete')) matches = [match('fixture.grand', 'hash', false)];
    return { path, kind: last.includes('.') ? 'file' : 'folder', matches };
  }

  function mount(path: string) {
    const folder = path.replace(/\/+$/, '').split('/').pop() ?? '';
    const id = `mount.${folder.replace(/[^\p{L}\p{N}]+/gu, '-').toLowerCase()}`;
    const insts = ['甲', '乙', '丙'].map((mark, i) => ({
      entry: `u${i}`,
      name: `${folder}${mark}`,
      type: 'sfz' as const,
      family: 'piano',
      installed: true,
    }));
    const name = `夹具 · ${folder}`;
    const like = /like|像/.test(folder) ? packs.get('fixture.drums3') : undefined;
    packs.set(id, {
      ...{
        id,
        name,
        kind: 'instrument',
        tier: 3,
        license: '用户自备',
        family: ['piano'],
        size: 0,
        state: 'user',
        insts,
      },
      user: true,
      restrictions: ['custom-terms'],
    });
    changed(id, 'mounted');
    const resembles = like
      ? [{ pack: like.id, name: { zh: like.name, en: like.name }, tier: like.tier, license: like.license }]
      : [];
    const instruments = insts.map(({ entry, name: title }) => ({ entry, name: title }));
    return { id, name, path, instruments, resembles };
  }

  function ingest({ path, acceptedTerms, allowUnverified }: Args) {
    const [match] = recognize(String(path)).matches;
    if (!match) {
      if (String(path).includes('notlib')) throw new Refused('not_in_catalog', '不是音色库');
      return { result: 'user-library', ...mount(String(path)) };
    }
    const { pack, missing, missingCount, confidence, complete } = match;
    if (!complete) throw new Refused('incomplete', '内容不全', { detail: { pack, missing, missingCount } });
    if (confidence === 'name-only') throw new Refused('source_changed', '内容不是', { homepage: pageOf(pack) });
    if (confidence === 'name-and-size' && !allowUnverified) throw new Refused('unverified', '没法确认');
    const found = packNamed({ pack });
    agree(found, acceptedTerms);
    return { ...queue(found, null, found.size), result: 'recognized', packs: [pack], confidence };
  }

  function remove(args: Args) {
    const pack = packNamed(args);
    const { entry, force } = args;
    const dependents = [...packs.values()]
      .filter(({ requires, state }) => requires?.includes(pack.id) && state === 'installed')
      .map(({ id }) => id);
    if (dependents.length > 0 && entry === undefined && !force) {
      const message = `${dependents.join('、')} 依赖 ${pack.id}，先卸载它们或加 force`;
      throw new Refused('conflict', message, { detail: { dependents } });
    }
    for (const inst of pack.insts) if (entry === undefined || inst.entry === entry) inst.installed = false;
    pack.state = pack.insts.some(({ installed }) => installed) ? 'partial' : 'available';
    changed(pack.id, 'removed');
    return { removed: true, pack: pack.id };
  }

  function steer(args: Args, from: readonly string[], state: LibraryJob['state']) {
    const job = jobNamed(args);
    if (from.includes(job.state)) {
      job.error = null;
      setJob(job, state);
    } else emit({ event: 'jobState', job });
    startWaiting();
    return { job };
  }

  const commands: Record<string, (args: Args) => unknown> = {
    ...places.commands,
    subscribe: () => ({ subscribed: true }),
    list: (args) =>
      listOf(
        [...packs.values()],
        args,
        recents.map(({ key }) => key),
      ),
    details: (args) => detailsOf(packNamed(args)),
    plan: (args) => ({ plans: [planOf(args)] }),
    install,
    repair(args) {
      const pack = packNamed(args);
      return queue(pack, null, pack.size);
    },
    jobs: () => ({ jobs }),
    requests: () => ({ requests: requests.map((request) => ({ request, plans: [planOf({ ...request.request })] })) }),
    confirmRequest({ id, acceptedTerms }) {
      const request = requests.find((one) => one.id === id);
      if (!request) throw new Refused('not_found', '没有这个请求');
      const started = install({ ...request.request, acceptedTerms });
      requests = requests.filter((one) => one !== request);
      emit({ event: 'requestResolved', id: request.id, approved: true, jobs: started.jobs.map((job) => job.id) });
      return { jobs: started.jobs };
    },
    rejectRequest({ id }) {
      const before = requests.length;
      requests = requests.filter((one) => one.id !== id);
      if (requests.length < before) emit({ event: 'requestResolved', id: String(id), approved: false, jobs: [] });
      return { rejected: true };
    },
    pause: (args) => steer(args, ['queued', 'downloading'], 'paused'),
    resume: (args) => steer(args, ['paused', 'failed'], 'queued'),
    cancel: (args) => steer(args, ['queued', 'downloading', 'paused', 'installing', 'failed'], 'canceled'),
    clearFinished() {
      const kept = jobs.filter(({ state }) => !FINISHED.has(state));
      return { cleared: jobs.splice(0, jobs.length, ...kept).length - kept.length };
    },
    remove,
    identify({ path }) {
      if (String(path).includes('missing-file')) throw new Refused('io', '读不到文件');
      return recognize(String(path));
    },
    scanFolder: ({ dir }) => ({ found: [recognize(`${dir}/fixture-guitar.zip`)] }),
    ingest,
    mount: ({ path, dir }) => mount(String(path ?? dir)),
    unmount({ id }) {
      if (!packs.get(String(id))?.user) throw new Refused('not_found', '没有挂载这个库');
      packs.delete(String(id));
      changed(String(id), 'unmounted');
      return { unmounted: true };
    },
    favorite(args) {
      const pack = packNamed(args);
      if (takeFault('favorite')) throw new Refused('io', '写不进去');
      pack.favorite = args.on !== false;
      return commands.favorites({});
    },
    favorites: () => ({ favorites: [...packs.values()].filter(({ favorite }) => favorite).map(({ id }) => id) }),
    touch({ pack, entry }) {
      const key = entry === undefined ? String(pack) : `${pack}#${entry}`;
      recents = [{ key, at: now }, ...recents.filter((one) => one.key !== key)];
      return { ok: true };
    },
    recents: () => ({ recents }),
    preview(args) {
      const pack = packNamed(args);
      if (!pack.insts.some(({ entry, installed }) => entry === args.entry && installed))
        throw new Refused('not_installed', '没安装');
      places.previewed();
      const path = `/fixture/library/previews/${pack.id}/${args.entry}.wav`;
      return { path, cached: false, sampleRate: 44_100, seconds: 0.2, peak: 0 };
    },
    verify(args) {
      const { id } = packNamed(args);
      const { missing = [], corrupted = [] } = damaged.get(id) ?? {};
      return { pack: id, ok: missing.length + corrupted.length === 0, checked: 20, missing, corrupted, extra: [] };
    },
    missing: () => missingOf(packs, uses, (request) => planOf({ ...request })),
    audit: () => auditOf(packs, uses),
    credits: () => ({ text: creditsOf(packs, uses) }),
    installMissing({ acceptedTerms }) {
      const terms = (acceptedTerms ?? {}) as Record<string, string>;
      const { requests: wanted } = missingOf(packs, uses, (request) => planOf({ ...request }));
      const outcomes = wanted.map(({ pack }) => {
        try {
          return { pack, jobs: install({ pack, acceptedTerms: terms[pack] }).jobs, error: null };
        } catch (error) {
          if (error instanceof Refused) return { pack, jobs: null, error: error.error };
          throw error;
        }
      });
      return { outcomes };
    },
    forgetFingerprint(args) {
      packNamed(args);
      return { forgotten: true, previous: FINGERPRINT };
    },
    restoreFingerprint({ fingerprint = null }) {
      if (takeFault('restore')) throw new Refused('io', '备份指纹读不出来');
      return { restored: true, fingerprint };
    },
    catalog() {
      const keys = (count: number, name: string) => Array.from({ length: count }, (_, i) => `${name}${i}`);
      return {
        ...{ serial: 1, version: '夹具 2026.11', source: sign.source, packs: packs.size, updateUrl: null },
        officialKeys: keys(sign.official, 'key'),
        trustedKeys: keys(sign.trusted, 'test'),
      };
    },
    updateCatalog: () => ({ result: 'up-to-date', serial: 1 }),
  };

  const port: LibraryPort = {
    async call(command, ...rest) {
      const [args = {}] = rest as [args?: Args];
      try {
        if (!Object.hasOwn(commands, command)) throw new Refused('unsupported', `夹具不答 ${command}`);
        return structuredClone({ ok: true as const, result: (await commands[command](args)) as never });
      } catch (error) {
        if (error instanceof Refused) return structuredClone({ ok: false as const, error: error.error });
        throw error;
      }
    },
    subscribe(handler) {
      listeners.add(handler);
      return () => void listeners.delete(handler);
    },
  };

  const opened: string[] = [];
  const revealed: string[] = [];
  let nextFolder: string | null = '/fixture/second';
  return {
    port,
    host: {
      openUrl: async (address: string) => void opened.push(address),
      async pickFolder(): Promise<LocationPick | null> {
        if (nextFolder === '/fixture/library') return { refused: 'vault' };
        return nextFolder === null ? null : { path: `${nextFolder}/Lumivane Instruments` };
      },
      reveal: async (path: string) => void revealed.push(path),
      previewUrl: async () => URL.createObjectURL(new Blob([silentWav()], { type: 'audio/wav' })),
    },
    ctl: {
      advance(ms: number) {
        for (let rest = ms; rest > 0; rest -= LONGEST_STEP) step(Math.min(LONGEST_STEP, rest));
      },
      now: () => now,
      jobs: () => structuredClone(jobs),
      fail(which: number | string, code: string, extra: Partial<LibraryError> = {}): boolean {
        const job = jobs.find(({ id, pack, state }) => id === which || (pack === which && !FINISHED.has(state)));
        if (!job) return false;
        job.error = { code, message: `夹具失败：${code}`, homepage: pageOf(job.pack), ...extra };
        setJob(job, 'failed');
        startWaiting();
        return true;
      },
      request(pack: string, note: string): string {
        lastRequest += 1;
        const request: PendingRequest = { id: `req${lastRequest}`, request: { pack }, note, createdAt: now };
        requests.push(request);
        emit({ event: 'requestCreated', request });
        return request.id;
      },
      project(next: Use[]) {
        uses = next;
      },
      setState(id: string, state: PackState) {
        const pack = packNamed({ pack: id });
        pack.state = state;
        for (const inst of pack.insts) inst.installed = state === 'installed';
        changed(id, state === 'installed' ? 'installed' : 'removed');
      },
      damage(id: string, missing = 3, corrupted = 1) {
        const files = (count: number, mark: string) =>
          Array.from({ length: count }, (_, i) => `samples/${mark}${i}.flac`);
        damaged.set(id, { missing: files(missing, 'm'), corrupted: files(corrupted, 'c') });
      },
      setIssues(id: string, issues: string[]) {
        packNamed({ pack: id }).issues = issues;
      },
      setCatalogSign(official: number, trusted: number, source: string) {
        sign = { official, trusted, source };
      },
      failNextFavorite: () => void faults.add('favorite'),
      failNextRestore: () => void faults.add('restore'),
      setPartials: places.setPartials,
      emit,
      noInstrumentList(id: string) {
        packNamed({ pack: id }).wholeOnly = true;
      },
      setFree(bytes: number | null) {
        places.main().freeBytes = bytes;
      },
      setNextFolder(path: string | null) {
        nextFolder = path;
      },
      opened: () => [...opened],
      revealed: () => [...revealed],
      accepted: () => [...accepted],
    },
  };
}
