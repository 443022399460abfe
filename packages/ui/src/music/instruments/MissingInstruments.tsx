/*
 * Gathers the instruments that the open song lacks into one group per pack and offers them in a
 * popup menu. The reply in the browser store is regrouped on each render into items, install plan
 * and request; the count on the button and the menu entries both come from these groups. Entries
 * either start an install or select and reveal the track concerned.
 */
import { tx } from '@lumivane/core/i18n';
import type { InstallPlan, InstallRequest, MissingItem, MissingReply, Tier } from '@lumivane/core/music';
import { TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { sizeText } from '../../frame/updates/index.ts';
import { type MenuItem, PopupMenu } from '../../kit/controls/index.ts';
import { currentProject } from '../session/index.ts';
import { currentArrangement, useArrangeView } from '../state/index.ts';
import { useInstrumentBrowser } from './browser.ts';
import { install, installMissing } from './install.ts';

export interface MissingGroup {
  /**
   * May be empty when the song names no pack; the items are then grouped by pack name instead.
   */
  pack: string;
  name: string;
  tier: Tier | null;
  /** What brings it back. */
  plan: InstallPlan | null;
  /**
   * What is handed to install for this group. Without a matching request from the reply it names
   * just the pack.
   */
  request: InstallRequest;
  unknown: boolean;
  items: MissingItem[];
}

/** By pack, in the order in which the song names them. */
export function groupMissing({ missing, unresolvable, plans, requests }: MissingReply): MissingGroup[] {
  // The reply's two lists may overlap, so items in unresolvable are taken out of missing by
  // pack#path and counted once.
  const unresolved = new Set(unresolvable.map(({ pack, path }) => `${pack}#${path}`));
  const known = missing.filter(({ pack, path }) => !unresolved.has(`${pack}#${path}`));
  // Known items go first, so a group's first item is an unresolvable one only if the group holds
  // nothing else. The test for unknown below relies on this order.
  const groups = Map.groupBy([...known, ...unresolvable], ({ pack, packName }) => pack || packName);
  return [...groups].map(([id, items]) => {
    // A group is never empty, as groupBy creates one only for an item, so the first can safely
    // speak for name, tier and reason.
    const [{ pack, packName, tier, reason }] = items;
    return {
      pack,
      name: packName,
      tier,
      plan: plans.find((plan) => plan.pack === id) ?? null,
      request: requests.find((one) => one.pack === id) ?? { pack: id },
      unknown: unresolvable.includes(items[0]) || reason === 'unknown-pack',
      items,
    };
  });
}

function showTrack(trackId: string): void {
  useArrangeView.setState({ selTrack: trackId, selClips: new Set() });
  currentArrangement()?.reveal(trackId);
}

/**
 * Falls back to the id when no project is open or the track has no row.
 */
const trackName = (id: string): string => currentProject()?.mirror.getRow('tracks', id)?.name ?? id;

function itemsOf(groups: readonly MissingGroup[]): MenuItem[] {
  // A null plan becomes an empty array, which flatMap drops. Plans of 300 and 200 bytes make the
  // total below 500.
  const plans = groups.flatMap(({ plan }) => plan ?? []);
  const bytes = plans.reduce((sum, { downloadBytes }) => sum + downloadBytes, 0);
  const all: MenuItem[] = [
    { id: 'all', label: tx('全部装回'), keys: sizeText(bytes), run: () => void installMissing() },
    { separator: true },
  ];
  // With one plan, installing everything and installing that pack would be the same, so the
  // per-pack entry appears only from two plans on. With none, just headings and tracks remain.
  return [
    ...(plans.length > 0 ? all : []),
    ...groups.flatMap(({ pack, name, plan, request, items }): MenuItem[] => [
      { heading: name },
      ...(plan && plans.length > 1
        ? [
            {
              id: `install-${pack}`,
              label: tx('装回'),
              keys: sizeText(plan.downloadBytes),
              run: () => void install(request),
            },
          ]
        : []),
      ...items.flatMap(({ path, tracks }) =>
        tracks.map((trackId) => ({
          id: `${path}#${trackId}`,
          // A singer may be the whole pack.
          label: [trackName(trackId), ...(path === '.' ? [] : [path.split(/[/\\]/).pop()])].join(' — '),
          // An item used on several tracks gets one entry per track, so each leads to its own
          // place.
          run: () => showTrack(trackId),
        })),
      ),
    ]),
  ];
}

/** The instruments that the open song can't find: installed again where that is possible, else each leads to its track. */
export function MissingInstrumentsButton() {
  const missing = useInstrumentBrowser((state) => state.missing);
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  const groups = missing ? groupMissing(missing) : [];
  // Counts items, not tracks: one instrument missing on three tracks adds 1.
  const count = groups.reduce((sum, { items }) => sum + items.length, 0);
  if (count === 0) return null;
  const label = tx('缺 {n} 件乐器', { n: count });
  return (
    <>
      <button
        type="button"
        className={menu ? 'mu-lib-missing on' : 'mu-lib-missing'}
        title={label}
        aria-haspopup="menu"
        aria-expanded={menu !== null}
        onClick={(event) => {
          const { left, bottom } = event.currentTarget.getBoundingClientRect();
          setMenu({ x: left, y: bottom + 6 });
        }}
      >
        <TriangleAlert size={14} aria-hidden />
        {label}
      </button>
      {menu && <PopupMenu {...menu} items={itemsOf(groups)} label={label} onClose={() => setMenu(null)} />}
    </>
  );
}
