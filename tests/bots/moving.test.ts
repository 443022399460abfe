/*
 * Moves one bot between two running applications, `desk` and `lap`, which sync with the same
 * server. The steps build on each other: the chat, the memory and the routine made at the start
 * are what later steps look for on the other side, and the bot goes to `lap`, back to `desk` and
 * to `lap` again. Automatic sync is off, so the order of the `sync` calls decides what each side
 * knows.
 */
import type { BotListEntry, BotMethod, BotRequests, HostSnapshot } from '@lumivane/core/bots';
import { expect, it, onTestFinished } from 'vitest';
import { startFakeModel } from '../harness/fake-model.ts';
import { type Application, freePort, startApplication, step } from '../harness/index.ts';
import { startDav } from '../harness/webdav.ts';

/**
 * The method's name picks the types of the parameters and the result. Name and parameters go in as
 * arguments, since a function run in the page can't see the variables of the test.
 */
const ask = <Method extends BotMethod>(
  { page }: Application,
  method: Method,
  params?: Parameters<BotRequests[Method]>[0],
): Promise<ReturnType<BotRequests[Method]>> =>
  page.evaluate(([name, given]) => window.kq.bots.rpc(name as string, given) as Promise<never>, [
    method,
    params,
  ] as const);

/**
 * The side with the change has to sync first and the side that should see it after; the other way
 * round, the second would still lack it when it is looked at.
 */
const sync = ({ page }: Application) => page.evaluate(() => window.kq.sync.now());
const open = async ({ page }: Application, name: string) => {
  await page.getByRole('button', { name: 'Bot', exact: true }).first().click();
  await page
    .getByRole('button', { name: new RegExp(name) })
    .first()
    .click();
};

it('a bot moves to another computer through the synced library, and back', { timeout: 300_000 }, async (context) => {
  await using server = await startDav(context);
  // Both applications share this model. "More tea" holds "tea" as well, so it gets the same answer
  // as the first message.
  const model = await startFakeModel(({ last }) => (last.includes('tea') ? 'Green tea it is' : 'All done'));
  onTestFinished(model.close);
  const port = await freePort();
  // Both run on one machine, so each is given a name of its own. Only `desk` gets the port in its
  // settings, for it is the one that `lap` connects to when they are paired.
  const start = async (name: string) => {
    const application = await startApplication({
      language: 'en',
      env: { ...model.env, KQ_BOT_HWID: name, KQ_REMOTE_NO_LAN: '1' },
      files: name === 'desk' ? { 'data/remote.json': JSON.stringify({ port, tunnel: false }) } : {},
    });
    // `auto` stands after the spread and so wins over whatever the server's settings say.
    await application.page.evaluate(
      (settings) => window.kq.sync.configure({ ...settings, auto: false }),
      server.settings,
    );
    return application;
  };
  const desk = await start('desk');
  // The restart after the kill puts a new application in its place, which is why the helpers take
  // the application as a parameter.
  let lap = await start('lap');

  const { bot, config } = (await ask(desk, 'bots.create', {
    name: 'Ada',
    instructions: 'Look after me',
  })) as BotListEntry;
  const chatId = config!.primaryChat!;
  await ask(desk, 'chat.send', { chatId, text: 'I like tea' });
  // Events without a text are dropped, so the lengths checked below count only what was said.
  const linesOf = async (application: Application) =>
    (await ask(application, 'chats.tail', { chatId })).events.flatMap((line) => ('text' in line ? line.text : []));
  await step('teaches the bot and syncs', async () => {
    // Were the sync to run before the answer is there, the chat could reach `lap` without it.
    await expect.poll(() => linesOf(desk), { timeout: 20_000 }).toContain('Green tea it is');
    await ask(desk, 'memory.put', {
      botId: bot.id,
      entries: [{ tier: 'core', text: 'Likes tea', at: '', by: 'owner' }],
    });
    const spec = { kind: 'daily', time: '03:00' } as const;
    await ask(desk, 'routines.create', { botId: bot.id, name: 'Mail', prompt: 'Read my mail', spec });
    await sync(desk);
    await sync(lap);
    await open(lap, 'Ada');
    await lap.page.getByText(/“Ada” runs on/).waitFor();
  });

  // Leaves the bot with no computer. The code is read while its dialog is still open and goes to
  // the caller directly, while the closing sync tells the other side that the bot can be taken.
  const give = async (from: Application): Promise<string> => {
    await open(from, 'Ada');
    await from.page.getByRole('button', { name: /Ada/ }).first().click({ button: 'right' });
    await from.page.getByRole('menuitem', { name: 'Hand over to another computer…' }).click();
    await from.page.getByRole('button', { name: 'Hand over', exact: true }).click();
    const code = await from.page.locator('output.bot-code').innerText();
    await from.page.getByRole('button', { name: 'Done' }).click();
    await from.page.getByText('no computer has taken it yet').waitFor();
    await sync(from);
    return code;
  };
  // Syncs first to learn of the offer and last to let the giver know that it was taken. The
  // message box in between shows that the bot can be used here.
  const take = async (to: Application, code: string) => {
    await sync(to);
    await open(to, 'Ada');
    await to.page.getByRole('button', { name: 'Take over here' }).click();
    await to.page.getByRole('textbox', { name: 'Code' }).fill(code);
    await to.page.getByRole('button', { name: 'Take over', exact: true }).click();
    await to.page.getByRole('textbox', { name: 'Message' }).waitFor();
    await sync(to);
  };
  const entryOn = async (application: Application) =>
    ((await ask(application, 'host.snapshot')) as HostSnapshot).bots.find((entry) => entry.bot.id === bot.id);

  await step('hands it over', async () => {
    const code = await give(desk);
    // Killed before it has taken the bot, which nobody runs then.
    lap.process.kill('SIGKILL');
    // The name is passed again, so that the bot is taken by the same computer that was killed.
    lap = await lap.restart({ env: { ...model.env, KQ_BOT_HWID: 'lap' }, language: 'en' });
    expect(await entryOn(desk)).toMatchObject({ mine: false, handover: 'given' });
    await take(lap, code);
    await sync(desk);
    // A missing entry would give `undefined` too; the `false` expected on the next line shows that
    // `desk` still lists the bot.
    await expect.poll(async () => (await entryOn(desk))?.handover).toBeUndefined();
    expect([(await entryOn(desk))?.mine, (await entryOn(lap))?.mine]).toEqual([false, true]);
    expect(await linesOf(lap)).toEqual(['I like tea', 'Green tea it is']);
    expect(await ask(lap, 'routines.list')).toMatchObject([{ name: 'Mail', enabled: true }]);
    expect(await ask(lap, 'memory.get', { botId: bot.id })).toMatchObject({ entries: [{ text: 'Likes tea' }] });
    await ask(lap, 'chat.send', { chatId, text: 'More tea' });
    // Four are the two lines that came over, "More tea" and its answer.
    await expect.poll(async () => (await linesOf(lap)).length, { timeout: 20_000 }).toBe(4);
  });

  await step('takes it back', async () => {
    // The inner call ends first, with its sync, so the offer is out before `desk` looks for it.
    await take(desk, await give(lap));
    expect(await linesOf(desk)).toEqual(['I like tea', 'Green tea it is', 'More tea', 'Green tea it is']);
    expect(await ask(desk, 'routines.list')).toHaveLength(1);
    await sync(lap);
    await expect.poll(async () => [(await entryOn(desk))?.mine, (await entryOn(lap))?.mine]).toEqual([true, false]);
  });

  await step('pairs the computers and moves it at once', async () => {
    // Once they are paired it goes at once, and the sync only has to hear of it.
    const pairing = await desk.page.evaluate(async () => {
      // Remote access is switched on before a code is asked for, and the code made on `desk` is
      // then used on `lap`.
      await window.kq.remote.set({ enabled: true });
      return (await window.kq.remote.newCode('approve')).code!;
    });
    await lap.page.evaluate(([at, by]) => window.kq.botLinks!.pair(at!, by!), [`127.0.0.1:${port}`, pairing]);
    await lap.page.getByRole('region', { name: /On “/ }).waitFor();
    // Until it is reached there, its row names its computer too.
    await lap.page.locator('.bot-row .chat-tag').waitFor({ state: 'detached' });
    await lap.page.getByRole('button', { name: /Ada/ }).first().click({ button: 'right' });
    await lap.page.getByRole('menuitem', { name: 'Move to this computer' }).click();
    await lap.page.getByText('“Ada” has moved').waitFor();
    // Nothing is synced or polled here: both sides must agree as soon as the notice shows.
    expect([(await entryOn(desk))?.mine, (await entryOn(lap))?.mine]).toEqual([false, true]);
    expect(await linesOf(lap)).toHaveLength(4);
  });
});
