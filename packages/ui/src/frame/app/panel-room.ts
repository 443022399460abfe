import { isNarrow } from '../../kit/appearance/index.ts';
import { keepRoom } from '../../kit/controls/index.ts';
import { panelWidth } from '../../kit/drag/index.ts';
import { useAppStore } from './app-store.ts';
import { viewsFor } from './views.ts';

/** In pixels, what a text or a map needs between the panels. */
const MIDDLE = 480;
/** In pixels, before anybody has drawn them wider. */
export const PANEL_WIDTHS = { sidebar: 248, inspector: 320 };
/** The most that one of them takes of the window. `app.css` has it as well. */
const LARGEST_SHARE = 0.36;

const FIELDS = { sidebar: 'sidebarOpen', inspector: 'inspectorOpen' } as const;
type Panel = keyof typeof FIELDS;

const app = useAppStore.getState;

function widthOf(panel: Panel): number {
  if (viewsFor(panel, app()).length === 0) return 0;
  return Math.min(panelWidth(panel, PANEL_WIDTHS[panel]).get(), LARGEST_SHARE * window.innerWidth);
}

/**
 * Keeps the panels beside the page only while that has room enough. In the narrow layout they would cover it, so they
 * close with that and come back after.
 */
export function keepPanelsBeside(): () => void {
  const settle = keepRoom<Panel>({
    panels: ['sidebar', 'inspector'],
    room: () => window.innerWidth - MIDDLE,
    width: widthOf,
    isOpen: (panel) => app()[FIELDS[panel]],
    setOpen: (changed) =>
      app().patch(Object.fromEntries(Object.entries(changed).map(([panel, on]) => [FIELDS[panel as Panel], on]))),
  });
  let narrow = isNarrow();
  let beside = { sidebarOpen: true, inspectorOpen: false };
  const onResize = () => {
    if (narrow !== isNarrow()) {
      narrow = !narrow;
      const { sidebarOpen, inspectorOpen } = app();
      if (narrow) beside = { sidebarOpen, inspectorOpen };
      app().patch(narrow ? { sidebarOpen: false, inspectorOpen: false } : beside);
    }
    if (!narrow) settle();
  };
  const fields = ['sidebarOpen', 'inspectorOpen', 'mode', 'screen'] as const;
  const stop = useAppStore.subscribe((now, before) => {
    if (!narrow && fields.some((field) => now[field] !== before[field])) settle();
  });
  window.addEventListener('resize', onResize);
  onResize();
  return () => {
    stop();
    window.removeEventListener('resize', onResize);
  };
}
