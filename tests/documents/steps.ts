import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Application } from '../harness/index.ts';

export const soon = <T>(value: () => T) => expect.poll(value, { timeout: 30_000 });

export const sourceBytes = ({ sandbox }: Application, name: string): Buffer =>
  readFileSync(join(sandbox.library, 'Book/sources', name));

export const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();

/** Has the disk refuse the application's files above a size in bytes. */
export const limitFiles = ({ process }: Application, size: number | 'unlimited') =>
  execFileSync('prlimit', [`--pid=${process.pid}`, `--fsize=${size}:`]);

/** Makes a card of all that an element of the open document says. */
export async function excerpt(page: Page, selector: string, hasText: string): Promise<void> {
  const element = page.locator(`.doc-view ${selector}`, { hasText }).last();
  await element.scrollIntoViewIfNeeded();
  await element.selectText();
  await element.dispatchEvent('click');
  await press(page, '绿');
  await page.locator('.map-card', { hasText }).waitFor();
}

/** Clicks a card, and waits until the text that it was made of is marked and in sight. */
export async function followCard(page: Page, hasText: string): Promise<void> {
  await page.locator('.map-card', { hasText }).click();
  await page.waitForFunction((text) => {
    const range = [...(CSS.highlights.get('kq-flash') ?? [])][0] as Range | undefined;
    const top = range?.getBoundingClientRect().top ?? -1;
    return String(range).includes(text) && top > 0 && top < innerHeight;
  }, hasText);
}
