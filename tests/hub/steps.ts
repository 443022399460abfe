import type { Page } from 'playwright-core';

/** Answers a function that finds a shell's row by its name. */
export async function openHubSettings(page: Page) {
  await page.locator('.toolbar').waitFor();
  await page.keyboard.press('Control+Comma');
  await page.getByRole('dialog').getByRole('button', { name: 'Corvash' }).click();
  return (name: string) => page.getByRole('group', { name, exact: true });
}
