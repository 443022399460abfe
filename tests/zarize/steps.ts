import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';

/** The message box of the only chat in a page or pane. */
export const composer = (place: Page | Locator): Locator => place.locator('.vibe-text');

/** The device's memory that these chats were given a level at which nobody is asked. Their files alone don't count. */
export const chosenHere = (perm: string, ...ids: string[]) => ({
  'data/chat-levels.json': JSON.stringify({
    levels: Object.fromEntries(ids.map((id) => [`.vibe::${id}`, perm])),
    earlier: [],
  }),
});

export async function openZarize(page: Page): Promise<void> {
  await page.locator('.mode-switch').getByRole('button', { name: 'Zarize' }).click();
  await composer(page).first().waitFor();
}

/** Types a message and presses a key; during a turn Enter queues it and Alt+Enter interjects. Phones have a button. */
export async function say(place: Page | Locator, text: string, key = 'Enter'): Promise<void> {
  await composer(place).fill(text);
  await sendWritten(place, key);
}

export async function sendWritten(place: Page | Locator, key = 'Enter'): Promise<void> {
  const isPhone = await composer(place).evaluate(() => document.documentElement.classList.contains('mobile'));
  if (isPhone && key === 'Enter') await place.getByRole('button', { name: /^发送$|^排队，/ }).click();
  else await composer(place).press(key);
}

/** Chooses the project in the system's dialog, whose answer the test has given at the start. */
export async function chooseFolder(page: Page): Promise<void> {
  await page.locator('.vibe-where .dial').first().click();
  await page.getByRole('menuitem', { name: /选择文件夹|Choose a folder/ }).click();
  await page.locator('.chat-group').first().waitFor();
}

/** Waits until the text shows in the thread and the turn has ended. */
export async function answered(place: Page | Locator, text: string): Promise<void> {
  await place.locator('.chat-thread').getByText(text).first().waitFor();
  await place.locator('.composer-go.stop').waitFor({ state: 'detached' });
}

/** Opens the library whose folder the test has given as the next answer, in English. */
export async function chooseLibrary(page: Page): Promise<void> {
  await page
    .getByRole('button', { name: /^Settings/ })
    .first()
    .click();
  await page.getByRole('button', { name: 'Library', exact: true }).last().click();
  await page.getByRole('button', { name: 'Choose another library folder…' }).click();
  await page.keyboard.press('Escape');
}

/** The file of the only chat in a library. */
export function chatIn(library: string): string {
  const folder = join(library, '.vibe/.ai/chats');
  const [name] = globSync('*.json', { cwd: folder });
  return name ? readFileSync(join(folder, name), 'utf8') : '';
}
