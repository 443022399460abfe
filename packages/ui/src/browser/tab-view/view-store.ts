import { create } from 'zustand';
import type { EditedSite } from '../bookmarks/index.ts';

export type PanelId = 'bookmarks' | 'history' | 'downloads';

interface ViewState {
  panel?: PanelId;
  dialog?: { edited: EditedSite } | { page: { url: string; title: string } } | { importing: true };
  /** The tab whose page is being searched. */
  finding?: string;
  /** What is to get the keyboard; a new object asks again. */
  focus?: { on: 'address' | 'find' | 'page' };
}

export const useViewStore = create<ViewState>(() => ({}));

export const focusOn = (on: NonNullable<ViewState['focus']>['on']): void => useViewStore.setState({ focus: { on } });

/** Calls back whenever this part of the view is to get the keyboard. */
export const onFocusWanted = (part: NonNullable<ViewState['focus']>['on'], focus: () => void): (() => void) =>
  useViewStore.subscribe((now, before) => now.focus !== before.focus && now.focus?.on === part && focus());

export const togglePanel = (id: PanelId): void =>
  useViewStore.setState(({ panel }) => ({ panel: panel === id ? undefined : id }));
