/*
 * Keeps the store of the instrument browser in step with the library behind the port. Starting it
 * subscribes to library events, the music session and the window's focus, and then loads
 * everything; later events reload the parts they touch. Several loaders merge into one map of
 * packs, while `order` and `found` decide what the list shows. The list and the check of the open
 * song each count their requests, so that an answer overtaken by a newer request is dropped.
 */
import { tx } from '@lumivane/core/i18n';
import type {
  LibraryEvent,
  LibraryInstrument,
  LibraryJob,
  LibraryList,
  LibraryPack,
  LibraryQuery,
  LibraryReply,
} from '@lumivane/core/music';
import { useAppStore } from '../../frame/app/index.ts';
import { useMusicSession } from '../session/index.ts';
import { usePanelPages, usePanels } from '../state/index.ts';
import {
  FAVORITES,
  hasEnded,
  type InstrumentBrowser,
  libraryListQuery,
  RECENT,
  soundKey,
  useInstrumentBrowser,
} from './browser.ts';
import { libraryErrorText, showLibraryError } from './errors.ts';
import { callLibrary, libraryPort } from './port.ts';
import { applyStorageEvent } from './storage.ts';

const { getState: get, setState: set } = useInstrumentBrowser;

const MOST_SOUNDS = 20_000;
const grouped = (instruments: readonly LibraryInstrument[]): Record<string, string[]> => {
  const groups = Map.groupBy(instruments, ({ pack }) => pack);
  return Object.fromEntries([...groups].map(([pack, own]) => [pack, own.map(({ entry }) => entry)]));
};

/**
 * Lays each row over what is known of its pack: fields the row lacks stay, and so do packs that
 * are not among the rows.
 */
const merged = (known: InstrumentBrowser['packs'], rows: readonly LibraryPack[]): InstrumentBrowser['packs'] => ({
  ...known,
  ...Object.fromEntries(rows.map((pack) => [pack.id, { ...known[pack.id], ...pack }])),
});

const listPacks = async (query: LibraryQuery) => {
  const answer = await callLibrary('list', { ...query, level: 'pack' });
  return answer as LibraryReply<LibraryList & { level: 'pack' }>;
};

const listInstruments = async (query: LibraryQuery) => {
  // The limit comes after the spread and so replaces the one of the query. Otherwise a search over
  // instruments would be cut off at the smaller limit meant for packs.
  const answer = await callLibrary('list', { ...query, level: 'instrument', limit: MOST_SOUNDS });
  return answer as LibraryReply<LibraryList & { level: 'instrument' }>;
};

/** Every pack and instrument there is, once for each change of the library. */
async function loadSounds(): Promise<void> {
  const [packs, answer] = await Promise.all([listPacks({ limit: MOST_SOUNDS }), listInstruments({})]);
  // The two answers are used independently, so one that fails doesn't cost the other.
  if (packs.ok) set(({ packs: known }) => ({ packs: merged(known, packs.result.items) }));
  if (!answer.ok) return;
  const { items, facets } = answer.result;
  set({
    sounds: new Map(items.map((one) => [soundKey(one), one])),
    entries: grouped(items),
    families: Object.keys(facets.families),
  });
}

let listing = 0;

/** The packs for the tab, the family and the search, and what these find in each. */
export async function loadList(): Promise<void> {
  listing += 1;
  const turn = listing;
  const { tab, filter, family } = get();
  const query = libraryListQuery(tab, filter, family);
  // Instruments are asked for only when something narrows them down. Without a search or a family,
  // and for the favorites, `found` stays null and the rows are not filtered.
  const isSearch = query.query !== undefined || (family !== null && family !== FAVORITES);
  const [packs, hits, recents] = await Promise.all([
    listPacks(query),
    isSearch ? listInstruments(query) : undefined,
    family === RECENT ? callLibrary('recents') : undefined,
  ]);
  // A newer call has begun meanwhile. Its answer counts, and neither the rows nor an error of this
  // one may show.
  if (turn !== listing) return;
  if (!packs.ok) {
    showLibraryError(packs.error);
    return;
  }
  const { items, catalog } = packs.result;
  const mine = tab === 'mine' ? items.filter(({ userSupplied }) => userSupplied) : items;
  const used = recents?.ok ? new Set(recents.result.recents.map(({ key }) => key)) : null;
  // A recent key may stand for one instrument or for a whole pack; without recents everything
  // passes.
  const isUsed = (one: LibraryInstrument) => !used || used.has(soundKey(one)) || used.has(one.pack);
  const found = hits?.ok ? grouped(hits.result.items.filter(isUsed)) : null;
  // Among the recents, a pack stays only if something in it was used.
  const shown = used ? mine.filter(({ id }) => found?.[id]) : mine;
  set(({ packs: known, expanded, ready }) => ({
    packs: merged(known, items),
    order: shown.map(({ id }) => id),
    found,
    catalog,
    // The first look shows sounds where there is only one pack, and otherwise all that can be had.
    expanded: ready || items.length !== 1 ? expanded : new Set([items[0].id]),
    ready: true,
  }));
}

export async function loadPackDetails(pack: string): Promise<void> {
  const answer = await callLibrary('details', { pack });
  if (answer.ok) {
    // Details replace the known pack instead of being merged into it. `resembles` alone is carried
    // over, unless the answer brings its own.
    const keep = (known?: LibraryPack) => known?.resembles && { resembles: known.resembles };
    set(({ packs }) => ({ packs: { ...packs, [pack]: { ...keep(packs[pack]), ...answer.result } } }));
    return;
  }
  // Only this error means that the pack is gone; after others, what is known stays.
  if (answer.error.code !== 'not_in_catalog') return;
  // The list, the open details and the cursor let go of the pack in the same step, so none of them
  // points to a pack that is no longer there.
  set(({ packs: { [pack]: _, ...packs }, order, detail, cursor }) => ({
    packs,
    order: order.filter((id) => id !== pack),
    detail: detail?.pack === pack ? null : detail,
    cursor: cursor?.pack === pack ? null : cursor,
  }));
}

let refreshing = 0;

/** What the open song misses, and whose work it uses. */
export async function refreshProjectLibrary(): Promise<void> {
  refreshing += 1;
  const turn = refreshing;
  const [missing, audit] = await Promise.all([
    callLibrary('missing', {}, { project: true }),
    callLibrary('audit', {}, { project: true }),
  ]);
  if (turn !== refreshing) return;
  const items = missing.ok ? [...missing.result.missing, ...missing.result.unresolvable] : [];
  const uses = Map.groupBy(
    items.flatMap(({ tracks, pack, packName, path }) => {
      // What belongs to no pack is named by the last part of its path: `/kits/a.sfz` and
      // `C:\kits\a.sfz` both give `a.sfz`.
      const name = pack ? packName : path.split(/[/\\]/).at(-1);
      return tracks.map((track) => ({ track, name }));
    }),
    ({ track }) => track,
  );
  // Each name shows once per track: two missing sounds of `Piano` and one of `Kit` give `Piano,
  // Kit`.
  const missingByTrack = Object.fromEntries(
    [...uses].map(([track, own]) => [track, [...new Set(own.map(({ name }) => name))].join(', ')]),
  );
  set({ missing: missing.ok ? missing.result : null, missingByTrack, audit: audit.ok ? audit.result : null });
}

const isRunning = (job: LibraryJob | undefined) => job !== undefined && !hasEnded(job);

/** The newest running job of a pack is the one that its row shows. */
export function takeJobs(jobs: readonly LibraryJob[]): void {
  set((state) => {
    const known = { ...state.jobs };
    const jobByPack = { ...state.jobByPack };
    for (const job of jobs) {
      known[job.id] = job;
      const current = known[jobByPack[job.pack]];
      // `known` already holds the new job, so `current` is up to date if it is the same one. An
      // ended job 3 doesn't push a running job 5 off the row, but a running job 6 does.
      if (!hasEnded(job) || current?.id === job.id || !isRunning(current)) jobByPack[job.pack] = job.id;
    }
    return { jobs: known, jobByPack };
  });
}

export async function loadRequests(): Promise<void> {
  const answer = await callLibrary('requests');
  if (answer.ok) set({ requests: answer.result.requests.map(({ request, plans }) => ({ ...request, plans })) });
}

async function loadJobs(): Promise<void> {
  const answer = await callLibrary('jobs');
  if (!answer.ok) return;
  // `takeJobs` only adds, so jobs that the host no longer lists would stay without this.
  set({ jobs: {}, jobByPack: {} });
  takeJobs(answer.result.jobs);
}

export async function reloadLibrary(): Promise<void> {
  await Promise.all([loadSounds(), loadList(), loadJobs(), loadRequests(), refreshProjectLibrary()]);
}

/** Where files went that the user had put into a pack's folder, or changed there. */
export const tellKept = (folder: string): void =>
  useAppStore.getState().showToast(tx('你自己的文件还在：{path}', { path: folder }));

/**
 * A page that was never chosen counts as the library's own.
 */
const isInSight = (): boolean =>
  usePanels.getState().panels.library &&
  (usePanelPages.getState().library ?? 'library') === 'library' &&
  useAppStore.getState().mode === 'music';

/** While the list is not in sight, a notice tells how an install ended. */
function tellEnd({ id, pack, state, error, summary }: LibraryJob): void {
  // A repeated event for the same state stays silent, and so do states that are not an end.
  if (get().jobs[id]?.state === state || (state !== 'done' && state !== 'failed')) return;
  // Told even while the list is in sight, and in place of the usual notice.
  if (summary?.kept) {
    tellKept(summary.kept);
    return;
  }
  if (isInSight()) return;
  const name = get().packs[pack]?.name ?? pack;
  const text = error ? tx('「{name}」没有装成：{reason}', { name, reason: libraryErrorText(error) }) : null;
  useAppStore.getState().showToast(text ?? tx('「{name}」装好了，在资源库里', { name }));
}

export function applyLibraryEvent(event: LibraryEvent): void {
  applyStorageEvent(event);
  switch (event.event) {
    case 'jobProgress':
    case 'jobState':
      // Must come before `takeJobs`: it compares with the state still in the store, and afterwards
      // the two would be equal and no end would be told.
      tellEnd(event.job);
      takeJobs([event.job]);
      break;
    case 'requestCreated':
      void loadRequests();
      if (!isInSight()) {
        const { pack } = event.request.request;
        const name = get().packs[pack]?.name ?? pack;
        useAppStore.getState().showToast(tx('AI 想安装「{name}」，到资源库的安装队列里决定', { name }));
      }
      break;
    case 'requestResolved':
      set(({ requests }) => ({ requests: requests.filter(({ id }) => id !== event.id) }));
      break;
    case 'libraryChanged':
      // Whatever changed this pack, the wait for its file is over.
      set(({ waiting }) => ({ waiting: new Set([...waiting].filter((id) => id !== event.pack)) }));
      // Details are renewed only for a pack already in the store; the lists below bring in new
      // ones.
      if (get().packs[event.pack]) void loadPackDetails(event.pack);
      void Promise.all([loadSounds(), loadList(), refreshProjectLibrary()]);
      break;
    case 'catalogUpdated':
      void reloadLibrary();
  }
}

/**
 * Set while connected, which makes a second start do nothing.
 */
let stop: (() => void) | null = null;

/** Connects the browser at its first use; it stays connected until music is switched off. */
export function startInstrumentLibrary(): void {
  if (stop) return;
  const ends = [
    libraryPort().subscribe(applyLibraryEvent),
    useMusicSession.subscribe((now, before) => {
      // Going idle disconnects everything. A reconnection reloads all, which covers a changed
      // project too, so the last branch is for a project that changes by itself.
      if (now.conn === 'idle') stop?.();
      else if (now.conn === 'ready' && before.conn !== 'ready' && get().ready) void reloadLibrary();
      else if (now.project !== before.project) void refreshProjectLibrary();
    }),
  ];
  // Disks come and go while the user is elsewhere.
  const look = () => void refreshProjectLibrary();
  window.addEventListener('focus', look);
  ends.push(() => window.removeEventListener('focus', look));
  // Clearing `stop` lets a later start connect again.
  stop = () => {
    for (const end of ends) end();
    stop = null;
  };
  void reloadLibrary();
}
