import { expect, it } from 'vitest';
import { openPage } from '../harness/index.ts';

const texts = /\/english(-[\w-]+\.js|\.ts)$/;

/** Opens the interface for a browser of this language, and notes what it loads of the English texts. */
async function open(name: string, locale: string, { chosen = '', fails = false } = {}) {
  const asked: string[] = [];
  const page = await openPage(name, {
    locale,
    async prepare(page) {
      page.on('request', (request) => texts.test(request.url()) && asked.push(request.url()));
      if (chosen) await page.addInitScript((lang) => localStorage.setItem('kq:lang', JSON.stringify(lang)), chosen);
      if (fails) await page.route(texts, (route) => route.abort());
    },
  });
  await page.locator('.toolbar').waitFor();
  return { page, asked };
}

it.each([
  ['application', 'zh-CN', '', '设置', 0],
  ['application', 'en-US', 'zh', '设置', 0],
  ['application', 'nl', '', 'Settings', 1],
  ['application', 'zh-CN', 'fr', 'Settings', 1],
  ['development', 'en-US', '', 'Settings', 1],
])('loads the English texts only where they are spoken (%s, %s, %s)', async (name, locale, chosen, title, count) => {
  const { page, asked } = await open(name, locale, { chosen });
  await page.keyboard.press('Control+Comma');
  await page.getByRole('dialog', { name: title }).waitFor();
  expect(asked).toHaveLength(count);
  expect(await page.getByRole('alert').count()).toBe(0);
});

it('works on in Chinese when the English texts do not arrive, and gets them by a reload', async () => {
  const { page } = await open('application', 'en-US', { fails: true });
  const notice = page.getByRole('alert').filter({ hasText: 'The English texts could not be loaded.' });
  await notice.waitFor();
  await page.keyboard.press('Control+Comma');
  await page.getByRole('dialog', { name: '设置' }).waitFor();
  await page.keyboard.press('Escape');
  await page.unroute(texts);
  await notice.getByRole('button', { name: 'Reload' }).click();
  await notice.waitFor({ state: 'detached' });
  await page.locator('.toolbar').waitFor();
  await page.keyboard.press('Control+Comma');
  await page.getByRole('dialog', { name: 'Settings' }).waitFor();
});
