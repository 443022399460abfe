import type { ThemeSource } from '@lumivane/core/channels';
import type { Platform } from '../platform/index.ts';
import { appearanceChoice, regionChoice, themeChoice, variantChoices } from './choices.ts';
import { type Appearance, type PartyRegion, THEMES, type Theme, type ThemeVariant } from './themes.ts';

type Source = Pick<Platform, 'setThemeSource'>;

let platform: Source = {};
const listeners = new Set<() => void>();

const currentTheme = (): Theme => THEMES.find(({ id }) => id === themeChoice.get()) ?? (THEMES[0] as Theme);

/** The chosen variant of the current theme; undefined when it has none. */
export function currentVariant(): ThemeVariant | undefined {
  const { id, variants } = currentTheme();
  return variants.find((variant) => variant.id === variantChoices.get()[id]) ?? variants[0];
}

function sourceFor(variant: ThemeVariant | undefined, appearance: Appearance['id']): ThemeSource {
  if (variant) return variant.dark ? 'dark' : 'light';
  if (appearance === 'dark') return 'dark';
  return appearance === 'auto' || appearance === 'glass' ? 'system' : 'light';
}

/** Gives this page the stored look, and tells the system which one it has. */
export function applyTheme(): void {
  const root = document.documentElement;
  const { id } = currentTheme();
  const variant = currentVariant();
  const appearance = appearanceChoice.get();

  for (const part of ['ground', 'ink', 'accent'] as const) {
    if (variant) root.style.setProperty(`--t-${part}`, variant.swatch[part]);
    else root.style.removeProperty(`--t-${part}`);
  }
  root.dataset.ui = id;
  root.dataset.mode = variant ? (variant.dark ? 'dark' : 'light') : appearance;
  root.dataset.variant = variant?.id ?? '';
  root.dataset.region = id === 'party' ? regionChoice.get() : '';

  platform.setThemeSource?.(sourceFor(variant, appearance));
  for (const listener of [...listeners]) listener();
}

/** Lets the look reach the system's own parts of the window, now and after every change. */
export function setAppearancePlatform(given: Source): void {
  platform = given;
  platform.setThemeSource?.(sourceFor(currentVariant(), appearanceChoice.get()));
}

/** Calls back after every `applyTheme`. */
export function onThemeApplied(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function setTheme(id: string): void {
  themeChoice.set(id);
  applyTheme();
}

/** Chooses a variant of the current theme. */
export function setThemeVariant(id: string): void {
  variantChoices.set({ ...variantChoices.get(), [currentTheme().id]: id });
  applyTheme();
}

/** Where the festive theme is at home. */
export function setPartyRegion(region: PartyRegion): void {
  regionChoice.set(region);
  applyTheme();
}

export function setAppearance(id: Appearance['id']): void {
  appearanceChoice.set(id);
  applyTheme();
}
