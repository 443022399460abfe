/*
 * Connects computers and phones over local ports and checks that bots can be used from another
 * device. The first test pairs two computers through a line that can be cut, so that requests meet
 * a broken connection and a host that dies. The second works a bot's browser from a laptop while a
 * phone is notified through a local relay, and the third answers a card in a phone's chat. Calls
 * go through ask, which takes a link id to reach the paired computer; that id exists only after
 * pairing with a code from newCode.
 */
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text as readText } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import type { InputEvent } from '@lumivane/core/bots';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { startFakeModel } from '../harness/fake-model.ts';
import { createSandbox, freePort, startApplication, step } from '../harness/index.ts';
import { createLine } from '../harness/line.ts';
import { openPhone } from '../harness/phone.ts';
import { SITE_HOSTS, startSite } from '../harness/site.ts';
import { pairedPhone, startForPhones, typeCode } from '../remote/steps.ts';

/** Asks the bots of this computer, or with a link those of another one. */
const ask = <Result>(page: Page, method: string, params?: unknown, link?: string): Promise<Result> =>
  page.evaluate(
    ([name, given, id]) => {
      // This function runs in the page and sees nothing of the test's variables, so method, params
      // and link come in as its argument. Without a link id the call goes to the page's own bots.
      const { bots, botLinks } = window.kq;
      return (id ? botLinks!.bridge(id as string) : bots).rpc(name as string, given) as Promise<Result>;
    },
    [method, params, link] as const,
  );

/** The address and code by which other devices reach this computer. */
const newCode = (page: Page): Promise<string> =>
  page.evaluate(async () => {
    // Remote access is switched on before the code is asked for; doing it again for a later code
    // does no harm to the tests.
    await window.kq.remote.set({ enabled: true });
    return (await window.kq.remote.newCode('approve')).code!;
  });

/**
 * The part of the host's snapshot that is read here: the cards that wait for an answer.
 */
interface Chat {
  pending: { card: { id: string; kind: string } }[];
}

it('two computers pair, and what one is asked the other answers, once', { timeout: 240_000 }, async () => {
  const model = await startFakeModel(({ last, tools }) => {
    if (tools.length === 0) return '{"decision":"ask"}';
    // "Write one" yields the command that appends "one" to log.txt. Text without such a word gives
    // an empty list, so line is undefined and the bot just says "All done".
    const [, line] = /Write (\w+)/.exec(last) ?? [];
    return line ? { tools: [{ name: 'bash', args: { command: `echo ${line} >> log.txt` } }] } : 'All done';
  });
  onTestFinished(model.close);
  const port = await freePort();
  const desk = createSandbox();
  // Both applications run on one machine, so each gets its own KQ_BOT_HWID. The restart later
  // needs the same values again.
  const atDesk = { ...model.env, KQ_BOT_HWID: 'desk', KQ_REMOTE_NO_LAN: '1' };
  const host = await startApplication({
    sandbox: desk,
    env: atDesk,
    files: { 'data/remote.json': JSON.stringify({ port, tunnel: false }) },
  });
  const laptop = await startApplication({ env: { KQ_BOT_HWID: 'laptop' } });
  const { config } = await ask<{ config: { botId: string; primaryChat: string; workspace: string } }>(
    host.page,
    'bots.create',
    { name: 'Ada' },
  );
  const { botId, primaryChat: chatId, workspace } = config;
  // Each approved command appends one line, so the whole text shows which ones ran, in what order
  // and how often.
  const log = () => readFileSync(`${workspace}/log.txt`, 'utf8');

  // The laptop is given this line's port instead of the host's, so its traffic passes through here
  // and can be cut and recorded.
  const line = await createLine(port);
  await step('pairs the computers', async () => {
    // First the host tries its own address, which must be refused. The laptop then pairs with a
    // new code.
    const itself = host.page.evaluate(
      ([address, code]) => window.kq.botLinks!.pair(address!, code!),
      [`127.0.0.1:${port}`, await newCode(host.page)],
    );
    await expect(itself).rejects.toThrow('这就是这台电脑');
    const code = await newCode(host.page);
    await laptop.page.getByRole('button', { name: '设置' }).first().click();
    await laptop.page.getByRole('dialog').getByRole('button', { name: 'Bot', exact: true }).click();
    await laptop.page.getByRole('button', { name: '连接…' }).click();
    await laptop.page.getByRole('textbox', { name: '地址' }).fill(`127.0.0.1:${line.port}`);
    await laptop.page.getByRole('textbox', { name: '配对码' }).fill(code);
    await laptop.page.getByRole('button', { name: '连接', exact: true }).click();
    await laptop.page.getByText('正连着 · 1 个 Bot').waitFor();
    await laptop.page.getByRole('combobox', { name: '这些设置属于' }).selectOption({ index: 1 });
    await laptop.page.getByRole('combobox', { name: 'Ada' }).selectOption({ label: '手动审核' });
    const settings = () => ask<{ permissions?: string }>(host.page, 'bots.config.get', { id: botId });
    // The choice was made on the laptop but is read at the host, which shows that it changed the
    // bot's settings there.
    await expect.poll(async () => (await settings()).permissions).toBe('ask');
    await laptop.page.keyboard.press('Escape');
  });
  const link = await laptop.page.evaluate(async () => (await window.kq.botLinks!.list())[0]!.id);
  // Polls until a card is pending and then reads its id once more, since expect.poll only checks a
  // value and does not hand it over.
  const cardOf = async () => {
    const found = async () => (await ask<Chat>(laptop.page, 'host.snapshot', undefined, link)).pending[0]?.card.id;
    await expect.poll(found, { timeout: 20_000 }).toBeTruthy();
    return (await found())!;
  };
  await step('asks the bot from the laptop', async () => {
    await laptop.page.getByRole('button', { name: 'Bot', exact: true }).first().click();
    await laptop.page.getByRole('button', { name: /Ada/ }).first().click();
    const composer = laptop.page.getByRole('textbox', { name: '消息' });
    await composer.fill('Write one');
    await composer.press('Enter');
    await laptop.page.getByRole('button', { name: '允许一次' }).first().waitFor();
  });
  // Fetched while the line still works, because the next step needs the id after the line has been
  // cut.
  const cardId = await cardOf();

  await step('answers over a broken line', async () => {
    // The line breaks before the answer has left.
    line.cut();
    // Not awaited, so that the line can be mended while the request is pending. The same call then
    // has to succeed without being made again by the test.
    const answer = ask(laptop.page, 'cards.answer', { cardId, choice: 'once' }, link);
    await sleep(3000);
    line.mend();
    expect(await answer).toMatchObject({ ok: true });
    // Exactly one line: the answer may have been tried several times but must count once.
    await expect.poll(log).toBe('one\n');
  });

  const again = await step('goes on after the other computer has died', async () => {
    // The computer dies with a request on its way.
    host.process.kill('SIGSTOP');
    // The host is frozen, not gone, so the request can leave while no reply can come. The catch is
    // attached at once and turns the failure into text, which keeps it from being an unhandled
    // rejection during the wait.
    const lost = ask(laptop.page, 'chat.send', { chatId, text: 'Write two' }, link).catch(String);
    await sleep(1000);
    host.process.kill('SIGKILL');
    const again = await host.restart({ env: atDesk });
    // The laptop cannot know whether the request was carried out before the host died, and the
    // error must say so instead of claiming a plain failure.
    expect(await lost).toContain('unsure: ');
    await ask(laptop.page, 'chat.send', { chatId, text: 'Write three' }, link);
    await ask(laptop.page, 'cards.answer', { cardId: await cardOf(), choice: 'once' }, link);
    // "two" is missing, so the unsure request was not repeated on its own after the restart, while
    // a new one works over the same link.
    await expect.poll(log).toBe('one\nthree\n');
    return again;
  });

  await step('removes the laptop', async () => {
    // Nobody who has listened learns the login; a computer that was removed is out at once.
    const { devices } = JSON.parse(readFileSync(desk.path('data/remote.json'), 'utf8'));
    // The laptop is the one device that has paired, so it is the first entry in the host's file.
    expect(line.record().includes(devices[0].rv)).toBe(false);
    await again.page.evaluate((id) => window.kq.remote.revoke(id), devices[0].id);
    await expect
      .poll(() => laptop.page.evaluate(async () => (await window.kq.botLinks!.list())[0]?.state.revoked))
      .toBe(true);
    expect(await ask(laptop.page, 'host.snapshot', undefined, link).catch(String)).toContain('revoked: ');
    // Being removed by the host leaves the entry in the laptop's list, marked as revoked. Only
    // forgetting it there clears the list.
    await laptop.page.evaluate((id) => window.kq.botLinks!.forget(id), link);
    expect(await laptop.page.evaluate(() => window.kq.botLinks!.list())).toEqual([]);
  });
});

it('a bot’s screen is watched, used and signed in from another computer, and a phone hears that it waits', {
  timeout: 240_000,
}, async () => {
  const site = await startSite({
    '/': '<title>Sign in</title><input type=password id=pw aria-label=Password style="width: 400px; height: 200px">',
  });
  // Remembers between requests that the page has just been read, because the result that comes
  // next does not say which step it belongs to.
  let hasRead = false;
  const model = await startFakeModel(({ last, tools }) => {
    if (tools.length === 0) return '{"decision":"allow"}';
    if (last.includes('Open')) return { tools: [{ name: 'browser_open', args: { url: site.url() } }] };
    const isNext = hasRead;
    // "Sign in now" sets the flag and asks for a read. The next request finds isNext true, clears
    // the flag and types into the field, and the one after that gets "Done".
    hasRead = last.includes('Sign in now');
    if (hasRead) return { tools: [{ name: 'browser_read', args: {} }] };
    // Takes the first number in square brackets from the page as read: "[7]" gives 7, which names
    // the password field to type into.
    const ref = Number(/\[(\d+)\]/.exec(last)?.[1]);
    return isNext ? { tools: [{ name: 'browser_type', args: { ref, text: 'x' } }] } : 'Done';
  });
  onTestFinished(model.close);
  const pushed: unknown[] = [];
  // Takes the place of the push service. Only what is posted to "/" is kept, and every other
  // request just gets an empty reply.
  const relay = createServer(async (request, response) => {
    const text = await readText(request);
    if (request.url === '/') pushed.push(JSON.parse(text));
    response.end();
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void relay.close());
  // Port 0 lets the system choose, so the address is known only once the server listens, and the
  // application needs it in its environment.
  await once(relay, 'listening');

  const port = await freePort();
  const { page } = await startApplication({
    language: 'en',
    env: {
      ...model.env,
      ...SITE_HOSTS,
      KQ_BOT_HWID: 'desk',
      KQ_REMOTE_NO_LAN: '1',
      KQ_RENDEZVOUS_URL: `http://127.0.0.1:${(relay.address() as AddressInfo).port}/`,
      KQ_BOT_PUSH_MS: '1000',
      KQ_BOT_FAKE_IDLE: '999',
    },
    files: { 'data/remote.json': JSON.stringify({ port, tunnel: false }) },
  });
  const { bot, config } = await ask<{ bot: { id: string }; config: { primaryChat: string } }>(page, 'bots.create', {
    name: 'Ada',
  });
  const chatId = config.primaryChat;
  const code = await newCode(page);
  const phone = await openPhone(port);
  await typeCode(phone, code);
  expect(await ask(phone, 'host.push', { on: true })).toMatchObject({
    on: true,
    link: expect.stringMatching(/^ntfy:.*jxp/),
  });

  const laptop = (await startApplication({ env: { KQ_BOT_HWID: 'laptop' } })).page;
  // The phone has used the first code, so the laptop pairs with one of its own.
  const link = await laptop.evaluate(
    async ([address, code]) => (await window.kq.botLinks!.pair(address!, code!)).id,
    [`127.0.0.1:${port}`, await newCode(page)],
  );
  await step('opens a page', async () => {
    await ask(laptop, 'host.hello', { proto: 1, client: { name: 'test', kind: 'client', caps: ['cards-v2'] } }, link);
    await ask(laptop, 'chat.send', { chatId, text: `Open ${site.url()}` }, link);
    // A request at the site proves that the bot's browser has loaded the page, which the next
    // steps look at and click in.
    await expect.poll(() => site.requests.length, { timeout: 30_000 }).toBeGreaterThan(0);
  });

  await step('shows the screen', async () => {
    const size = await laptop.evaluate(
      async ([id, botId]) => {
        // The listener is set before screen.watch is called, so the first frame cannot be missed.
        const bridge = window.kq.botLinks!.bridge(id!);
        const frame = new Promise<{ w: unknown; jpeg: Uint8Array }>((resolve) => {
          bridge.onFrame((shot) => resolve(shot as never));
        });
        await bridge.rpc('screen.watch', { botId, fps: 5, maxWidth: 640 });
        const { w, jpeg } = await frame;
        return [w, jpeg[0]];
      },
      [link, bot.id],
    );
    // The width is the maxWidth that was asked for, and 0xff is the byte with which JPEG data
    // begins.
    expect(size).toEqual([640, 0xff]);
  });

  await step('uses the screen', async () => {
    await ask(laptop, 'screen.take', { botId: bot.id }, link);
    // Gives a point 9 pixels inside the field as fractions of a page of 1280 by 800, so it does
    // not depend on the size of the picture. A field starting at x 311 gives 320 / 1280 = 0.25.
    const box = await site.run<{ x: number; y: number }>(
      '/',
      '(({ x, y }) => ({ x: (x + 9) / 1280, y: (y + 9) / 800 }))(pw.getBoundingClientRect())',
    );
    const use = (events: InputEvent[]) =>
      laptop.evaluate(([id, botId, all]) => window.kq.botLinks!.bridge(id).input(botId, all), [
        link,
        bot.id,
        events,
      ] as const);
    // Move, press and release at one point make a click that puts the focus into the field;
    // without it the typed text would have nowhere to go.
    await use((['move', 'down', 'up'] as const).map((kind) => ({ t: 'mouse', kind, ...box })));
    await use([{ t: 'text', text: 'typed by hand' }]);
    await expect.poll(() => site.run('/', 'pw.value')).toBe('typed by hand');
    // Gives the screen back before the next step sends the bot to work in it again.
    await ask(laptop, 'screen.release', { botId: bot.id }, link);
  });

  const card = await step('asks for the password', async () => {
    await ask(laptop, 'chat.send', { chatId, text: 'Sign in now' }, link);
    // Looks for the card by its kind, as the bot's attempt to type into a password field is what
    // makes the host ask for a secret.
    const secretCard = async () =>
      (await ask<Chat>(laptop, 'host.snapshot', undefined, link)).pending.find(({ card }) => card.kind === 'secret');
    await expect.poll(secretCard, { timeout: 30_000 }).toBeTruthy();
    return (await secretCard())!.card;
  });
  // The whole list is compared, so a second push or an extra field with details would fail.
  await step('tells the phone', async () => {
    // In its own language it says how many, and nothing of what or whose.
    await expect
      .poll(() => pushed)
      .toEqual([
        {
          topic: expect.stringMatching(/^jxp[\da-f]{32}$/),
          title: 'Lumivane',
          message: 'Lumivane：有 Bot 需要你',
          click: `${new URL(phone.url()).origin}/?open=${encodeURIComponent(`bots/${bot.id}/${chatId}`)}`,
        },
      ]);
    // The push carries a link to the bot's chat. Opening it on the phone must show the message
    // that led to the card.
    const [{ click }] = pushed as [{ click: string }];
    await phone.goto(click);
    await phone.getByText('Sign in now').waitFor();
  });
  await step('signs in', async () => {
    const filled = await laptop.evaluate(
      ([id, botId, cardId]) => window.kq.botLinks!.bridge(id!).secret(botId!, cardId!, 'hunter2'),
      [link, bot.id, card.id],
    );
    expect(filled).toEqual({ ok: true, filled: true });
    // The field still held "typed by hand" from before, so this exact value shows that the secret
    // replaced the text and was not added to it.
    expect(await site.run('/', 'pw.value')).toBe('hunter2');
  });
});

it('leaves a phone its list while a bot waits, and has the card answered in its chat', async () => {
  const model = await startFakeModel(({ last, tools }) => {
    if (tools.length === 0) return '{"decision":"ask"}';
    return last.includes('Write') ? { tools: [{ name: 'bash', args: { command: 'echo done' } }] } : 'All done';
  });
  onTestFinished(model.close);
  const { app, port } = await startForPhones({}, { env: model.env });
  const { config } = await ask<{ config: { primaryChat: string } }>(app.page, 'bots.create', { name: 'Ada' });
  const phone = await pairedPhone(app, port, 'approve');
  await ask(app.page, 'chat.send', { chatId: config.primaryChat, text: 'Write the log' });
  // The dialog on the computer proves that the card is waiting before the phone's behaviour is
  // judged.
  await app.page.getByRole('alertdialog', { name: 'Bot 等你确认' }).waitFor({ timeout: 30_000 });
  await phone.getByRole('button', { name: 'Bot', exact: true }).tap();
  const row = phone.getByRole('button', { name: /^Ada/ });
  // The list opens by itself once the phone knows that there are bots.
  const list = phone.getByRole('button', { name: 'Bot 列表' });
  // Either the bot's row or the button for the list may be visible, depending on whether the list
  // has opened. Only in the second case is a tap needed.
  await row.or(list).filter({ visible: true }).first().waitFor();
  if (await list.isVisible()) await list.tap();
  await row.waitFor();
  // Longer than a card takes to come up over the list.
  await sleep(4000);
  // count does not wait for anything, so it says something only because of the pause before it.
  expect(await phone.getByRole('alertdialog', { name: 'Bot 等你确认' }).count()).toBe(0);
  await row.tap();
  // The card is answered inside the chat, and "All done" shows that the bot went on after it.
  await phone.getByRole('button', { name: '允许一次' }).tap();
  await phone.getByText('All done').last().waitFor();
});
