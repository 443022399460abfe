import type { Page } from './page.ts';

export type ThemeSource = 'system' | 'light' | 'dark';

let source: ThemeSource = 'system';
let systemDark = false;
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

export const isDark = (): boolean => (source === 'system' ? systemDark : source === 'dark');

/** Keeps a page in the chosen colours. */
export function followTheme(page: Page): Promise<unknown> {
  pages.add(page);
  return apply(page);
}

export const leaveTheme = (page: Page): void => void pages.delete(page);

/** The system's own choice is known only to the browser. */
export async function askSystemTheme(page: Page): Promise<void> {
  if (source !== 'system') return;
  systemDark = Boolean(
    await page.evaluate(`matchMedia('(prefers-color-scheme: dark)').matches`).catch(() => systemDark),
  );
}
