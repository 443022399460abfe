import { keepKeyGlyphs, setKeySigns } from '@lumivane/core/i18n';
import { signsOnKeys } from '@lumivane/core/shortcuts';
import type { Platform } from '../../kit/platform/index.ts';
import { colorTitleStrip, hasTitleStrip, onTitleStrip } from './title-strip.ts';

interface KeyboardNavigator extends Navigator {
  keyboard?: { getLayoutMap(): Promise<Map<string, string>> };
}

async function learnKeySigns(): Promise<void> {
  const layout = await (navigator as KeyboardNavigator).keyboard?.getLayoutMap();
  if (layout) setKeySigns(signsOnKeys(layout));
}

/** Marks the root element for the system and the kind of window; gives the function that stops following it. */
export function markShell(platform: Platform): () => void {
  const { classList, dataset } = document.documentElement;
  dataset.os = platform.os;
  keepKeyGlyphs(platform.os === 'mac');
  if (platform.shell !== 'desktop') return () => {};
  // Without an answer the keys keep the names of American ones.
  learnKeySigns().catch(() => {});
  classList.toggle('mica', platform.os === 'win' && platform.features?.mica === true);

  const follow = () => {
    for (const mark of ['wco', 'wco-env']) classList.toggle(mark, hasTitleStrip());
  };
  follow();
  const stops = [onTitleStrip(follow), colorTitleStrip()];
  return () => {
    for (const stop of stops) stop();
  };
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
