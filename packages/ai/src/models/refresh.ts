/*
 * Keeps one cache object with the vendors' model lists and the public catalog, and replaces it
 * when either is due. sync is the gate and shares one refresh among calls that overlap. refresh
 * first loads the stored cache, so that ages from an earlier run count, then fetches what is due
 * side by side. A fetch that fails falls back to what the cache held; its error is thrown after
 * the saving, and only when the refresh was forced.
 */
import type { CredentialInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type Catalog, fetchCatalog } from './catalog.ts';
import { fetchModelList, type ListAccess, type ListEntry } from './vendor-list.ts';
import { type Fetch, VENDORS } from './vendors.ts';

export interface ModelCache {
  /** When the lists were last fetched. */
  at: number;
  lists: Record<string, ListEntry[]>;
  catalog?: Catalog;
}

export interface CacheFile {
  load(): ModelCache | null | Promise<ModelCache | null>;
  save(cache: ModelCache): void | Promise<void>;
}

interface RefreshPorts {
  file?: CacheFile;
  fetch: Fetch;
  credentials(): Promise<readonly CredentialInfo[]>;
  access(provider: string): Promise<ListAccess | undefined>;
  changed?(): void;
  /** Whether it may look without being asked to. */
  looksByItself?(): boolean;
}

const HOUR = 3_600_000;
const LIST_INTERVAL = 6 * HOUR;
const CATALOG_INTERVAL = 24 * HOUR;

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/**
 * A stored cache is taken whole or not at all: each list, and both models and drop of each catalog
 * entry, must be arrays. Otherwise the empty cache stays, whose time of 0 makes everything due.
 */
function isWhole(cache: ModelCache | null | undefined): cache is ModelCache {
  if (typeof cache?.at !== 'number' || !cache.lists || (cache.catalog && !cache.catalog.providers)) return false;
  const entries = Object.values(cache.catalog?.providers ?? {}).flatMap((entry) => [entry?.models, entry?.drop]);
  return [...Object.values(cache.lists), ...entries].every(Array.isArray);
}

/** Keeps the vendors' lists and the public catalog fresh. */
export function createRefresh({ file, fetch, credentials, access, changed, looksByItself }: RefreshPorts) {
  let cache: ModelCache = { at: 0, lists: {} };
  let loading: Promise<void> | undefined;
  let flight: Promise<boolean> | undefined;
  let listsTriedAt = 0;
  let catalogTriedAt = 0;
  /** What went wrong in the present refresh. */
  let problem: unknown;

  const load = () =>
    (loading ??= Promise.try(() => file?.load()).then(
      (stored) => {
        if (isWhole(stored)) cache = stored;
      },
      () => {},
    ));

  async function fetchList({ providerId, type }: CredentialInfo): Promise<ListEntry[] | undefined> {
    try {
      const found = VENDORS[providerId]?.lists?.includes(type) && (await access(providerId));
      const list = found ? await fetchModelList(fetch, providerId, found) : [];
      if (list.length > 0) return list;
    } catch (error) {
      problem = error;
      console.warn(tx('[models] 取列表失败：'), providerId, messageOf(error));
    }
    // Reached without access, with an empty list and after an error alike: the list known before
    // stays, or undefined where there was none.
    return cache.lists[providerId];
  }

  async function freshLists(): Promise<Pick<ModelCache, 'at' | 'lists'>> {
    try {
      const stored = await credentials();
      const lists = await Promise.all(stored.map(async (info) => [info.providerId, await fetchList(info)] as const));
      // Only stored credentials are walked, so the list of a provider whose credential is gone
      // drops out, while one that merely failed keeps its old list.
      const found = lists.flatMap(([provider, list]) => (list ? [[provider, list] as const] : []));
      return { at: Date.now(), lists: Object.fromEntries(found) };
    } catch (error) {
      problem = error;
      console.warn(tx('[models] 取列表失败：'), messageOf(error));
      return cache;
    }
  }

  async function freshCatalog(): Promise<Catalog | undefined> {
    try {
      const fetched = await fetchCatalog(fetch, cache.catalog?.etag);
      return fetched === 'same' ? cache.catalog && { ...cache.catalog, at: Date.now() } : fetched;
    } catch (error) {
      problem = error;
      // Sets the attempt back by 24 - 6 = 18 hours, so a failed catalog is due again after 6
      // hours, not after 24.
      catalogTriedAt = Date.now() - CATALOG_INTERVAL + LIST_INTERVAL;
      console.warn(tx('[models] 取公开目录失败：'), messageOf(error));
      return cache.catalog;
    }
  }

  async function refresh(force: boolean): Promise<boolean> {
    await load();
    const now = Date.now();
    // Force skips the wait for the lists, not for the catalog. Attempts count as well as
    // successes, so a failing vendor is not asked again at each call.
    const listsDue = force || now - Math.max(listsTriedAt, cache.at) >= LIST_INTERVAL;
    const catalogDue = now - Math.max(catalogTriedAt, cache.catalog?.at ?? 0) >= CATALOG_INTERVAL;
    if (!listsDue && !catalogDue) return false;
    problem = undefined;
    if (listsDue) listsTriedAt = now;
    if (catalogDue) catalogTriedAt = now;
    const [{ at, lists }, catalog] = await Promise.all([
      listsDue ? freshLists() : cache,
      catalogDue ? freshCatalog() : cache.catalog,
    ]);
    // Leaves out the times and the etag, so a refresh that brings the same content is no change.
    // It reads cache when called, hence once before the assignment and once after.
    const content = () => JSON.stringify([cache.lists, cache.catalog?.providers]);
    const before = content();
    cache = { at, lists, catalog };
    const differs = content() !== before;
    if (differs) changed?.();
    await file?.save(cache);
    // Who has asked for it is told.
    if (force && problem) throw problem;
    return differs;
  }

  function sync(force = false): Promise<boolean> {
    if (!file || !(force || (looksByItself?.() ?? true))) return Promise.resolve(false);
    flight ??= refresh(force).finally(() => {
      flight = undefined;
    });
    return flight;
  }

  return {
    load,
    /** What is known now; another object after each refresh. */
    current: () => cache,
    sync,
    /** For a credential that has just changed, of which a refresh in flight knows nothing. */
    async syncAgain(): Promise<boolean> {
      // A call that joins a flight starts no fetch of its own, so this waits until the flight is
      // over, whatever its outcome, and then asks anew.
      await flight?.catch(() => {});
      return sync(true);
    },
  };
}
