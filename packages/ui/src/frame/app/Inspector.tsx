/*
 * Renders the side panel from the registered inspector views, while the app store holds whether it
 * is open and which tab is chosen. Tabs and the close action only patch that store, and the panel
 * follows on the next render. With a single view, a plain title takes the place of the tab list.
 */
import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import { useRef } from 'react';
import { useNarrow } from '../../kit/appearance/index.ts';
import { IconButton, useLayer } from '../../kit/controls/index.ts';
import { panelWidth, ResizableEdge } from '../../kit/drag/index.ts';
import { useAppStore } from './app-store.ts';
import { Boundary } from './Boundary.tsx';
import { PanelFocus } from './PanelFocus.tsx';
import { PANEL_WIDTHS } from './panel-room.ts';
import { isPhoneShell } from './send-key.ts';
import { useViews } from './views.ts';

const WIDTH = PANEL_WIDTHS.inspector;

/** The panel at the far side, with a tab for each view that fits what is shown. */
export function Inspector() {
  const views = useViews('inspector');
  const open = useAppStore((app) => app.inspectorOpen);
  const tab = useAppStore((app) => app.inspectorTab);
  const patch = useAppStore((app) => app.patch);
  const width = panelWidth('inspector', WIDTH).use();
  // The stored tab may name a view that isn't registered; the first view then stands in, and with
  // no views this is undefined.
  const shown = views.find(({ id }) => id === tab) ?? views[0];
  const panel = useRef<HTMLElement>(null);
  // Shared by the scrim, the close button and the layer, so each way out leaves the same state.
  const close = () => patch({ inspectorOpen: false });
  const over = useNarrow();
  // Acts as a layer only in a narrow window with something to show. The hook has to stay above the
  // early return, because React needs the same hooks in the same order on each render.
  useLayer(panel, over && open && shown !== undefined, close);
  if (!shown || !open) return null;
  return (
    <>
      {/* biome-ignore lint/a11y: the panel's own button does the same */}
      <div className="sb-scrim insp-scrim" onClick={close} />
      <aside ref={panel} className="inspector" aria-label={shown.label()} tabIndex={-1} style={{ width }}>
        {over && !isPhoneShell() && <PanelFocus panel={panel} />}
        <ResizableEdge name="inspector" side="left" initial={WIDTH} min={240} max={560} />
        <div className="insp-head">
          {views.length > 1 ? (
            <div className="insp-tabs" role="tablist">
              {views.map((view) => (
                <button
                  key={view.id}
                  type="button"
                  role="tab"
                  aria-selected={view === shown}
                  onClick={() => patch({ inspectorTab: view.id })}
                >
                  {view.label()}
                </button>
              ))}
            </div>
          ) : (
            <strong className="insp-title">{shown.label()}</strong>
          )}
          <IconButton label={tx('关闭')} onClick={close}>
            <X size={16} aria-hidden />
          </IconButton>
        </div>
        <div className="insp-body">
          <Boundary view={shown} />
        </div>
      </aside>
    </>
  );
}
