/*
 * Drives the side pane in browser tests and builds the application state that such tests begin
 * from. `startInGarden` comes first: it writes two chats and their project folder, opens the page
 * and shows one chat. The page it returns is what the locators and the other steps take. `newTab`
 * then works on the pane of the chat that shows.
 */
import type { Locator, Page } from 'playwright-core';
import type { Files } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { chosenHere, openZarize } from '../zarize/steps.ts';

export const mainChat = (page: Page): Locator => page.locator('.vibe-area');
/** The body of the tab that shows. */
export const shown = (page: Page): Locator => page.locator('.side-pane .pane-view:visible');
export const tab = (page: Page, name: string): Locator => page.getByRole('tab', { name, exact: true });
/**
 * Only a row whose direct child is a label with exactly this text matches, so "plan" doesn't find
 * "plan.txt". The label goes into the selector as it stands and must not hold a double quote.
 */
export const row = (place: Page | Locator, label: string): Locator =>
  place.locator(`.pane-row:has(> .pane-row-label:text-is("${label}"))`);

export async function showChat(page: Page, title: string): Promise<void> {
  // `hasText` matches a part of the text in any case, so the title must fit one row alone, or the
  // click fails.
  await page.locator('li.vibe-row .vibe-row-open', { hasText: title }).click();
  // Later steps would otherwise act on the chat that showed before.
  await page.locator('.vibe-row.on', { hasText: title }).waitFor();
}

/** Opens the pane if need be, and picks a tile of the new-tab page. */
export async function newTab(page: Page, tile: string): Promise<void> {
  await page.locator('.side-pane').waitFor({ state: 'attached' });
  // `isVisible` answers at once without waiting, which is why the pane must be attached before
  // this asks.
  if (!(await page.locator('.pane-tabs').isVisible())) await page.keyboard.press('Control+Shift+Backslash');
  await page.locator('.pane-head > .icon-btn').click();
  await page.locator('.new-tab-tiles > button', { has: page.getByText(tile, { exact: true }) }).click();
}

/**
 * The `xdg-open` given here appends its first argument to `opened` in the home folder, one line a
 * call, so a test can read what was to be opened outside.
 */
const renewed = renewedApplication(({ env }) => ({
  env,
  language: 'en',
  programs: { 'xdg-open': '#!/bin/sh\necho "$1" >> "$HOME/opened"\n' },
}));

/** The application at the chat "Garden", whose project holds these files. "Shed" is another chat. */
export async function startInGarden(files: Files = {}) {
  const messages = [
    { role: 'user', text: 'Hello', tools: [] },
    { role: 'assistant', text: 'Hello to you.', tools: [] },
  ];
  const time = '2026-01-01T00:00:00.000Z';
  const chat = (title: string, project: string) =>
    JSON.stringify({ id: title, title, project, perm: 'bypass', created: time, updated: time, messages });
  // The given files come last, so a `plan.txt` among them replaces the one with roses. A name such
  // as `a/b.txt` lands in `home/garden/a/b.txt`.
  const app = await renewed(({ path }) => ({
    files: {
      ...chosenHere('bypass', 'Garden', 'Shed'),
      'data/Library/.vibe/.ai/chats/Garden.json': chat('Garden', path('home/garden')),
      'data/Library/.vibe/.ai/chats/Shed.json': chat('Shed', path('home/garden')),
      'home/garden/plan.txt': 'roses\n',
      ...Object.fromEntries(Object.entries(files).map(([name, content]) => [`home/garden/${name}`, content])),
    },
  }));
  const { page, model } = app;
  await page.setViewportSize({ width: 1400, height: 860 });
  await openZarize(page);
  await showChat(page, 'Garden');
  return { app, page, model, project: app.sandbox.path('home/garden') };
}
