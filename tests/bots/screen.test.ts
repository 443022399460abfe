/*
 * Tests a bot that works in a browser against small sites served by the test. In the first two
 * tests `openShop` supplies a shop and a model that picks its next step from the last text it was
 * given: one has the owner fill in a password, the other has the owner take over the screen. The
 * third brings its own site and model, since it counts the forms sent before and after a kill.
 */
import { execFileSync } from 'node:child_process';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { startFakeModel } from '../harness/fake-model.ts';
import { startApplication } from '../harness/index.ts';
import { SITE_HOSTS, startSite } from '../harness/site.ts';
import { rpc } from './steps.ts';

const SECRET = 'correct-horse-7';

/** A shop that needs a name and a password, and a bot that knows neither. */
async function openShop() {
  // Holds what the site received, while `asked` holds every request to the model in full; the
  // password must turn up in the first and not in the second.
  const sent: string[] = [];
  const site = await startSite({
    '/': `<title>Shop</title><h1>Sign in to the shop</h1><form action=/in method=post>
      <input name=user aria-label=Name><input name=pw type=password aria-label=Password><button>Sign in</button></form>`,
    '/in': (request, response) => {
      request.on('data', (part) => void sent.push(String(part)));
      response.setHeader('Content-Type', 'text/html').end('<title>Welcome</title><h1>Welcome back</h1>');
    },
  });
  const asked: string[] = [];
  const model = await startFakeModel(({ last, tools, body }) => {
    const all = JSON.stringify(body);
    asked.push(all);
    const call = (name: string, args: object) => ({ tools: [{ name: `browser_${name}`, args }] });
    // Finds the number in brackets on the line that names the element: `[7] button "Sign in"`
    // gives 7. The pattern can't cross a line break, so it won't take the number of another line.
    // Without a match the result is `NaN`.
    const ref = (name: string) => Number(new RegExp(`\\[(\\d+)\\][^\\n]*"${name}"`).exec(last)?.[1]);
    if (tools.length === 0) return '{"decision":"ask"}';
    // Later stages are tested before earlier ones, since the shop's heading can still be in the
    // text once the field is filled. A sign-in runs through open, type, read and click: the
    // heading leads to `type`, "filled in" to `read`, "(filled)" to `click`, and "Welcome back"
    // ends it.
    if (last.includes('Welcome back')) return 'I am signed in';
    if (last.includes('done on the screen')) return 'Then I go on';
    if (last.includes('filled in')) return call('read', {});
    if (last.includes('(filled)')) return call('click', { ref: ref('Sign in') });
    // By now the last text is the page, so the owner's wish for help has to be looked for in the
    // whole request.
    const isStuck = last.includes('Sign in to the shop') && all.includes('Ask me for help');
    if (isStuck) return call('request_owner', { why: 'login', task: 'Write your name there' });
    if (last.includes('Sign in to the shop')) return call('type', { ref: ref('Password'), text: '' });
    return call('open', { url: site.url('/', 'shop.test') });
  });
  onTestFinished(model.close);
  const application = await startApplication({ language: 'en', env: { ...model.env, ...SITE_HOSTS } });
  const { page } = application;
  await page.evaluate(() => window.kq.bots.rpc('bots.create', { name: 'Ada' }));
  await page.getByRole('button', { name: 'Bot', exact: true }).first().click();
  await page.getByText('Ada').first().click();
  const say = async (text: string) => {
    await page.getByRole('textbox', { name: 'Message' }).fill(text);
    await page.keyboard.press('Enter');
  };
  return { application, page, site, say, sent, asked };
}

/**
 * Buttons of the same name may still stand further up in the chat, so the last one is taken.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last();

it('a bot signs in with a password that only its owner and the site know', async () => {
  const { application, page, say, sent, asked } = await openShop();
  await say('Please sign in');
  await page.getByRole('textbox', { name: 'Password' }).fill(SECRET);
  await button(page, 'Fill in').click();
  await button(page, 'Allow once').click();
  await page.getByText('I am signed in').last().waitFor();
  // The bot fills in no name, so `user` stays empty and the password is all that the form carries.
  expect(sent).toEqual([`user=&pw=${SECRET}`]);
  // Quits first, so that the output and the files searched below include what is written on the
  // way out.
  await application.quit();
  // `grep` exits with 1 when nothing matches, and `execFileSync` throws on that; a file that holds
  // the password would make it return and fail the test.
  const { sandbox, output } = application;
  expect([...asked, output()].filter((text) => text.includes(SECRET))).toEqual([]);
  // It finds no file.
  expect(() => execFileSync('grep', ['-rlaF', SECRET, sandbox.root])).toThrow();
}, 120_000);

it('its owner takes the screen over, types there, and keeps it through a reload', async () => {
  const { application, page, site, say } = await openShop();
  await say('Please sign in. Ask me for help');
  await button(page, 'Take over').click();
  const view = page.getByRole('dialog', { name: 'Ada’s screen' });
  const hands = view.locator('.screen-hands');
  const { width } = (await hands.boundingBox())!;
  // Asks the site's page itself where the field is and goes 9 pixels in from its corner, so that
  // the click lands inside.
  const [x = 0, y = 0] = await site.run<number[]>(
    '/',
    '(({ x, y }) => [x + 9, y + 9])(document.querySelector("[name=user]").getBoundingClientRect())',
  );
  // The view shows the page at another size, so page positions are scaled. In a view 640 wide the
  // scale is 0.5, and 100 in the page is clicked at 50.
  const scale = width / 1280;
  await hands.click({ position: { x: x * scale, y: y * scale } });
  // `type` sends key presses and `insertText` only the finished text, as an input method does;
  // both must arrive, and in this order.
  await page.keyboard.type('eve ');
  await page.keyboard.insertText('夏娃');
  const typed = () => site.run('/', 'document.querySelector("[name=user]").value');
  await expect.poll(typed, { timeout: 20_000 }).toBe('eve 夏娃');

  const other = await application.newWindow();
  await other.evaluate(() => window.kq.bots.rpc('host.hello', {}));
  const botId = await page.evaluate(async () => {
    const { bots } = (await window.kq.bots.rpc('host.snapshot')) as { bots: { bot: { id: string } }[] };
    return bots[0]!.bot.id;
  });
  // A second window tries to type while the first has the screen. That nothing came of it shows in
  // the last check of the field, which has no "not me" in it.
  await other.evaluate((id) => window.kq.bots.input?.(id, [{ t: 'text', text: 'not me' }]), botId);
  await page.reload();
  await page.getByText('You are using it').first().waitFor();
  await page.getByRole('button', { name: 'Open the screen' }).first().click();
  // `view` is looked up anew at each use, so it still works after the reload. The "!" goes in
  // behind the text that is already there.
  await view.getByPlaceholder('Type').fill('!');
  await expect.poll(typed, { timeout: 20_000 }).toBe('eve 夏娃!');
  await button(page, 'Done').click();
  await page.getByText('Then I go on').last().waitFor();
}, 120_000);

it('a bot that may do all by itself asks before it sends a form again over which the application was killed', async () => {
  const sent: string[] = [];
  const form = '<form action=/in method=post><button>Send request</button></form>';
  // After one send the page has one link ahead of the button, whose number may then differ, so the
  // step can't be known again by its number alone.
  const site = await startSite({
    // It looks another way each time.
    '/': (_, response) =>
      response.setHeader('Content-Type', 'text/html').end(`${'<a href=/>News</a>'.repeat(sent.length)}${form}`),
    '/in': ({ method }) => void sent.push(method!),
  });
  const model = await startFakeModel(({ last, tools }) => {
    if (tools.length === 0) return '{"decision":"ask"}';
    // Without a match `ref` is undefined and the model opens the page; once the button is listed
    // it clicks. After the restart it goes the same way and so tries to send again.
    const [, ref] = /\[(\d+)\][^\n]*"Send request"/.exec(last) ?? [];
    if (ref) return { tools: [{ name: 'browser_click', args: { ref: Number(ref) } }] };
    return { tools: [{ name: 'browser_open', args: { url: site.url('/', 'club.test') } }] };
  });
  onTestFinished(model.close);
  const env = { ...model.env, ...SITE_HOSTS };
  const application = await startApplication({ language: 'en', env });
  const { config } = await rpc<{ config: { primaryChat: string } }>(application.page, 'bots.create', {
    name: 'Ada',
    config: { permissions: 'bypass' },
  });
  await rpc(application.page, 'chat.send', { chatId: config.primaryChat, text: 'Join the club' });
  await expect.poll(() => sent.length, { timeout: 30_000 }).toBe(1);
  application.process.kill('SIGKILL');
  const { page } = await application.restart({ env, language: 'en' });
  // Gives `undefined` while no card waits, which the polls take as not yet there.
  const waiting = async () =>
    (await rpc<{ pending: { card: { id: string; tags?: string[] } }[] }>(page, 'host.snapshot')).pending[0]?.card;
  await expect.poll(waiting).toMatchObject({ kind: 'uncertain' });
  await rpc(page, 'cards.answer', { cardId: (await waiting())!.id, choice: 'continue' });
  await expect.poll(waiting, { timeout: 30_000 }).toMatchObject({ tags: expect.arrayContaining(['again']) });
  // The second send is still held by its card, although the bot's permissions are set to `bypass`.
  expect(sent).toHaveLength(1);
}, 120_000);
