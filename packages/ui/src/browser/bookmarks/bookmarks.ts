/*
 * Keeps the bookmarks and their sort order in local preferences and exchanges them with the user's
 * other devices through files. Changes to bookmarks go through store, which stamps them, writes
 * the records and asks for a sync. The merge then lets the later change win for each address.
 * Deleted bookmarks remain among the records, so whoever shows records must filter them out, as
 * bookmarks and inOrder do. Quick sites travel in the same files but keep their state elsewhere.
 */
import { isRecord, recordsIn } from '@lumivane/core/formats';
import { langTag } from '@lumivane/core/i18n';
import { useMemo } from 'react';
import { isWebAddress } from '../addresses/index.ts';
import { deviceFiles, libraryPreference } from '../device-files/index.ts';
import { applyQuickSites, onQuickSitesEdited, quickSitesState } from './quick-sites.ts';

/** As in the files. A deleted one stays as a tombstone, so that no other device brings it back. */
export interface Bookmark {
  url: string;
  title: string;
  added: number;
  /**
   * Decides which version wins a merge. It is in milliseconds and can run ahead of this device's
   * clock, as store shows.
   */
  changed: number;
  /** Its place in the user's own order. */
  o?: number;
  del?: true;
}

const SORTS = ['added', 'name', 'custom'] as const;
export type BookmarkSort = (typeof SORTS)[number];

const readRecords = (list: unknown): Bookmark[] =>
  recordsIn(list).flatMap(({ url, title, added, changed, o, del }): Bookmark[] => {
    // Without an address or a time of change a record can't be merged, so it is dropped.
    if (!isWebAddress(url) || typeof changed !== 'number') return [];
    // Rebuilt from address and time alone, so that equal deletions look the same on every device.
    if (del) return [tombstone(url, changed)];
    const named = { url, title: typeof title === 'string' && title ? title : url };
    return [
      { ...named, added: typeof added === 'number' ? added : changed, changed, ...(typeof o === 'number' && { o }) },
    ];
  });

/**
 * readRecords refers to this constant from above, so it must not be called before this line has
 * run.
 */
const tombstone = (url: string, changed: number): Bookmark => ({ url, title: '', added: changed, changed, del: true });

function readSort(stored: unknown) {
  if (!isRecord(stored) || typeof stored.changed !== 'number') return undefined;
  // An order that SORTS doesn't contain gives undefined and is ignored.
  const v = SORTS.find((sort) => sort === stored.v);
  return v && { v, changed: stored.changed };
}

const records = libraryPreference('browser-bookmarks', [], readRecords);
/**
 * With changed at 0, any choice that was really made is later than this default.
 */
const sort = libraryPreference('browser-bookmarks-sort', { v: 'added' as BookmarkSort, changed: 0 }, readSort);

/** The later change wins; ties are settled alike on every device, and a deletion wins them. */
function mergeRecords(all: Bookmark[]): Bookmark[] {
  const best = new Map<string, Bookmark>();
  // The text starts with [1 for a deletion and [0 otherwise, so at equal times the deletion
  // compares as greater.
  const rank = ({ del, title, added, o }: Bookmark) => JSON.stringify([del ? 1 : 0, title, added, o]);
  for (const record of all) {
    const held = best.get(record.url);
    if (!held || record.changed > held.changed || (record.changed === held.changed && rank(record) > rank(held)))
      best.set(record.url, record);
  }
  // The address settles equal times, so the result doesn't depend on the order in which the files
  // were read.
  return [...best.values()].sort((a, b) => b.added - a.added || (a.url < b.url ? -1 : 1));
}

const files = deviceFiles('bookmarks', {
  delay: 500,
  indent: 1,
  merge(all) {
    for (const { content } of all) {
      const chosen = readSort(content.sort);
      // Sort order and quick sites are each replaced as a whole, and only by a strictly later
      // change; at equal times the local value stays.
      if (chosen && chosen.changed > sort.get().changed) sort.set(chosen);
      const { v, changed } = Object(content.quick);
      if (Array.isArray(v) && typeof changed === 'number' && changed > quickSitesState().changed)
        applyQuickSites(v, changed);
    }
    records.set(mergeRecords([...records.get(), ...all.flatMap(({ content }) => readRecords(content.items))]));
    // Read after the loop, which may just have applied newer quick sites.
    const quick = quickSitesState();
    return { items: records.get(), sort: sort.get(), ...(quick.changed > 0 && { quick }) };
  },
});
export const syncBookmarks = files.sync;

export function followBookmarks(): void {
  files.follow();
  onQuickSitesEdited(files.syncSoon);
}

/** A change outdates what it replaces, also when that came from a device whose clock is ahead. */
function store(changes: Bookmark[]): void {
  // Includes the tombstones, so that adding a deleted address again outdates its deletion.
  const all = new Map(records.get().map((record) => [record.url, record]));
  const now = Date.now();
  for (const change of changes) {
    // If the held record says 5000 and the clock 4000, the change gets 5001; at a clock of 9000 it
    // gets 9000.
    const changed = Math.max(now, (all.get(change.url)?.changed ?? 0) + 1);
    all.set(change.url, change.del ? tombstone(change.url, changed) : { ...change, changed });
  }
  records.set([...all.values()]);
  files.syncSoon();
}

export const bookmarks = (): Bookmark[] => records.get().filter(({ del }) => !del);

function inOrder(all: Bookmark[], by: BookmarkSort): Bookmark[] {
  // The filter makes a copy, so sorting leaves the stored array alone. As sorting is stable,
  // newest first also decides ties in the orders below.
  const list = all.filter(({ del }) => !del).sort((a, b) => b.added - a.added);
  const { compare } = new Intl.Collator(langTag(), { numeric: true });
  // Bookmarks without a place of their own come last.
  const place = ({ o }: Bookmark) => o ?? Number.MAX_SAFE_INTEGER;
  if (by === 'name') return list.sort((a, b) => compare(a.title, b.title));
  return by === 'custom' ? list.sort((a, b) => place(a) - place(b)) : list;
}

export const useBookmarkSort = (): BookmarkSort => sort.use().v;

/** In the order in which they are shown. */
export function useBookmarks(): Bookmark[] {
  const [all, by] = [records.use(), useBookmarkSort()];
  return useMemo(() => inOrder(all, by), [all, by]);
}

export function setBookmarkSort(v: BookmarkSort): void {
  // Moves past the held time, so that this choice also wins over one from a clock that is ahead.
  sort.set({ v, changed: Math.max(Date.now(), sort.get().changed + 1) });
  files.syncSoon();
}

export function addBookmarks(entries: { url: string; title: string }[]): { added: number; skipped: number } {
  const known = new Set(bookmarks().map(({ url }) => url));
  // known.add returns the set, which is truthy, so an address is noted as it passes. If b is
  // known, then a, a, b gives 1 added and 2 skipped.
  const fresh = entries.filter(({ url }) => isWebAddress(url) && !known.has(url) && known.add(url));
  const now = Date.now();
  const last = bookmarks().reduce((most, { o = 0 }) => Math.max(most, o), 0);
  // Each entry is a millisecond older than the one before, which keeps the import's order under
  // newest first: 1000, 999, 998. In the custom order, places go on after the highest: 7 is
  // followed by 8 and 9.
  const made = fresh.map(({ url, title }, at) => ({
    ...{ url, title: title.trim() || url, added: now - at, changed: now },
    ...(sort.get().v === 'custom' && { o: last + at + 1 }),
  }));
  if (made.length > 0) store(made);
  return { added: made.length, skipped: entries.length - made.length };
}

const bookmarkOf = (url: string) => bookmarks().find((bookmark) => bookmark.url === url);

export function renameBookmark(url: string, title: string): void {
  const bookmark = bookmarkOf(url);
  // An unchanged title stores nothing, and so starts no sync.
  if (bookmark && bookmark.title !== title) store([{ ...bookmark, title }]);
}

/** Tells whether there was such a bookmark. */
export function removeBookmark(url: string): boolean {
  if (!bookmarkOf(url)) return false;
  store([tombstone(url, Date.now())]);
  return true;
}

/** The order that is shown becomes the user's own. */
export function moveBookmark(url: string, step: -1 | 1): void {
  const list = inOrder(records.get(), sort.get().v);
  const from = list.findIndex((bookmark) => bookmark.url === url);
  // An unknown address, or a step past either end, changes nothing.
  if (from < 0 || !list[from + step]) return;
  // The inner splice runs first, so the target counts in the shortened list. Moving a by 1 in a,
  // b, c leaves b, c and then gives b, a, c.
  list.splice(from + step, 0, ...list.splice(from, 1));
  // Places count from 1, and only bookmarks whose place differs are stored. The others keep their
  // time of change, so a later edit from another device isn't outdated needlessly.
  store(list.flatMap((bookmark, at) => (bookmark.o === at + 1 ? [] : [{ ...bookmark, o: at + 1 }])));
  setBookmarkSort('custom');
}
