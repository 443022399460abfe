import { readdirSync, readFileSync } from 'node:fs';
import type { Locator, Page } from 'playwright-core';

export const soon = { timeout: 30_000 };

/** The ids of the processes whose command line holds the text. */
export const processesWith = (text: string): number[] =>
  readdirSync('/proc')
    .filter((pid) => {
      try {
        return /^\d+$/.test(pid) && readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').includes(text);
      } catch {
        return false;
      }
    })
    .map(Number);

export const screenOf = (page: Page): Locator => page.locator('.vt-box .xterm-rows');

export async function enter(page: Page, line: string): Promise<void> {
  await page.keyboard.insertText(line);
  await page.keyboard.press('Enter');
}

/** Waits until the shell reads commands. */
export async function prompted(page: Page): Promise<void> {
  await screenOf(page).getByText(/[$#]/).first().waitFor();
}
