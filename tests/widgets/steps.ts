/*
 * Gives the widget tests their starting point: it writes chats as JSON files where the application
 * looks for them, starts it on those files and finds chats and widgets by title. A title therefore
 * serves as file name, chat id and search text at once.
 */
import { widgetMarker } from '@lumivane/ai/widgets';
import type { Locator, Page } from 'playwright-core';
import { type ApplicationOptions, createSandbox, type Sandbox, startApplication } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { openZarize } from '../zarize/steps.ts';

/**
 * The heading is matched by substring, so one title in a chat should not contain another.
 */
export const widget = (page: Page, title: string): Locator =>
  page.locator('.chat-thread .gw', { has: page.getByRole('heading', { name: title }) });

export async function openChat(page: Page, title: string): Promise<void> {
  await page.locator('.vibe-row-open', { hasText: title }).click();
  // The click alone does not prove that the chat is open; the row's 'on' class does.
  await page.locator('.vibe-row.on', { hasText: title }).waitFor();
}

const renewed = renewedApplication(() => ({ language: 'en' }));

/**
 * The application with saved chats, given by title; each holds one answer of these widgets, also given by title. With
 * options it is one of its own.
 */
export async function startWithWidgets(chats: Record<string, Record<string, object>>, options?: ApplicationOptions) {
  const time = '2026-01-01T00:00:00.000Z';
  const chatWith = (title: string, widgets: Record<string, object>, project: string) => {
    const tools = Object.entries(widgets).map(([name, content], at) => ({
      id: `call${at}`,
      name: 'show_widget',
      status: 'ok',
      widget: { v: 1, id: `w_${at}`, title: name, fallback: `${name} in words`, ...content },
    }));
    // The text refers to the widgets by the ids w_0, w_1 and so on that the tools carry, so both
    // must come from the same list.
    const text = tools.map(({ widget: { id } }) => widgetMarker(id)).join('\n\n');
    const messages = [
      { role: 'user', text: 'Show me', tools: [] },
      { role: 'assistant', text: `Here.\n\n${text}`, tools },
    ];
    return JSON.stringify({ id: title, title, project, created: time, updated: time, messages });
  };
  const begin = ({ path }: Sandbox) => ({
    files: {
      'home/garden/plan.txt': '',
      ...Object.fromEntries(
        Object.entries(chats).map(([title, widgets]) => [
          `data/Library/.vibe/.ai/chats/${title}.json`,
          chatWith(title, widgets, path('home/garden')),
        ]),
      ),
    },
  });
  // The sandbox has to exist first, because the chats contain its path. begin is spread last, so
  // its files replace any given in the options.
  const sandbox = options && createSandbox();
  const app = sandbox
    ? await startApplication({ sandbox, language: 'en', ...options, ...begin(sandbox) })
    : await renewed(begin);
  const { page } = app;
  await page.setViewportSize({ width: 1280, height: 900 });
  await openZarize(page);
  return app;
}
