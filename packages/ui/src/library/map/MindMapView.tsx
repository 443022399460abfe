/*
 * Chooses the map to show and the canvas that draws it. A map given by key is shown or reported
 * missing; without one, the open map is used, then the first of the set. With no map at all,
 * `NoMap` offers to make one.
 */
import { mapKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { Network } from 'lucide-react';
import { useEffect } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { lazy, PaneWaiting } from '../../kit/controls/index.ts';
import { UnreadableFiles, useUnreadable } from '../reading/index.ts';
import { addMap } from './edits.ts';
import { MapCanvas } from './view/MapCanvas.tsx';

const RelationsCanvas = lazy(() => import('./relations/RelationsCanvas.tsx'), PaneWaiting);

export interface MindMapViewProps {
  /** Key of the map; the open one when left out. */
  map?: string;
  /** Shown in a side pane, whose place remembers its own viewport. */
  floating?: boolean;
  slot?: string;
}

/** One mind map, shown and edited. */
export default function MindMapView({ map: given, floating, slot }: MindMapViewProps) {
  const open = useAppStore((app) => app.map);
  const set = useAppStore((app) => app.set);
  const first = useAppStore((app) => (set === null ? undefined : app.vault?.mapsOf(set)[0]));
  // False when there is no key, undefined when the vault doesn't know it; both count as no map.
  const known = useAppStore((app) => (given ?? open) !== null && app.vault?.map((given ?? open) as string));
  // A given key never falls back, or a pane would show a different map than it was asked for.
  const map = known || (given === undefined ? first : undefined);
  const key = map ? mapKey(map) : null;
  // Writes the fallback back to the store as the open map. A map given by key leaves the open one
  // alone.
  useEffect(() => {
    if (given === undefined && key !== null && key !== open) useAppStore.getState().patch({ map: key });
  }, [given, key, open]);
  if (!map || key === null) return <NoMap set={set} />;
  const Canvas = map.complex ? RelationsCanvas : MapCanvas;
  // The key makes React build a new canvas for another map, so no state carries over.
  return <Canvas key={key} mapKey={key} map={map} floating={floating} slot={slot} />;
}

function NoMap({ set }: { set: string | null }) {
  // The cast holds because the button that calls this is shown only when there is a set.
  const create = async () => useAppStore.getState().patch({ map: await addMap(set as string, tx('总览')) });
  // Map files that can't be read are listed instead of the claim that there are no maps.
  const unreadable = useUnreadable((path) => path.startsWith(`${set}/maps/`));
  return (
    <div className="empty">
      <UnreadableFiles paths={unreadable} />
      {unreadable.length === 0 && (
        <>
          <Network size={34} strokeWidth={1.4} aria-hidden />
          <strong>{tx('这里还没有脑图')}</strong>
          <p>{tx('在脑图里把卡片排成一棵树：摘录、想法和它们之间的关系。')}</p>
        </>
      )}
      {set !== null && (
        <button type="button" className="btn p" onClick={() => void create()}>
          {tx('新建脑图')}
        </button>
      )}
    </div>
  );
}
