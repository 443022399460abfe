import { panelWidth, ResizableEdge } from '../controls/index.ts';
import { useAppStore } from './app-store.ts';
import { Boundary } from './Boundary.tsx';
import { useViews } from './views.ts';

const WIDTH = 248;

/** The side panel that belongs to the mode and screen. In the narrow layout it lies over the page. */
export function Sidebar() {
  const [view] = useViews('sidebar');
  const open = useAppStore((app) => app.sidebarOpen);
  const patch = useAppStore((app) => app.patch);
  const width = panelWidth('sidebar', WIDTH).use();
  if (!view || !open) return null;
  return (
    <>
      <aside className="sidebar" aria-label={view.label()} style={{ width }}>
        <Boundary view={view} />
        <ResizableEdge name="sidebar" side="right" initial={WIDTH} min={180} max={420} />
      </aside>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the button in the top bar does the same */}
      <div className="sb-scrim" onMouseDown={() => patch({ sidebarOpen: false })} />
    </>
  );
}
