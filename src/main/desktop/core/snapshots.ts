/*
 * Keeps what a conversation has read of each program and decides which programs may be touched.
 * Snapshots live in the conversation's own maps, where a second reading under the same id is
 * merged into the first and the least recently stored ones drop out. Lookups by ref read from
 * there, while the permission test asks the current list of applications and throws the reason for
 * a refusal.
 */
import { appBlocked, appKey, type DesktopElement, parseRef, sameApp } from '@lumivane/ai/desktop';
import { snapGoneText, snapOwnerText } from '../texts.ts';
import type { KeyState, Snap } from './keys.ts';
import type { Lookups } from './lookups.ts';

const MAX_SNAPS = 20;

/** Never relabels a snapshot: its refs belong to the program that was read. */
export function ownedSnap({ snaps }: KeyState, id: string, app?: string): Snap {
  const snap = snaps.get(id);
  if (!snap) throw new Error(snapGoneText(id));
  if (app && !sameApp(snap.app, app)) throw new Error(snapOwnerText(id, snap.app, app));
  return snap;
}

export function remember({ dead, snaps, latest }: KeyState, id: string, snap: Snap): void {
  if (dead) return;
  const old = snaps.get(id);
  // The identity and time of the first reading stay, and newer elements replace older ones with
  // the same ref. Refs that the new reading lacks remain usable.
  const merged: Snap = old
    ? {
        app: old.app,
        window: old.window ?? snap.window,
        title: old.title ?? snap.title,
        ...(old.surface && { surface: old.surface }),
        elements: new Map([...old.elements, ...snap.elements]),
        shown: [...old.shown.filter(({ ref }) => !snap.elements.has(ref)), ...snap.shown],
        at: old.at,
        ...((old.bounds ?? snap.bounds) && { bounds: new Map([...(old.bounds ?? []), ...(snap.bounds ?? [])]) }),
      }
    : snap;
  // Deleting first moves the id to the end of the map, so the loop below drops the ids that were
  // stored longest ago: with 21 entries, one goes.
  snaps.delete(id);
  snaps.set(id, merged);
  for (const oldest of snaps.keys()) {
    if (snaps.size <= MAX_SNAPS) break;
    snaps.delete(oldest);
  }
  latest.set(appKey(merged.app), id);
}

export function describeRefs(snap: Snap | undefined, refs: string[]): DesktopElement[] | null {
  return snap ? refs.flatMap((ref) => snap.elements.get(parseRef(ref)?.ref ?? ref) ?? []) : null;
}

/** Throws why a program may not be read or operated, also when it goes by another name or by its process. */
export async function allowed(
  { appList, isOwn }: Pick<Lookups, 'appList' | 'isOwn'>,
  app?: string,
  pid?: number,
): Promise<void> {
  const refuse = (reason: string | undefined) => {
    if (reason) throw new Error(reason);
  };
  if (await isOwn(pid)) refuse(appBlocked('lumivane'));
  if (app) refuse(appBlocked(app));
  if (!app && !pid) return;
  const listed = await appList();
  // A process that started after the list was read would be missed, so an unknown pid forces a
  // fresh list.
  const apps = pid && !listed.some((one) => one.pid === pid) ? await appList(true) : listed;
  for (const one of apps)
    if ((pid && one.pid === pid) || sameApp(one.name, app) || sameApp(one.bundle_id, app))
      refuse(appBlocked(one.name, one.bundle_id));
}
