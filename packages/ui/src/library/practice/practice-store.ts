/*
 * Holds the practice data of the shown set, or of all sets merged, and saves new events to the log
 * of the set they belong to. The `SetPractice` objects own items, events and pools; the store is
 * derived from them by `refreshPractice`. `loadPractice` puts vault and set into the store first,
 * because `shownSets` reads them there, then loads the files, builds the pools and refreshes.
 * Later changes to cards or files repeat the parts they touch. A logged event counts in memory at
 * once, while its write waits for a pause.
 */
import type { Vault } from '@lumivane/core/library';
import {
  buildPools,
  foldPracticeLog,
  logText,
  type PracticeEvent,
  type PracticeItem,
  type PracticeState,
  type PrereqGraph,
  practiceFolder,
  prereqOrder,
  SetPractice,
  uniqueItems,
} from '@lumivane/core/practice';
import { create } from 'zustand';
import { holdSets, keepSaving, noteUnsaved, onFilesChanged, ownDeviceId, useAppStore } from '../../frame/app/index.ts';
import { ALL_SETS } from './feed-set.ts';
import { type Problem, problemOf } from './problem.ts';
import { keepEvents, restoreEvents } from './unwritten-events.ts';

interface PracticeStore {
  vault: Vault | null;
  /** The set shown, or `ALL_SETS`. */
  set: string | null;
  loaded: boolean;
  state: PracticeState;
  pool: PracticeItem[];
  graph: PrereqGraph;
  /** The model is making items of this kind, from so many cards. */
  generating: { kind: PracticeItem['kind']; n: number; stop: AbortController } | null;
  error: Problem | null;
}

const WRITE_DELAY = 400;
const REBUILD_DELAY = 600;

/**
 * Leaves out `generating`, so changing the set does not forget a making that is still running.
 */
const nothing = { loaded: false, state: foldPracticeLog([]), pool: [], graph: prereqOrder([], []), error: null };

export const usePracticeStore = create<PracticeStore>(() => ({ ...nothing, vault: null, set: null, generating: null }));

const deviceId = ownDeviceId('device-id');
/**
 * One `SetPractice` for each vault and set, since pending writes and matches use the object itself
 * as key. Weak, so that a vault no longer used can go with its sets.
 */
const opened = new WeakMap<Vault, Map<string, SetPractice>>();

export function practiceOf(vault: Vault, set: string): SetPractice {
  const sets = opened.get(vault) ?? new Map<string, SetPractice>();
  const practice = sets.get(set) ?? new SetPractice(vault, set, deviceId());
  opened.set(vault, sets.set(set, practice));
  return practice;
}

function shownSets(): SetPractice[] {
  const { vault, set } = usePracticeStore.getState();
  if (!vault || set === null) return [];
  return (set === ALL_SETS ? [...vault.sets.keys()] : [set]).map((id) => practiceOf(vault, id));
}

/**
 * Folds the events of all given sets into one state, so over several sets there is a single
 * rating. Of items with the same id, the last one counts.
 */
export function stateOf(...sets: SetPractice[]): PracticeState {
  const items = new Map(sets.flatMap(({ stored }) => stored.map((item) => [item.id, item] as const)));
  return foldPracticeLog(
    sets.flatMap(({ events }) => events),
    items,
  );
}

/** Brings the store up to what the shown sets hold. */
export function refreshPractice(): void {
  const sets = shownSets();
  const graphs = sets.map(({ pool }) => pool.graph);
  usePracticeStore.setState({
    state: stateOf(...sets),
    pool: uniqueItems(sets.flatMap(({ pool }) => pool.pool)),
    graph: {
      order: graphs.flatMap(({ order }) => order),
      prereqs: new Map(graphs.flatMap(({ prereqs }) => [...prereqs])),
      weight: new Map(graphs.flatMap(({ weight }) => [...weight])),
    },
  });
}

async function read(sets: SetPractice[]): Promise<void> {
  const [first, second] = sets;
  // Several sets have the texts of the whole vault read in one go, a single set only its own.
  const reading = second ? first?.vault.readTexts() : first?.vault.read(first.set);
  // Settled rather than awaited, so that one failing set does not keep the others from showing.
  // The first failure found becomes the error.
  const [unread] = await Promise.allSettled([reading]);
  const results = [unread, ...(await Promise.allSettled(sets.map((practice) => practice.load())))];
  const failure = results.find((result) => result.status === 'rejected');
  if (failure) usePracticeStore.setState({ error: problemOf(failure.reason) });
  // Comes after both texts and practice files have been read, or have failed.
  buildPools(sets);
  refreshPractice();
}

let stopFollowing = () => {};

function follow(vault: Vault): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const stopCards = vault.subscribe(() => {
    clearTimeout(timer);
    // Each change starts the wait anew, so a run of edits leads to one rebuild, 600 ms after the
    // last.
    timer = setTimeout(() => {
      // Reading the texts of all sets changes the library hundreds of times.
      if (!usePracticeStore.getState().loaded) return;
      buildPools(shownSets());
      refreshPractice();
    }, REBUILD_DELAY);
  });
  const stopFiles = onFilesChanged(
    () => true,
    (paths) => {
      // Matches the set's folder itself as well as paths within its practice folder. Only the sets
      // touched are read again.
      const changed = shownSets().filter(({ set }) =>
        paths.some((path) => path === set || path.startsWith(practiceFolder(set))),
      );
      if (changed.length > 0) void read(changed);
    },
  );
  const letGo = holdSets(() => shownSets().map(({ set }) => set));
  return () => {
    letGo();
    clearTimeout(timer);
    stopCards();
    stopFiles();
  };
}

let loads = 0;

/** Makes the store hold a set, or `ALL_SETS`, and follow its cards and files from then on. */
export async function loadPractice(set: string): Promise<void> {
  const { vault } = useAppStore.getState();
  const held = usePracticeStore.getState();
  // Asking again for what is held costs nothing, while a set of the same name in another vault is
  // loaded afresh.
  if (!vault || (held.vault === vault && held.set === set)) return;
  // Numbers the loads so that only the newest may set `loaded`: if B is asked for while A is being
  // read, A finishes as 1 when `loads` is 2, and leaves the flag alone.
  const load = ++loads;
  stopFollowing();
  stopFollowing = follow(vault);
  usePracticeStore.setState({ ...nothing, vault, set });
  const shown = new Set(shownSets());
  // Sets no longer shown give up their pools but stay in `opened`, with any events still to be
  // written.
  for (const practice of opened.get(vault)!.values()) if (!shown.has(practice)) practice.dropPool();
  await read(shownSets());
  if (load === loads) usePracticeStore.setState({ loaded: true });
}

export const useLoaded = (set: string): boolean => {
  const vault = useAppStore((app) => app.vault);
  return usePracticeStore((store) => store.loaded && store.vault === vault && store.set === set);
};

/** The shown set that an item belongs to. */
export function practiceOfItem(id: string | undefined): SetPractice | undefined {
  const sets = shownSets();
  // A single shown set takes any id. Over all sets the item decides, and an id in no pool gives
  // undefined, so that its event is dropped.
  if (usePracticeStore.getState().set !== ALL_SETS) return sets[0];
  return sets.find(({ pool }) => pool.pool.some((item) => item.id === id));
}

const pendingWrites = new Map<SetPractice, { timer: ReturnType<typeof setTimeout>; write(): void }>();

/** Counts the event at once, and writes it when no other has followed for a moment. */
export function logPracticeEvent(
  event: PracticeEvent,
  practice = practiceOfItem('item' in event ? event.item : undefined),
): void {
  if (!practice) return;
  practice.record(event);
  keepEvents(practice);
  usePracticeStore.setState({ state: stateOf(...shownSets()) });
  const id = `practice ${practice.set}`;
  // Keeping again after the save removes the stored copy, or leaves in it just the events that
  // came meanwhile.
  const save = () => practice.save().then(() => keepEvents(practice));
  const words = { save, text: () => logText(practice.unsaved) };
  const write = () => {
    // `flushPracticeLogs` may call this before the timer fires, which would otherwise write a
    // second time.
    clearTimeout(pendingWrites.get(practice)?.timer);
    pendingWrites.delete(practice);
    void keepSaving(id, words);
  };
  noteUnsaved(id, words);
  // Restarts the wait: events 300 ms apart stay unwritten until 400 ms after the last.
  clearTimeout(pendingWrites.get(practice)?.timer);
  pendingWrites.set(practice, { timer: setTimeout(write, WRITE_DELAY), write });
}

/** Writes the answers that a phone's earlier pages could not hand over. */
export async function restorePractice(): Promise<void> {
  const { vault } = useAppStore.getState();
  await vault?.read();
  if (vault) await restoreEvents(vault, (set) => practiceOf(vault, set));
  refreshPractice();
}

export function flushPracticeLogs(): void {
  // Each `write` deletes its own entry, which a Map allows while it is being iterated.
  for (const { write } of pendingWrites.values()) write();
}

export const visibleItems = (
  { pool, state }: Pick<PracticeStore, 'pool' | 'state'>,
  kind: PracticeItem['kind'],
): PracticeItem[] => pool.filter((item) => item.kind === kind && !state.hidden.has(item.id));
