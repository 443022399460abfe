import { appearanceChoice, paletteChoice, regionChoice, themeChoice, variantChoices } from './choices.ts';
import { applyPalette, PALETTE_EVENT } from './palette.ts';
import { applyTheme } from './theme.ts';

/** Calls back whenever colours may have changed: by theme, palette, appearance or the system's dark mode. */
export function onThemeChange(listener: () => void): () => void {
  const marks = new MutationObserver(listener);
  marks.observe(document.documentElement, { attributeFilter: ['data-mode', 'data-ui', 'data-variant'] });
  const dark = matchMedia('(prefers-color-scheme: dark)');
  dark.addEventListener('change', listener);
  window.addEventListener(PALETTE_EVENT, listener);
  return () => {
    marks.disconnect();
    dark.removeEventListener('change', listener);
    window.removeEventListener(PALETTE_EVENT, listener);
  };
}

let following = false;

/** Applies the stored palette and theme, and from then on every change of them, also those of other windows. */
export function installAppearance(): void {
  applyPalette();
  applyTheme();
  if (following) return;
  following = true;
  const whenElsewhere = (apply: () => void) => (elsewhere: boolean) => {
    if (elsewhere) apply();
  };
  for (const choice of [themeChoice, variantChoices, regionChoice, appearanceChoice]) {
    choice.subscribe(whenElsewhere(applyTheme));
  }
  paletteChoice.subscribe(whenElsewhere(applyPalette));
}
