import { create } from 'zustand';
import { type EditorTab, loadPanelLayout, type Panel, type PanelLayout, savePanelLayout } from './stored.ts';

/** Which panels show, and how large they are. */
export const usePanels = create<PanelLayout>()(() => loadPanelLayout());
usePanels.subscribe(savePanelLayout);

export const showPanel = (panel: Panel, shown = true): void =>
  usePanels.setState(({ panels }) => ({ panels: { ...panels, [panel]: shown } }));

export function showEditor(editorTab: EditorTab): void {
  usePanels.setState(({ panels }) => ({ editorTab, panels: { ...panels, editors: true } }));
}

/** Which page a side panel shows, by its id; the first one without. */
export const usePanelPages = create<Partial<Record<Panel, string>>>()(() => ({}));

/** Asked for in place of a page, shows the library's own page with its singers. */
export const SINGERS = 'singers';

export function showPanelPage(panel: Panel, page: string): void {
  usePanelPages.setState({ [panel]: page });
  showPanel(panel);
}
