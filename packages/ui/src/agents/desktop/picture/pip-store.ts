/*
 * Keeps the small view's state for this window, starting closed at the stored position; every
 * change goes through one function, which also saves a moved position as a preference.
 */
import { create } from 'zustand';
import { preference } from '../../../kit/preferences/index.ts';
import { DEFAULT_POS, type PipAction, type PipState, pipReducer, readPipPos } from './pip-state.ts';

const place = preference('work-screen-view', DEFAULT_POS, readPipPos);

/** The small view of the work screen in this window. */
export const usePip = create<PipState>(() => ({
  open: false,
  mode: 'hidden',
  running: 0,
  dismissed: false,
  pos: place.get(),
}));

export function tellPip(action: PipAction): void {
  if (action.type === 'move') place.set(action.pos);
  // The `true` replaces the whole state instead of merging, so the reducer must return a complete
  // one.
  usePip.setState((state) => pipReducer(state, action), true);
}
