import { widgetMarker } from '@lumivane/ai/widgets';
import type { Locator, Page } from 'playwright-core';
import { type ApplicationOptions, createSandbox, startApplication } from '../harness/index.ts';
import { openZarize } from '../zarize/steps.ts';

export const widget = (page: Page, title: string): Locator =>
  page.locator('.chat-thread .gw', { has: page.getByRole('heading', { name: title }) });

export async function openChat(page: Page, title: string): Promise<void> {
  await page.locator('.vibe-row-open', { hasText: title }).click();
  await page.locator('.vibe-row.on', { hasText: title }).waitFor();
}

/** The application with saved chats, given by title; each holds one answer of these widgets, also given by title. */
export async function startWithWidgets(
  chats: Record<string, Record<string, object>>,
  options: ApplicationOptions = {},
) {
  const sandbox = createSandbox();
  const time = '2026-01-01T00:00:00.000Z';
  for (const [title, widgets] of Object.entries(chats)) {
    const tools = Object.entries(widgets).map(([name, content], at) => ({
      id: `call${at}`,
      name: 'show_widget',
      status: 'ok',
      widget: { v: 1, id: `w_${at}`, title: name, fallback: `${name} in words`, ...content },
    }));
    const text = tools.map(({ widget: { id } }) => widgetMarker(id)).join('\n\n');
    const messages = [
      { role: 'user', text: 'Show me', tools: [] },
      { role: 'assistant', text: `Here.\n\n${text}`, tools },
    ];
    const chat = { id: title, title, project: sandbox.path('home/garden'), created: time, updated: time, messages };
    sandbox.write({ 'home/garden/plan.txt': '', [`data/Library/.vibe/.ai/chats/${title}.json`]: JSON.stringify(chat) });
  }
  const app = await startApplication({ sandbox, language: 'en', ...options });
  await app.page.setViewportSize({ width: 1280, height: 900 });
  await openZarize(app.page);
  return app;
}
