import { create } from 'zustand';
import { isNarrow } from '../../kit/appearance/index.ts';
import type { AppFields, AppState } from './app-state.ts';
import { libraryActions } from './opening/library-actions.ts';
import { nowhere, placeActions } from './place-actions.ts';

const initial: AppFields = {
  platform: null,
  vault: null,
  vaultName: '',
  rev: 0,
  loadError: null,

  mode: 'reading',
  screen: 'library',
  ...nowhere,
  page: 1,
  pageCount: 0,
  view: 'split',
  ocrPending: [],

  practice: null,
  feedAll: false,
  sidebarOpen: !isNarrow(),
  inspectorOpen: false,
  inspectorTab: 'card',
  searchOpen: false,
  settingsOpen: false,
  settingsPage: null,
  botSettings: null,
  immersive: false,
  undoConflict: null,
  toast: null,

  codingOn: false,
  musicOn: false,
  musicOk: false,
};

/**
 * What the whole interface shares: the open library, the mode and screen, the selections and the open panels.
 * Components read it through selectors (`useAppStore((app) => app.mode)`), other code through `getState`.
 */
export const useAppStore = create<AppState>()((set, get) => ({
  ...initial,
  patch: (fields) => set(fields),
  ...libraryActions(set, get),
  ...placeActions(set, get),
}));
