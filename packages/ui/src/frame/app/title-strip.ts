import { useSyncExternalStore } from 'react';
import { onThemeChange } from '../../kit/appearance/index.ts';

interface TitleStrip extends EventTarget {
  readonly visible: boolean;
}

/** The strip at the window's top edge where the system's buttons lie over the page. */
const strip = (navigator as { windowControlsOverlay?: TitleStrip }).windowControlsOverlay;

/** There it has no buttons, though the browser goes on saying that it is visible. */
const fullScreen = () => matchMedia('(display-mode: fullscreen)');

/** Whether the page reaches up to there; otherwise the system draws a title bar above it. */
export const hasTitleStrip = (): boolean => strip?.visible === true && !fullScreen().matches;

export function onTitleStrip(listener: () => void): () => void {
  const mode = fullScreen();
  strip?.addEventListener('geometrychange', listener);
  mode.addEventListener('change', listener);
  return () => {
    strip?.removeEventListener('geometrychange', listener);
    mode.removeEventListener('change', listener);
  };
}

export const useTitleStrip = (): boolean => useSyncExternalStore(onTitleStrip, hasTitleStrip);

/** Gives the ground of the system's buttons the colour of the bars beside them, now and after every change. */
export function colorTitleStrip(): () => void {
  const meta = document.createElement('meta');
  meta.name = 'theme-color';
  const apply = () => {
    meta.content = getComputedStyle(document.documentElement).getPropertyValue('--win');
  };
  apply();
  document.head.append(meta);
  const stop = onThemeChange(apply);
  return () => {
    stop();
    meta.remove();
  };
}
