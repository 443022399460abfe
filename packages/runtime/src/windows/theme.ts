import type { Page } from './page.ts';

export type ThemeSource = 'system' | 'light' | 'dark';

let source: ThemeSource = 'system';
const pages = new Set<Page>();

const apply = (page: Page) => {
  const value = source === 'system' ? '' : source;
  return page.send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] });
};

/** Every window follows, also those opened later. */
export function setThemeSource(chosen: ThemeSource): void {
  // Every page says it at its start, and would be styled anew.
  if (chosen === source) return;
  source = chosen;
  for (const page of pages) apply(page).catch(() => {});
}

/** Keeps a page in the chosen colours. */
export function followTheme(page: Page): Promise<unknown> {
  pages.add(page);
  return apply(page);
}

export const leaveTheme = (page: Page): void => void pages.delete(page);
