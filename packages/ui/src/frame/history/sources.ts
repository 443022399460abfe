import { NavHistory, type Step } from './nav-history.ts';

/** What a mode tells of its places. A place is any text by which it can be shown again. */
export interface NavSource {
  /** The place that shows now; null while the mode shows nothing that counts as one. */
  current(): string | null;
  /** Whether a place can still be reached. */
  exists(entry: string): boolean;
  go(entry: string): unknown;
  /** Calls back when the place may have changed; gives the function that ends this. */
  subscribe(listener: () => void): () => void;
}

const KEPT = 100;

const sources = new Map<string, { source: NavSource; end: () => void }>();
const histories = new Map<string, NavHistory>();
const listeners = new Set<() => void>();
let currentKey: () => string | null = () => null;
/** Only one move runs at a time; the places passed on its way are none of the user's. */
let moving: string | null = null;

function historyOf(key: string): NavHistory {
  const history = histories.get(key) ?? new NavHistory(KEPT);
  histories.set(key, history);
  return history;
}

function notify(): void {
  for (const listener of [...listeners]) listener();
}

/** Calls back when going back or forward may have become possible or impossible. */
export function onHistoryChange(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Notes the place that a mode shows, once it has settled: one step of the user can change the page several times. */
export function recordPlace(key: string | null = currentKey()): void {
  queueMicrotask(() => {
    const source = key === null ? undefined : sources.get(key)?.source;
    if (!source || key === null || key === moving) return;
    const place = source.current();
    if (place !== null && historyOf(key).visit(place, source.exists)) notify();
  });
}

/** Gives a mode its places, in place of the ones it had. */
export function registerNavSource(key: string, source: NavSource): void {
  sources.get(key)?.end();
  sources.set(key, { source, end: source.subscribe(() => recordPlace(key)) });
  recordPlace(key);
}

/** Sets what tells the mode whose history is used. */
export function setCurrentKey(current: () => string | null): void {
  currentKey = current;
}

/** The place that a mode shows now; null when it shows none. */
export const currentPlace = (key: string): string | null => sources.get(key)?.source.current() ?? null;

export function canGo(step: Step, key: string | null = currentKey()): boolean {
  const source = key === null ? undefined : sources.get(key)?.source;
  return source !== undefined && key !== null && historyOf(key).can(step, source.exists);
}

/** Goes back or forward in a mode's history; tells whether a move started. */
export function goHistory(step: Step, key: string | null = currentKey()): boolean {
  const source = key === null ? undefined : sources.get(key)?.source;
  if (!source || key === null || moving !== null) return false;
  const history = historyOf(key);
  const now = source.current();
  if (now !== null) history.visit(now, source.exists);
  const wanted = history.move(step, source.exists);
  if (wanted === null) return false;

  const at = history.index;
  moving = key;
  const finish = () => {
    moving = null;
    const real = source.current();
    const stands = history.index === at && history.current === wanted;
    if (real !== null && real !== wanted && stands) history.landedAt(real);
    notify();
  };
  let going: unknown;
  try {
    going = source.go(wanted);
  } catch (error) {
    console.error('[history]', error);
  }
  if (going instanceof Promise) void going.then(finish, finish);
  else finish();
  return true;
}
