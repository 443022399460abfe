import type { Page } from './page.ts';

export type ThemeSource = 'system' | 'light' | 'dark';

let source: ThemeSource = 'system';
let systemDark = false;
const pages = new Set<Page>();

const apply = (page: Page) =>
  page
    .send('Emulation.setEmulatedMedia', {
      features: [{ name: 'prefers-color-scheme', value: source === 'system' ? '' : source }],
    })
    .catch(() => {});

/** Every window follows, also those opened later. */
export function setThemeSource(chosen: ThemeSource): void {
  source = chosen;
  for (const page of pages) apply(page);
}

export const isDark = (): boolean => (source === 'system' ? systemDark : source === 'dark');

/** Keeps a page in the chosen colours until the result is called. */
export function followTheme(page: Page): () => void {
  pages.add(page);
  apply(page);
  return () => pages.delete(page);
}

/** The system's own choice is known only to the browser. */
export async function askSystemTheme(page: Page): Promise<void> {
  if (source !== 'system') return;
  systemDark = Boolean(
    await page.evaluate(`matchMedia('(prefers-color-scheme: dark)').matches`).catch(() => systemDark),
  );
}
