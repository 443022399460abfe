/*
 * Checks that an owner can work a bot's browser by hand from the application's window. The
 * scripted model opens a page, asks for the owner once the page's title has come back, and goes on
 * when it hears that the work on the screen is done. The test clicks in the scaled picture of that
 * screen and reads the effect from the page itself.
 */
import { existsSync } from 'node:fs';
import { expect, it, onTestFinished } from 'vitest';
import { startFakeModel } from '../harness/fake-model.ts';
import { startApplication } from '../harness/index.ts';
import { SITE_HOSTS, startSite } from '../harness/site.ts';

it('its owner chooses from a list on the screen, and opens the page in a window', async () => {
  const site = await startSite({
    '/': '<title>Shop</title><select id=size style="display: block"><option>S<option>M<option>L</select>',
  });
  const model = await startFakeModel(({ last, tools }) => {
    if (tools.length === 0) return '{"decision":"ask"}';
    if (last.includes('done on the screen')) return 'Then I go on';
    // The title "Shop" is first seen in the result of the open call, so the first round opens the
    // page and the next one asks the owner.
    const [name, args] = last.includes('Shop')
      ? ['request_owner', { why: 'other', task: 'Choose a size' }]
      : ['open', { url: site.url() }];
    return { tools: [{ name: `browser_${name}`, args }] };
  });
  onTestFinished(model.close);
  const { page, sandbox } = await startApplication({ language: 'en', env: { ...model.env, ...SITE_HOSTS } });
  await page.evaluate(() => window.kq.bots.rpc('bots.create', { name: 'Ada' }));
  await page.getByRole('button', { name: 'Bot', exact: true }).first().click();
  await page.getByText('Ada').first().click();
  await page.getByRole('textbox', { name: 'Message' }).fill('Buy a shirt');
  // Nothing may exist under this path before the bot has received its first message.
  expect(existsSync(sandbox.path('data/partitions/bots'))).toBe(false);
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Take over', exact: true }).last().click();

  const hands = page.locator('.screen-hands');
  // Runs in the page, where an element's id is also a global name, so "size" there is the select.
  // The point lies 9 pixels in from its left edge.
  const size = (code: string) =>
    site.run<number[]>('/', `(({ x, y, height }) => [x + 9, ${code}])(size.getBoundingClientRect())`);
  async function click([x = 0, y = 0]: number[]) {
    // Points are in pixels of a page 1280 wide, while the picture can be narrower. Shown 640 wide,
    // the scale is 0.5 and a point at 100 is clicked at 50.
    const scale = (await hands.boundingBox())!.width / 1280;
    await hands.click({ position: { x: x * scale, y: y * scale } });
  }
  await click(await size('y + height / 2'));
  await expect.poll(() => site.run('/', 'size.matches(":open")'), { timeout: 20_000 }).toBe(true);
  // The open list hangs below the select, and 36 pixels under its lower edge lies the second
  // option, M.
  await click(await size('y + height + 36'));
  await expect.poll(() => site.run('/', 'size.value'), { timeout: 20_000 }).toBe('M');

  await page.getByRole('button', { name: 'Open in window' }).last().click();
  const opened = page.getByRole('dialog', { name: 'The bot’s page' });
  // The bot's own visit is the first request for the page, and the window's is the second.
  await expect.poll(() => site.requests.filter((path) => path === 'site.test/').length, { timeout: 20_000 }).toBe(2);
  await opened.getByRole('button', { name: 'Close' }).click();
  await page.getByText('Then I go on').last().waitFor();
}, 120_000);
