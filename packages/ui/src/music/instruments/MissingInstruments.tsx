import { tx } from '@lumivane/core/i18n';
import { TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { type MenuItem, PopupMenu } from '../../kit/controls/index.ts';
import { currentProject } from '../session/index.ts';
import { currentArrangement, useArrangeView } from '../state/index.ts';
import { useInstrumentBrowser } from './browser.ts';
import type { MissingItem } from './protocol.ts';

/** By pack, in the order in which the song names them. */
export const groupMissing = (items: readonly MissingItem[]): MissingItem[][] => [
  ...Map.groupBy(items, ({ pack, packName }) => pack || packName).values(),
];

function itemsOf(missing: readonly MissingItem[]): MenuItem[] {
  return groupMissing(missing).flatMap((group): MenuItem[] => [
    { heading: group[0].packName },
    ...group.flatMap(({ path, tracks }) =>
      tracks.map((trackId) => ({
        id: `${path}#${trackId}`,
        label: `${currentProject()?.mirror.getRow('tracks', trackId)?.name ?? trackId} — ${path.split(/[/\\]/).pop()}`,
        run: () => {
          useArrangeView.setState({ selTrack: trackId, selClips: new Set() });
          currentArrangement()?.reveal(trackId);
        },
      })),
    ),
  ]);
}

/** The instruments that the open song can't find; each leads to its track, which can get another. */
export function MissingInstruments() {
  const missing = useInstrumentBrowser((state) => state.missing);
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  if (missing.length === 0) return null;
  return (
    <>
      <button
        type="button"
        className={menu ? 'mu-lib-missing on' : 'mu-lib-missing'}
        aria-expanded={menu !== null}
        onClick={(event) => {
          const { left, bottom } = event.currentTarget.getBoundingClientRect();
          setMenu({ x: left, y: bottom + 6 });
        }}
      >
        <TriangleAlert size={14} aria-hidden />
        {tx('缺 {n} 件乐器', { n: missing.length })}
      </button>
      {menu && <PopupMenu {...menu} items={itemsOf(missing)} label={tx('乐器')} onClose={() => setMenu(null)} />}
    </>
  );
}
