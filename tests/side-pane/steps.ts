import type { Locator, Page } from 'playwright-core';
import { startFakeModel } from '../harness/fake-model.ts';
import { createSandbox, startApplication } from '../harness/index.ts';
import { chosenHere, openZarize } from '../zarize/steps.ts';

export const mainChat = (page: Page): Locator => page.locator('.vibe-area');
/** The body of the tab that shows. */
export const shown = (page: Page): Locator => page.locator('.side-pane .pane-view:visible');
export const tab = (page: Page, name: string): Locator => page.getByRole('tab', { name, exact: true });
export const row = (place: Page | Locator, label: string): Locator =>
  place.locator(`.pane-row:has(> .pane-row-label:text-is("${label}"))`);

export async function showChat(page: Page, title: string): Promise<void> {
  await page.locator('li.vibe-row .vibe-row-open', { hasText: title }).click();
  await page.locator('.vibe-row.on', { hasText: title }).waitFor();
}

/** Opens the pane if need be, and picks a tile of the new-tab page. */
export async function newTab(page: Page, tile: string): Promise<void> {
  await page.locator('.side-pane').waitFor({ state: 'attached' });
  if (!(await page.locator('.pane-tabs').isVisible())) await page.keyboard.press('Control+Shift+Backslash');
  await page.locator('.pane-head > .icon-btn').click();
  await page.locator('.new-tab-tiles > button', { has: page.getByText(tile, { exact: true }) }).click();
}

/** The application at the chat "Garden", whose project holds these files. "Shed" is another chat. */
export async function startInGarden(files: Record<string, string | Uint8Array> = {}, language = 'en') {
  const model = await startFakeModel();
  const sandbox = createSandbox();
  const project = sandbox.path('home/garden');
  const messages = [
    { role: 'user', text: 'Hello', tools: [] },
    { role: 'assistant', text: 'Hello to you.', tools: [] },
  ];
  sandbox.write(chosenHere('bypass', 'Garden', 'Shed'));
  for (const title of ['Garden', 'Shed']) {
    const time = '2026-01-01T00:00:00.000Z';
    const chat = { id: title, title, project, perm: 'bypass', created: time, updated: time, messages };
    sandbox.write({ [`data/Library/.vibe/.ai/chats/${title}.json`]: JSON.stringify(chat) });
  }
  for (const [path, content] of Object.entries({ 'plan.txt': 'roses\n', ...files })) {
    sandbox.write({ [`home/garden/${path}`]: content });
  }
  const programs = { 'xdg-open': '#!/bin/sh\necho "$1" >> "$HOME/opened"\n' };
  const app = await startApplication({ sandbox, env: model.env, language, programs });
  await app.page.setViewportSize({ width: 1400, height: 860 });
  await openZarize(app.page);
  await showChat(app.page, 'Garden');
  return { app, page: app.page, model, project, [Symbol.asyncDispose]: model.close };
}
