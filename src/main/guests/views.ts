import type { AppWindow } from '@lumivane/runtime';
import type { Guest, GuestSession } from '@lumivane/runtime/guests';
import { createView, type GuestView, VIEW_WORLD } from './view.ts';
import { viewScript } from './view-script.ts';

const views = new Map<number, GuestView>();

export const viewOf = (guest: number): GuestView | undefined => views.get(guest);

/** The web page that the user has, or had last, in front in a window. */
export function shownGuest(window: AppWindow): Guest | undefined {
  const isPage = (view: GuestView) =>
    view.window === window && view.shownAt() > 0 && /^https?:/.test(view.guest.state.url);
  return [...views.values()].filter(isPage).sort((one, other) => other.shownAt() - one.shownAt())[0]?.guest;
}

/** The guest in which the user has just clicked for a tab in the background. Such a tab names no opener. */
export const wantsBackgroundTab = (): Guest | undefined =>
  views.values().find((view) => view.wantsBackgroundTab())?.guest;

/** Call it before the session's first page, if its guests, or some of them, are to be shown in windows. */
export function prepareViews(session: GuestSession, isShown: (guest: Guest) => boolean = () => true): void {
  const script = viewScript(session.canDock);
  session.addScript({
    world: VIEW_WORLD,
    source: ({ guest }) => (isShown(guest) ? script : null),
    onMessage: (text, frame) => views.get(frame.guest.id)?.hearScript(text, frame),
  });
}

/** From now on this window's page, and no other, may show and steer the guest, which ends with the window. */
export function hostGuest(guest: Guest, window: AppWindow): void {
  if (window.isDestroyed()) return void guest.close();
  views.set(guest.id, createView(guest, window));
  const stops = [window.on('closed', guest.close), window.on('crashed', guest.close)];
  guest.on('closed', () => {
    views.delete(guest.id);
    for (const stop of stops) stop();
  });
}
