/*
 * Lists the source a card was cut from and the maps that show it as rows that lead there, with a
 * last row for putting it into another map. What the rows hold and do comes from `card-places.ts`.
 * The last row opens a picker, whose choice runs `add` and ends in a toast.
 */
import { type Card, cardKey, mapKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { FileText, Network, Plus } from 'lucide-react';
import { useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { addToMap } from '../cards/index.ts';
import { mapsWith, mapTitle, showInMap, sourceLink } from './card-places.ts';
import { MapPickerMenu } from './MapPickerMenu.tsx';

/** Where a card comes from, and the maps that show it. */
export function CardPlaces({ card }: { card: Card }) {
  const vault = useAppStore((app) => app.vault);
  const openSet = useAppStore((app) => app.set);
  // Where the picker opens, in viewport coordinates; null keeps it closed.
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  if (!vault) return null;
  const key = cardKey(card);
  const source = sourceLink(vault, card);
  const maps = mapsWith(vault, key);
  const add = async (map: string) => {
    // Looked up again at the pick, as the key alone doesn't prove that the map is still there. A
    // null from `addToMap` also ends without a toast.
    const added = vault.map(map);
    if (!added || (await addToMap(map, key)) === null) return;
    useAppStore.getState().showToast(tx('已放进「{map}」', { map: mapTitle(vault, added, openSet) }));
  };
  return (
    <div className="card-places">
      {source && (
        <button
          type="button"
          className="place-row"
          disabled={!source.go}
          title={tx('在原文里查看')}
          onClick={source.go}
        >
          <FileText size={14} aria-hidden />
          <span>{source.name}</span>
          {source.place && <small>{source.place}</small>}
        </button>
      )}
      {maps.map((map) => (
        <button
          key={mapKey(map)}
          type="button"
          className="place-row"
          title={tx('在脑图里查看')}
          onClick={() => showInMap(map, key)}
        >
          <Network size={14} aria-hidden />
          <span>{mapTitle(vault, map, openSet)}</span>
        </button>
      ))}
      {maps.length < vault.maps.size && (
        <button
          type="button"
          className="place-row more"
          aria-haspopup="menu"
          onClick={(event) => {
            // The menu hangs just under the row: with the row's bottom edge at 300, it opens at y
            // 302.
            const { left, bottom } = event.currentTarget.getBoundingClientRect();
            setMenu({ x: left, y: bottom + 2 });
          }}
        >
          <Plus size={14} aria-hidden />
          <span>{maps.length > 0 ? tx('放进另一张脑图…') : tx('放进脑图…')}</span>
        </button>
      )}
      {menu && (
        <MapPickerMenu
          {...menu}
          except={maps.map(mapKey)}
          onPick={(map) => void add(map)}
          onClose={() => setMenu(null)}
        />
      )}
    </div>
  );
}
