import { tx } from '@lumivane/core/i18n';
import { MASTER, type MixerState, PROJECT_ROW, type StripRow, type TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useCallback, useRef, useSyncExternalStore } from 'react';
import { FOLDER_TAB, withFolderTabs } from '../../state/index.ts';
import { targetsOf } from './routing.ts';

export interface StripInfo {
  id: string;
  /** `bfolder` is the tab of a folder, and no strip. */
  style: 'track' | 'aux' | 'folder' | 'master' | 'bfolder';
  name: string;
  slot?: number;
  recordable: boolean;
  /** Of a bus: where it leads, and so who may not lead to it. */
  targets?: string[];
  track?: TrackRow;
  folder?: { id: string; collapsed: boolean; count: number; depth: number };
}

const RANKS = { track: 0, folder: 1, aux: 2, master: 3 };
const UNLISTED = 100_000;

/** All strips in the order of the mixer, with the tabs of folders between them. */
export function stripList(
  strips: readonly StripRow[],
  tracks: readonly TrackRow[],
  order: readonly string[],
  mixer: MixerState = {},
): StripInfo[] {
  const trackOf = new Map(tracks.map((track) => [track.id, track]));
  const placeOf = new Map(order.map((id, place) => [id, place]));
  const sorted = strips.flatMap((strip): { info: StripInfo; key: number }[] => {
    const { id, kind: style } = strip;
    const track = trackOf.get(id);
    // Its track was deleted.
    if (style === 'track' && !track) return [];
    const name = track?.name || strip.name || (id === MASTER ? tx('主输出') : id);
    const own = track?.colorSlot !== undefined && track.colorSlot >= 0 ? track.colorSlot : undefined;
    const slot = own ?? (style === 'track' ? (placeOf.get(id) ?? 0) : undefined);
    const recordable = track?.kind === 'audio' || track?.kind === 'instrument';
    const place = style === 'track' ? (placeOf.get(id) ?? UNLISTED) : 0;
    const info: StripInfo = {
      id,
      style,
      name,
      recordable,
      ...((style === 'aux' || style === 'folder') && { targets: targetsOf(strip) }),
      ...(slot !== undefined && { slot }),
      ...(track && { track }),
    };
    return [{ info, key: RANKS[style] * 1_000_000 + place }];
  });
  sorted.sort((a, b) => a.key - b.key || a.info.name.localeCompare(b.info.name) || a.info.id.localeCompare(b.info.id));
  const infos = sorted.map(({ info }) => info);
  return withFolderTabs(infos, mixer.folders ?? {}, ({ id, name, ...folder }): StripInfo => {
    return { id: FOLDER_TAB + id, style: 'bfolder', name, recordable: false, folder: { id, ...folder } };
  });
}

const stripsOf = ({ mirror }: ProjectClient) =>
  stripList(mirror.list('strips'), mirror.list('tracks'), mirror.trackOrder(), mixerOf(mirror));

const mixerOf = (mirror: ProjectClient['mirror']) => mirror.getRow('project', PROJECT_ROW)?.mixer;

/** What the list shows: levels, effects and the sends of tracks are no part of it. */
const displayKey = (list: readonly StripInfo[]) =>
  JSON.stringify(
    list.map(({ id, style, name, slot, recordable, targets, track, folder }) => [
      id,
      style,
      name,
      slot,
      recordable,
      targets ?? null,
      track?.kind ?? null,
      folder ?? null,
    ]),
  );

/** The project's strips; the same list until something that it shows has changed. */
export function useStripList(project: ProjectClient): readonly StripInfo[] {
  const { mirror } = project;
  const known = useRef<{ revision: string; key: string; list: StripInfo[] } | null>(null);
  const subscribe = useCallback(
    (changed: () => void) => {
      const ends = [
        mirror.subscribeTable('strips', changed),
        mirror.subscribeTable('tracks', changed),
        mirror.subscribeRow('project', PROJECT_ROW, changed),
      ];
      return () => {
        for (const end of ends) end();
      };
    },
    [mirror],
  );
  return useSyncExternalStore(subscribe, () => {
    const tables = (['strips', 'tracks', 'project'] as const).map((table) => mirror.tableRevision(table));
    const revision = `${project.path} ${tables.join(' ')}`;
    if (known.current?.revision === revision) return known.current.list;
    const list = stripsOf(project);
    const key = displayKey(list);
    known.current = { revision, key, list: known.current?.key === key ? known.current.list : list };
    return known.current.list;
  });
}

export type Summary = 'all' | 'some' | 'none';

/** Whether all, some or none of the strips have something: `mute`, `solo`, or effects that are all bypassed. */
export function summaryOf(what: 'mute' | 'solo' | 'bypass', strips: readonly StripRow[]): Summary {
  const has = (strip: StripRow) => {
    if (what !== 'bypass') return strip[what] === true;
    return (strip.inserts?.length ?? 0) > 0 && strip.inserts!.every(({ bypass }) => bypass === true);
  };
  const count = strips.filter(has).length;
  if (count === 0) return 'none';
  return count === strips.length ? 'all' : 'some';
}

/** The same of the project's rows; nothing for no strips. */
export function useStripsSummary(
  { mirror }: ProjectClient,
  what: 'mute' | 'solo' | 'bypass',
  ids: readonly string[],
): Summary | undefined {
  const subscribe = useCallback(
    (changed: () => void) => (ids.length === 0 ? () => {} : mirror.subscribeTable('strips', changed)),
    [mirror, ids],
  );
  return useSyncExternalStore(subscribe, () => {
    const strips = ids.flatMap((id) => mirror.getRow('strips', id) ?? []);
    return strips.length === 0 ? undefined : summaryOf(what, strips);
  });
}
