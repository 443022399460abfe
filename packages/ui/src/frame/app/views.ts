import type { ComponentType } from 'react';
import { useShallow } from 'zustand/react/shallow';
import type { LazyComponent } from '../../kit/controls/index.ts';
import type { AppState } from './app-state.ts';
import { useAppStore } from './app-store.ts';
import { isOffered, type Registered, registered } from './feature-failures.ts';
import { isPlaceRead } from './opening/first-sets.ts';

export type Icon = ComponentType<{ size?: number | string; strokeWidth?: number | string; 'aria-hidden'?: boolean }>;

/**
 * Where a feature can show something:
 * - `main`, `sidebar`: one view at a time, the first that fits;
 * - `inspector`: tabs of the side panel, whose `id` is the store's `inspectorTab`;
 * - `bar-start`, `bar`: every one that fits, in the top bar beside the mode switch and before the undo buttons;
 * - `search`: what the search key and button open;
 * - `foot`: every one that fits, below the page: the phone's mode bar;
 * - `layer`: whatever lies over the page, always mounted while it fits.
 */
export type Place = 'main' | 'sidebar' | 'inspector' | 'bar-start' | 'bar' | 'search' | 'foot' | 'layer';

export interface View {
  id: string;
  /** Names it where it has a tab, and in the message when it fails. */
  label: () => string;
  icon?: Icon;
  component: ComponentType | LazyComponent<object>;
  /** Whether it fits what the window shows; always when left out. */
  when?: (app: AppState) => boolean;
  /** Smaller comes first; 0 when left out. */
  order?: number;
  /** Begins to read what the view shows first, and resolves when there is something to show. */
  prepare?: () => Promise<unknown>;
}

const places = new Map<Place, Registered<View>[]>();

/** Puts a view into a place of the frame. Called while the page starts. */
export function registerView(place: Place, view: View): void {
  const others = (places.get(place) ?? []).filter(({ id }) => id !== view.id);
  places.set(
    place,
    [...others, registered(view)].sort((a, b) => (a.order ?? 0) - (b.order ?? 0)),
  );
}

/** Where the reading mode shows the library, which would look empty while it is still being read. */
const LIBRARY_PLACES: readonly Place[] = ['main', 'sidebar', 'inspector'];

export function viewsFor(place: Place, app: AppState): View[] {
  if (app.mode === 'reading' && LIBRARY_PLACES.includes(place) && !isPlaceRead(app)) return [];
  return (places.get(place) ?? []).filter((view) => isOffered(view, app));
}

/** Fetches the code of a view before it shows. */
export async function loadView(place: Place, id: string): Promise<void> {
  const component = places.get(place)?.find((view) => view.id === id)?.component;
  if (component && 'load' in component) await component.load();
}

/** The views that fit a place now. */
export const useViews = (place: Place): View[] => useAppStore(useShallow((app) => viewsFor(place, app)));
