import { useAppStore } from '../../app/index.ts';
import { MapCanvas } from './MapCanvas.tsx';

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
  const key = given ?? open;
  const map = useAppStore((app) => (key === null ? undefined : app.vault?.map(key)));
  if (key === null || !map) return null;
  return <MapCanvas key={key} mapKey={key} map={map} floating={floating} slot={slot} />;
}
