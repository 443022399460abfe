/*
 * Finds the search box and its hits for the search tests, in either language, with timeouts long
 * enough for indexing.
 */
import type { Locator, Page } from 'playwright-core';

export const patient = { timeout: 90_000 };
export const searchBox = (page: Page): Locator => page.getByRole('dialog', { name: /^(Search|搜索)$/ });
export const hit = (page: Page, text: string | RegExp): Locator =>
  searchBox(page).getByRole('option').filter({ hasText: text });

/** Types into the search box, which is opened if need be. */
export async function search(page: Page, query: string): Promise<void> {
  if (!(await searchBox(page).isVisible())) await page.keyboard.press('Control+k');
  // `fill` replaces the former query, so searches can follow one another.
  await searchBox(page).getByRole('combobox').fill(query);
}
