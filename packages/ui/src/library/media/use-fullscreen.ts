import { type RefObject, useEffect, useLayoutEffect, useState } from 'react';
import { useLayer } from '../../kit/controls/index.ts';

export interface Fullscreen {
  /** `native` is the system's full screen; in `page` the element fills the window. */
  state: 'off' | 'native' | 'page';
  enter(): Promise<void>;
  exit(): void;
  toggle(): void;
}

const leaveNative = () => void document.exitFullscreen().catch(() => {});

/** Lifts an element above everything else, out of whatever clips it. Gives the function that puts it back. */
function lift(element: HTMLElement): () => void {
  try {
    element.popover = 'manual';
    element.showPopover();
  } catch {
    element.removeAttribute('popover');
  }
  return () => element.removeAttribute('popover');
}

/** Lets an element fill the screen, or the window where the system refuses that or `pageOnly` is set. */
export function useFullscreen(player: RefObject<HTMLElement | null>, pageOnly = false): Fullscreen {
  const [state, setState] = useState<Fullscreen['state']>('off');
  const filling = state === 'page';
  useLayer(player, filling, () => setState('off'));

  useEffect(() => {
    const element = player.current;
    const follow = () =>
      setState((now) => (document.fullscreenElement === element ? 'native' : now === 'native' ? 'off' : now));
    document.addEventListener('fullscreenchange', follow);
    return () => {
      document.removeEventListener('fullscreenchange', follow);
      if (element && document.fullscreenElement === element) leaveNative();
    };
  }, [player]);

  useLayoutEffect(() => {
    const element = player.current;
    if (!filling || !element) return;
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || element.querySelector('.menu-backdrop')) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      setState('off');
    };
    const putBack = lift(element);
    element.focus({ preventScroll: true });
    window.addEventListener('keydown', onKey, true);
    return () => {
      window.removeEventListener('keydown', onKey, true);
      putBack();
      element.focus({ preventScroll: true });
    };
  }, [player, filling]);

  const enter = async () => {
    const element = player.current;
    if (!element) return;
    if (pageOnly || !document.fullscreenEnabled) return setState('page');
    await element.requestFullscreen().catch(() => setState('page'));
    element.focus({ preventScroll: true });
  };
  const exit = () => (state === 'native' ? leaveNative() : setState('off'));
  return { state, enter, exit, toggle: () => (state === 'off' ? void enter() : exit()) };
}
