import { keepKeyGlyphs } from '@lumivane/core/i18n';
import type { Platform } from '../../kit/platform/index.ts';

interface TitleBarArea extends EventTarget {
  readonly visible: boolean;
}

/** Marks the root element for the system and the kind of window; gives the function that stops following it. */
export function markShell(platform: Platform): () => void {
  const { classList, dataset } = document.documentElement;
  dataset.os = platform.os;
  keepKeyGlyphs(platform.os === 'mac');
  if (platform.shell !== 'desktop') return () => {};
  classList.toggle('mica', platform.os === 'win' && platform.features?.mica === true);

  // The system draws the title bar, unless this window was given the room for one of its own.
  const area = (navigator as { windowControlsOverlay?: TitleBarArea }).windowControlsOverlay;
  const follow = () => {
    const own = area?.visible ?? false;
    classList.toggle('wco', own && platform.os !== 'mac');
    classList.toggle('wco-env', own && platform.os === 'linux');
  };
  follow();
  area?.addEventListener('geometrychange', follow);
  return () => area?.removeEventListener('geometrychange', follow);
}

/** On a phone, marks the time in which a message is being typed. */
export function markTyping(): () => void {
  const { classList } = document.documentElement;
  const listening = new AbortController();
  const isMessage = ({ target }: Event) => target instanceof Element && target.matches('.vibe-text');
  const { signal } = listening;
  document.addEventListener('focusin', (event) => isMessage(event) && classList.add('vibe-typing'), { signal });
  document.addEventListener('focusout', (event) => isMessage(event) && classList.remove('vibe-typing'), { signal });
  return () => {
    listening.abort();
    classList.remove('vibe-typing');
  };
}
