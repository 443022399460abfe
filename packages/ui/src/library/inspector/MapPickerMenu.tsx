/*
 * Offers the library's maps in a popup menu, grouped under the names of their sets, and reports
 * the chosen map's key. The typed text narrows the list on each render.
 */
import { type MindMap, mapKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { isInName } from '@lumivane/core/text';
import { useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { type MenuItem, PopupMenu } from '../../kit/controls/index.ts';
import { MOST_AT_A_GLANCE, PlaceFinder, useSetList } from '../shelf/index.ts';

interface MapPickerMenuProps {
  x: number;
  y: number;
  /** Keys of maps that are no choice. */
  except: readonly string[];
  onPick: (map: string) => void;
  onClose: () => void;
}

/** Lets the user choose one of the library's maps. */
export function MapPickerMenu({ x, y, except, onPick, onClose }: MapPickerMenuProps) {
  const vault = useAppStore((app) => app.vault);
  const open = useAppStore((app) => app.set);
  // The open set moves to the front; the sort is stable, so the others keep their order.
  const sets = useSetList()
    .filter(({ pick }) => pick)
    .sort((a, b) => Number(b.key === open) - Number(a.key === open));
  const [text, setText] = useState('');
  const wanted = text.trim();
  const items = sets.flatMap(({ key, name }): MenuItem[] => {
    // A match on the set's name lets all its maps through.
    const isWanted = ({ title }: MindMap) => !wanted || isInName(wanted, name) || isInName(wanted, title);
    const maps = vault?.mapsOf(key).filter((map) => !except.includes(mapKey(map)) && isWanted(map)) ?? [];
    // Without this, a set with no map left would show a bare heading.
    if (maps.length === 0) return [];
    return [
      { heading: name },
      ...maps.map((map) => ({
        id: mapKey(map),
        label: map.title || tx('未命名脑图'),
        run: () => onPick(mapKey(map)),
      })),
    ];
  });
  if (items.length === 0) items.push({ heading: tx('没有别的脑图') });
  // Added after the check for an empty list, or the finder would count as an item and hide the
  // notice.
  if (sets.length > MOST_AT_A_GLANCE) items.unshift({ render: () => <PlaceFinder text={text} onChange={setText} /> });
  return <PopupMenu x={x} y={y} items={items} className="map-picker" label={tx('放进脑图')} onClose={onClose} />;
}
