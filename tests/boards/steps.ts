/*
 * Starts an application around one prepared chat and drives its board with real mouse and keyboard
 * input. `startWithResults` comes first: it writes the chat and the files it refers to into a
 * sandbox, shows that chat, and hands back the page that the other helpers take. Places on the
 * board are measured from the visible stage, so the board must be showing before anything is
 * pressed. What was saved is read straight from the library on disk, not from the page.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BoardDoc, BoardItem } from '@lumivane/core/ink';
import type { Locator, Page } from 'playwright-core';
import sharp from 'sharp';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { showChat } from '../side-pane/steps.ts';
import { openZarize } from '../zarize/steps.ts';

export const BOARD = 'Chat notes/sources/Garden-2026 · Whiteboard.inkcanvas';

export const stage = (page: Page): Locator => page.locator('.board-stage:visible');
export const items = (page: Page, kind: string): Locator => stage(page).locator(`[data-kind=${kind}]`);

export async function showGarden(page: Page): Promise<void> {
  await page.setViewportSize({ width: 1400, height: 860 });
  await openZarize(page);
  await showChat(page, 'Garden');
}

const renewed = renewedApplication(() => ({ language: 'en' }));

/** The application at a chat that has made a picture, a web page, a table and a widget. */
export async function startWithResults() {
  const widget = { id: 'w_1', title: 'Rain', spec: {}, fallback: 'It rains most in May.' };
  const shown = (id: string, record: object) => ({ id, name: 'widget', status: 'ok', widget: record });
  const messages = [
    { role: 'user', text: 'Plan it', tools: [] },
    {
      role: 'assistant',
      text: '![beds](beds.png)\n\nSee [the page](page.html) and [seeds](seeds.csv).',
      tools: [shown('a', widget)],
    },
    { role: 'assistant', text: 'More soon.', tools: [shown('b', { ...widget, fallback: 'It r', partial: true })] },
  ];
  const time = '2026-01-01T00:00:00.000Z';
  const chat = { id: 'Garden', title: 'Garden/2026', created: time, updated: time, messages };
  const beds = await sharp({ create: { width: 2000, height: 1000, channels: 3, background: '#2e8b57' } })
    .png()
    .toBuffer();
  // The chat gets its project here because `path` is known only once the sandbox exists. The path
  // under `answers` is the one returned as `exported`.
  const app = await renewed(({ path }) => ({
    files: {
      'data/Library/.vibe/.ai/chats/Garden.json': JSON.stringify({ ...chat, project: path('home/garden') }),
      'home/garden/beds.png': beds,
      'home/garden/page.html':
        '<body style="background:#ff00ff"><h1></h1><script>document.querySelector("h1").append("Ran")</script>',
      'home/garden/seeds.csv': 'rose,3\n',
      'home/garden/old/long.html': `<p>${'word '.repeat(120_000)}`,
    },
    answers: [path('home/board.png')],
  }));
  const { page, sandbox } = app;
  await showGarden(page);
  // Reads the disk anew on each call, so a test can poll it. Gives undefined as long as the file
  // does not exist.
  const stored = (path = BOARD): BoardDoc | undefined => {
    const file = join(sandbox.library, path);
    return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : undefined;
  };
  const storedItems = (): BoardItem[] => stored()?.items ?? [];
  return { app, page, exported: sandbox.path('home/board.png'), stored, storedItems };
}

type Place = [x: number, y: number];

/** Presses and releases the mouse at places counted from the board's top left corner. */
export async function drag(page: Page, [x, y]: Place, [toX, toY]: Place = [x, y]): Promise<void> {
  // The mouse counts from the window's corner, so the box is added: with the board at x 300, place
  // 40 becomes 340. Without a second place the target equals the start, which makes this a plain
  // click.
  const box = (await stage(page).boundingBox())!;
  await page.mouse.move(box.x + x, box.y + y);
  await page.mouse.down();
  await page.mouse.move(box.x + toX, box.y + toY, { steps: 4 });
  await page.mouse.up();
}

/**
 * The wait before typing matters: keys go to whatever has the focus, so text typed before the
 * editor has it would land on the board.
 */
export async function addNote(page: Page, at: Place, text: string): Promise<void> {
  await stage(page).press('n');
  await drag(page, at);
  await page.locator('.board-editor:focus').waitFor();
  await page.keyboard.type(text);
  await page.keyboard.press('Escape');
}
