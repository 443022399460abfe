/*
 * Builds a popup menu of maps, grouped under the name of their set, from the `vault` and `set` in
 * the app store. A picked entry hands its map's key to `onPick`. Without a vault the menu has no
 * entries.
 */
import { mapKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../app/index.ts';
import { type MenuItem, PopupMenu } from '../controls/index.ts';

interface MapPickerMenuProps {
  x: number;
  y: number;
  onPick: (map: string) => void;
  onClose: () => void;
}

/** Lets the user choose one of the library's maps. */
export function MapPickerMenu({ x, y, onPick, onClose }: MapPickerMenuProps) {
  const vault = useAppStore((app) => app.vault);
  const open = useAppStore((app) => app.set);
  // The comparison counts the open set as 1 and others as 0, so it comes first; the stable sort
  // keeps the rest in order.
  const sets = [...(vault?.sets.values() ?? [])].sort((a, b) => Number(b.id === open) - Number(a.id === open));
  const items = sets.flatMap((set): MenuItem[] => {
    const maps = vault?.mapsOf(set.id) ?? [];
    // Leaves out the heading too, which would otherwise stand over nothing.
    if (maps.length === 0) return [];
    return [
      { heading: set.meta.name || set.id },
      ...maps.map((map) => ({
        id: mapKey(map),
        label: map.title || tx('未命名脑图'),
        run: () => onPick(mapKey(map)),
      })),
    ];
  });
  return <PopupMenu x={x} y={y} items={items} className="map-picker" label={tx('放进脑图')} onClose={onClose} />;
}
