/*
 * Lists the library's maps so that the user can pick one, with the map viewed last on top. Sets
 * without a map are left out, a set with a single map becomes one row under the set's name, and a
 * set with several gets a section of its own. The component only reports the choice through
 * onPick; opening the map is up to the caller.
 */
import { type MindMap, mapKey } from '@lumivane/core/formats';
import { langTag, tx } from '@lumivane/core/i18n';
import type { Vault } from '@lumivane/core/library';
import { Network } from 'lucide-react';
import { useAppStore } from '../../../frame/app/index.ts';
import { PaneNotice, PaneRow, PaneSection } from '../rows.tsx';
import { lastViewedMap } from './open-map.ts';

export const titleOf = ({ title }: MindMap): string => title || tx('没有名字的脑图');

/** The sets that have a map, by name. */
export function setsWithMaps(vault: Vault): { id: string; name: string; maps: MindMap[] }[] {
  // Names are compared by the rules of the interface language, so the order can differ between
  // languages.
  return [...vault.sets.values()]
    .map(({ id, meta }) => ({ id, name: meta.name, maps: vault.mapsOf(id) }))
    .filter(({ maps }) => maps.length > 0)
    .sort((a, b) => a.name.localeCompare(b.name, langTag()));
}

export function MapChooser({ onPick }: { onPick: (map: MindMap) => void }) {
  const vault = useAppStore((app) => app.vault);
  // The value is not used: reading `rev` renders the list again when it rises, even if the vault
  // is still the same object.
  useAppStore((app) => app.rev);
  if (!vault) return null;
  const sets = setsWithMaps(vault);
  if (sets.length === 0)
    return <PaneNotice icon={<Network size={28} strokeWidth={1.4} aria-hidden />} text={tx('还没有脑图')} />;
  const row = (map: MindMap, label: string, note?: string) => (
    <PaneRow
      key={mapKey(map)}
      icon={<Network size={15} aria-hidden />}
      label={label}
      note={note}
      onClick={() => onPick(map)}
    />
  );
  // The preference outlives the map it names. If the map cannot be found any more, or its set is
  // not among the listed ones, the section for it is left out.
  const last = vault.map(lastViewedMap.get()?.map ?? '');
  const lastSet = sets.find(({ id }) => id === last?.set);
  return (
    <div className="pane-scroll map-chooser">
      {last && lastSet && (
        <PaneSection title={tx('上次看的')}>
          {lastSet.maps.length > 1 ? row(last, titleOf(last), lastSet.name) : row(last, lastSet.name)}
        </PaneSection>
      )}
      {sets.map(({ id, name, maps }) =>
        maps.length === 1 ? (
          row(maps[0]!, name)
        ) : (
          <PaneSection key={id} title={name}>
            {maps.map((map) => row(map, titleOf(map)))}
          </PaneSection>
        ),
      )}
    </div>
  );
}
