/*
 * Keeps whether the drawer is open, shared between whoever opens it and whoever draws it. On
 * narrow screens, opening it also closes the sidebar.
 */
import { create } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import { isNarrow } from '../../kit/appearance/index.ts';

export const useDrawer = create<{ open: boolean }>(() => ({ open: false }));
export const closeDrawer = (): void => useDrawer.setState({ open: false });

export function openDrawer(): void {
  useDrawer.setState({ open: true });
  // There the list lies over it.
  if (isNarrow()) useAppStore.getState().patch({ sidebarOpen: false });
}
