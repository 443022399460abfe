/*
 * Keeps the records of pinned groups and merges them with those in the device files. Each record
 * carries the time of its last change, and the newest one wins as a whole; tabs are not merged one
 * by one. Removal is a record too, marked `del`, so that it can win over older copies.
 */
import { recordsIn, textOf } from '@lumivane/core/formats';
import { isWebAddress } from '../addresses/index.ts';
import { deviceFiles, libraryPreference } from '../device-files/index.ts';

/** A pinned group, as all devices know it. */
export interface SharedGroup {
  id: string;
  name: string;
  color: string;
  tabs: { url: string; title: string }[];
  changed: number;
  /** It was unpinned or deleted. */
  del?: true;
}

/**
 * In milliseconds, 90 days. After that a deletion is forgotten, and an older live copy merged
 * later would bring the group back.
 */
const TOMBSTONE_RETENTION = 90 * 86_400_000;

const readGroups = (list: unknown): SharedGroup[] =>
  recordsIn(list).flatMap(({ id, name, color, tabs, changed, del }) => {
    if (typeof id !== 'string' || typeof changed !== 'number') return [];
    const pages = recordsIn(tabs).flatMap(({ url, title }) =>
      isWebAddress(url) ? [{ url, title: textOf(title) }] : [],
    );
    return [
      { id, name: textOf(name), color: textOf(color), tabs: pages, changed, ...(del ? { del: true as const } : {}) },
    ];
  });

export const sharedGroups = libraryPreference('browser-shared-groups', [], readGroups);

export const groupFiles = deviceFiles('tab-groups', {
  delay: 500,
  merge(files) {
    const all = new Map(sharedGroups.get().map((group) => [group.id, group]));
    // On equal times the copy already held stays.
    for (const group of files.flatMap(({ content }) => readGroups(content.items)))
      if (group.changed > (all.get(group.id)?.changed ?? -Infinity)) all.set(group.id, group);
    const cutoff = Date.now() - TOMBSTONE_RETENTION;
    sharedGroups.set([...all.values()].filter(({ del, changed }) => !del || changed >= cutoff));
    return { items: sharedGroups.get() };
  },
});
export const syncTabGroups = groupFiles.sync;

export const liveGroup = (id: string): SharedGroup | undefined =>
  sharedGroups.get().find((group) => group.id === id && !group.del);

export function shareGroup(group: Omit<SharedGroup, 'changed'>): void {
  const all = sharedGroups.get();
  const former = all.find(({ id }) => id === group.id);
  const { id, name, color, tabs, del } = group;
  // Takes over the former time so that the comparison below sees real edits only. It compares
  // text, so the fields must keep the order that `readGroups` uses.
  const next = { id, name, color, tabs, changed: former?.changed ?? 0, ...(del && { del }) };
  if (JSON.stringify(next) === JSON.stringify(former)) return;
  // Later than the former record even if this clock runs behind: former 1000, clock 900 gives
  // 1001.
  next.changed = Math.max(Date.now(), next.changed + 1);
  sharedGroups.set(former ? all.map((other) => (other === former ? next : other)) : [...all, next]);
  groupFiles.syncSoon();
}

/** On every device. */
export function unshareGroup(id: string): void {
  if (liveGroup(id)) shareGroup({ id, name: '', color: '', tabs: [], del: true });
}
