/*
 * Holds which tab of the bot panel is shown, whether the panel is open and which file it previews,
 * in one store that code outside React can change as well.
 */
import { create } from 'zustand';

export type PanelTab = 'detail' | 'settings' | 'screen' | 'files';

export interface PanelState {
  open: boolean;
  tab: PanelTab;
  /** The file that the files' tab previews. */
  file: { path: string; page: boolean } | null;
}

export const usePanel = create<PanelState>(() => ({ open: false, tab: 'detail', file: null }));

/**
 * Without a file the former preview is cleared, since `file` falls back to null and is set each
 * time.
 */
export const openPanel = (tab: PanelTab = 'detail', file: PanelState['file'] = null): void =>
  usePanel.setState({ open: true, tab, file });
/**
 * Leaves `tab` and `file` as they are.
 */
export const closePanel = (): void => usePanel.setState({ open: false });
