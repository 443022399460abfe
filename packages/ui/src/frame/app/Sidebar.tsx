import { useRef } from 'react';
import { useNarrow } from '../../kit/appearance/index.ts';
import { useLayer } from '../../kit/controls/index.ts';
import { panelWidth, ResizableEdge } from '../../kit/drag/index.ts';
import { useAppStore } from './app-store.ts';
import { Boundary } from './Boundary.tsx';
import { PanelFocus } from './PanelFocus.tsx';
import { PANEL_WIDTHS } from './panel-room.ts';
import { isPhoneShell } from './send-key.ts';
import { useViews } from './views.ts';

const WIDTH = PANEL_WIDTHS.sidebar;

/** The side panel that belongs to the mode and screen. In the narrow layout it lies over the page. */
export function Sidebar() {
  const [view] = useViews('sidebar');
  const open = useAppStore((app) => app.sidebarOpen);
  const patch = useAppStore((app) => app.patch);
  const width = panelWidth('sidebar', WIDTH).use();
  const panel = useRef<HTMLElement>(null);
  const close = () => patch({ sidebarOpen: false });
  const over = useNarrow();
  useLayer(panel, over && open && view !== undefined, close);
  if (!view || !open) return null;
  return (
    <>
      <aside ref={panel} className="sidebar" aria-label={view.label()} tabIndex={-1} style={{ width }}>
        {over && !isPhoneShell() && <PanelFocus panel={panel} />}
        <Boundary view={view} />
        <ResizableEdge name="sidebar" side="right" initial={WIDTH} min={180} max={420} />
      </aside>
      {/* biome-ignore lint/a11y: the button in the top bar does the same */}
      <div className="sb-scrim" onClick={close} />
    </>
  );
}
