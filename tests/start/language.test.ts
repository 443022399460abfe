/*
 * Checks which language the interface speaks, and when the English texts are requested. `open`
 * starts a page for a browser locale and returns it with a list that a listener fills with those
 * requests. The first two tests then open the settings by keyboard and take the dialog's title as
 * proof of the language. The last one does without `open`, whose route aborts the language
 * downloads.
 */
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { openPage } from '../harness/index.ts';

const texts = /\/english-[\w-]+\.js$/;

/** Opens the interface for a browser of this language, and notes what it loads of the English texts. */
async function open(locale: string, { chosen = '', fails = false } = {}) {
  const asked: string[] = [];
  const page = await openPage('application', {
    locale,
    async prepare(page) {
      await page.route('**/download/languages/**', (route) => route.abort());
      page.on('request', (request) => texts.test(request.url()) && asked.push(request.url()));
      // Runs before the page's own scripts, so the choice is stored when they start. It is stored
      // as JSON: `zh` becomes `"zh"`, with the quotes.
      if (chosen) await page.addInitScript((lang) => localStorage.setItem('kq:lang', JSON.stringify(lang)), chosen);
      if (fails) await page.route(texts, (route) => route.abort());
    },
  });
  await page.locator('.toolbar').waitFor();
  return { page, asked };
}

// A chosen language outweighs the browser's: `en-US` with `zh` stays Chinese and asks for nothing.
// `nl` and `fr` cannot be downloaded here, so both end in English after one request.
it.each([
  ['zh-CN', '', '设置', 0],
  ['en-US', 'zh', '设置', 0],
  ['nl', '', 'Settings', 1],
  ['zh-CN', 'fr', 'Settings', 1],
])('loads the English texts only where they are spoken (%s, %s)', async (locale, chosen, title, count) => {
  const { page, asked } = await open(locale, { chosen });
  await page.keyboard.press('Control+Comma');
  await page.getByRole('dialog', { name: title }).waitFor();
  expect(asked).toHaveLength(count);
  expect(await page.getByRole('alert').count()).toBe(0);
});

it('works on in Chinese when the English texts do not arrive, and gets them by a reload', async () => {
  const { page } = await open('en-US', { fails: true });
  const notice = page.getByRole('alert').filter({ hasText: 'The English texts could not be loaded.' });
  await notice.waitFor();
  await page.keyboard.press('Control+Comma');
  await page.getByRole('dialog', { name: '设置' }).waitFor();
  await page.keyboard.press('Escape');
  // Has to come before the click, or the reload would lose the texts again.
  await page.unroute(texts);
  await notice.getByRole('button', { name: 'Reload' }).click();
  await notice.waitFor({ state: 'detached' });
  await page.locator('.toolbar').waitFor();
  await page.keyboard.press('Control+Comma');
  await page.getByRole('dialog', { name: 'Settings' }).waitFor();
});

it('speaks the system’s language from the first start on, and another one as soon as it is chosen', async () => {
  const button = (lang: string) => {
    const file = new URL(`../../packages/core/src/i18n/packs/${lang}/shelf.json`, import.meta.url);
    return page.getByRole('button', { name: JSON.parse(readFileSync(file, 'utf8')).新建空集合 });
  };
  const page = await openPage('application', { locale: 'de-AT' });
  await button('de').waitFor();
  await page.keyboard.press('Control+Comma');
  await page.getByRole('button', { name: '日本語' }).click();
  await button('ja').waitFor();
  expect(await page.locator('html').getAttribute('lang')).toBe('ja');
});
