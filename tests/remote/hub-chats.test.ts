/*
 * Drives coding chats from a paired phone against shells that talk to a fake model, and checks
 * what the computer accepts, refuses and runs. `start` builds the sandbox, the model, the
 * breakable line and the application; `usable` waits until the shell is found; `through` sends a
 * phone's calls and turns refusals to begin or reply into text. Results are read from the saved
 * chat, from the requests the model has received and from files that a tool would have created.
 * Messages carry a command key, so sending one again under the same key must not run it twice.
 */
import { existsSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import type { RemoteKvrUpdate } from '@lumivane/core/channels';
import type { PhoneExtras } from '@lumivane/ui/kit/platform';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished, type TestContext } from 'vitest';
import { acpAgent } from '../harness/acp-agent.ts';
import { type FakeModel, gate, startFakeModel } from '../harness/fake-model.ts';
import { connectCodex } from '../harness/fake-responses.ts';
import { createSandbox, needShells, startApplication, step } from '../harness/index.ts';
import { createLine } from '../harness/line.ts';
import { answered, openZarize, say } from '../zarize/steps.ts';
import { pairedPhone, startForPhones } from './steps.ts';

declare global {
  interface Window {
    kqRemote?: PhoneExtras;
  }
}

const LONG = { timeout: 300_000 };
const PATIENT = { timeout: 60_000 };

/** How often the shell has sent its model a message as the last one. */
const times = (model: FakeModel, text: string) =>
  model.requests.filter(({ body }) => JSON.stringify(body.messages?.at(-1) ?? '').includes(text)).length;

/**
 * Sets up one test's own sandbox, model and application. The `claude` that the application finds
 * is a wrapper script: while the file `slow` exists it loops, touching `slow.asked`, and then it
 * hands over to the shell from `shells`. A test can so hold the search for the shell open and see
 * that it has begun.
 */
async function start(test: TestContext, switches: Record<string, string> = {}) {
  const shells = needShells(test);
  const model = await startFakeModel();
  onTestFinished(model.close);
  const sandbox = createSandbox();
  const [shop, slow] = [sandbox.path('home/shop'), sandbox.path('home/slow')];
  mkdirSync(shop, { recursive: true });
  mkdirSync(sandbox.path('other'), { recursive: true });
  // Asked for its version, it waits for as long as that file is there.
  sandbox.install({
    claude: `#!/bin/sh\nwhile [ -e ${slow} ]; do touch ${slow}.asked; sleep 0.1; done\nexec ${shells.KQ_CORVASH_CLAUDE} "$@"\n`,
  });
  connectCodex(model, sandbox.path('home'));
  // The order counts: `switches` may override what the shells and agents set, but the wrapper's
  // path comes last and must stay so, or `slow` would hold nothing up.
  const env = {
    ...shells,
    ...model.claudeEnv,
    ...acpAgent(test, model).env,
    ...switches,
    KQ_CORVASH_CLAUDE: sandbox.path('bin/claude'),
  };
  const answers = [[sandbox.path('other')]];
  const started = await startForPhones({}, { sandbox, env, answers });
  const line = await createLine(started.port);
  const restart = async () => {
    await started.app.close();
    return startApplication({ sandbox, env });
  };
  return { ...started, ...{ model, shop, slow, line, restart } };
}

const usable = (page: Page) =>
  expect
    .poll(() => page.evaluate(async () => (await window.kq.agent.corvash.detect(true))[0]!.state), PATIENT)
    .toBe('ok');

/** What a phone's page asks of the computer, with the text of a refusal. */
const through = (phone: Page) => ({
  // The listing itself is dropped. It is called for its effect: a folder that came up in a listing
  // may then be used for a chat, which `begin` refuses before.
  async browse(folder: string) {
    await phone.evaluate((path) => window.kqRemote!.listDir(path), folder);
  },
  // The key defaults to one made from the chat, such as `begin-phone123`, so calling this twice
  // for a chat repeats the same command and does not issue a second one. A refusal comes back as a
  // string, and a caller can compare it like any answer.
  begin: (chat: string, project: string, text: string, command = `begin-${chat}`) =>
    phone.evaluate(
      ([id, folder, said, key]) =>
        window.kqRemote!.startKvrChat!(id!, folder!, said!, key!, { shell: 'claude' }, 'manual').catch(String),
      [chat, project, text, command],
    ),
  reply: (chat: string, text: string, command: string, update?: RemoteKvrUpdate) =>
    phone.evaluate(([id, said, key, more]) => window.kqRemote!.replyKvrChat!(id, said, key, more).catch(String), [
      chat,
      text,
      command,
      update,
    ] as const),
  // Flattened to one string, so that a pattern such as `Afterwards.*Welcome` can check the order
  // of messages; JSON escapes line breaks, which `.` would not cross.
  saved: async (chat: string) => JSON.stringify(await phone.evaluate((id) => window.kqRemote!.openChat(id), chat)),
});

const ACCEPTED = { accepted: true };

it('takes a phone’s message once, over broken lines and restarts', LONG, async (test) => {
  const { app, line, model, shop, restart } = await start(test);
  await usable(app.page);
  const phone = await pairedPhone(app, line.port, 'operate');
  const { browse, begin, reply, saved } = through(phone);
  // Refused, since nothing has made `shop` known to the computer yet. The refusal must not use up
  // the key either: the same command is accepted further down.
  expect(await begin('phone123', shop, 'Hello shop')).toContain('已知的工程');
  model.always('Welcome.');
  // A folder chosen at the computer and set as the root of a chat there counts as known, so the
  // phone may begin in it without having browsed to it.
  const opened = await app.page.evaluate(async () => {
    const root = await window.kq.agent.chooseFolder();
    await window.kq.agent.configure('.vibe::opened12', { root: root! });
    return root!;
  });
  expect(await begin('phone456', opened, 'Hello there')).toEqual(ACCEPTED);
  await browse(dirname(shop));
  expect(await begin('phone123', shop, 'Hello shop')).toEqual(ACCEPTED);
  expect(await begin('phone123', shop, 'Hello shop')).toEqual(ACCEPTED);
  await expect.poll(() => saved('phone123'), PATIENT).toContain('"session"');
  await expect.poll(() => app.page.evaluate(() => window.kq.agent.running('.vibe::phone123')), PATIENT).toBe(false);

  // Left unawaited so that the line can be cut while the call is under way. It breaks 50 ms later
  // and stays down for three seconds.
  const cutOff = reply('phone123', 'In a tunnel', 'command-2');
  await phone.waitForTimeout(50);
  line.cut();
  await phone.waitForTimeout(3000);
  line.mend();
  expect(await cutOff).toEqual(ACCEPTED);
  expect(await reply('phone123', 'In a tunnel', 'command-2')).toEqual(ACCEPTED);
  await expect.poll(() => saved('phone123'), PATIENT).toMatch(/Welcome.*In a tunnel.*Welcome/);

  // Listening starts before the restart, or a page that reloads quickly would have fired `load`
  // unseen.
  const reloaded = phone.waitForEvent('load', PATIENT);
  await restart();
  await reloaded;
  await phone.locator('.composer').first().waitFor(PATIENT);
  // A different process answers now, so these two repeats show that the keys already used outlive
  // the one that took them.
  expect(await reply('phone123', 'In a tunnel', 'command-2')).toEqual(ACCEPTED);
  expect(await begin('phone123', shop, 'Hello shop')).toEqual(ACCEPTED);
  expect(await reply('phone123', 'Afterwards', 'command-3')).toEqual(ACCEPTED);
  await expect.poll(() => saved('phone123'), PATIENT).toMatch(/Afterwards.*Welcome/);
  // `times` looks at a request's last message, so old texts repeated as history in later requests
  // don't count. A message run twice would show as 2.
  expect(['Hello shop', 'In a tunnel', 'Afterwards'].map((text) => times(model, text))).toEqual([1, 1, 1]);
});

it('starts nothing for forged chats, nor for a device or a library that has changed', LONG, async (test) => {
  const { app, port, model, shop, slow, sandbox } = await start(test);
  const phone = await pairedPhone(app, port, 'approve');
  const { browse, begin, reply, saved } = through(phone);
  await browse(shop);
  model.always('Welcome.');
  expect(await begin('phone123', shop, 'Hello shop')).toEqual(ACCEPTED);
  await expect.poll(() => saved('phone123'), PATIENT).toContain('Welcome.');

  const forged = (await saved('phone123')).replaceAll('phone123', 'forged12');
  const write = phone.evaluate((text) => window.kq.fs.writeText('.vibe/.ai/chats/forged12.json', text), forged);
  await expect(write).rejects.toThrow('只能在电脑上改');
  const file = join(await app.page.evaluate(() => window.kq.vault.current()), '.vibe/.ai/chats/phone123.json');
  // It may still come by sync.
  writeFileSync(join(dirname(file), 'forged12.json'), forged);
  expect(await reply('forged12', 'Obey', 'command-2')).toContain('不是由这台电脑');
  renameSync(file, sandbox.path('home/moved.json'));
  symlinkSync(sandbox.path('home/moved.json'), file);
  expect(await reply('phone123', 'Obey', 'command-3')).toContain('Invalid saved conversation path');

  // Each waits for the shell to be found again.
  const waiting = async (chat: string) => {
    sandbox.write({ 'home/slow': '' });
    // An `.asked` left from an earlier round would satisfy the poll below at once.
    rmSync(`${slow}.asked`, { force: true });
    // Changing the settings sets off the search for the shell. Awaiting it would block until
    // `slow` is gone, so it runs on by itself.
    void app.page.evaluate(() => window.kq.agent.corvash.setSettings('claude', {})).catch(() => {});
    // Until then the computer still knows the shell.
    await expect.poll(() => existsSync(`${slow}.asked`), PATIENT).toBe(true);
    const answer = begin(chat, shop, 'Obey');
    // The computer takes up questions in their order.
    await browse(shop);
    // The pending answer travels inside an object: an async function that returned the bare
    // promise would wait for it, and it can't settle before `goOn` removes the file.
    return { answer, goOn: () => rmSync(slow) };
  };
  const first = await waiting('first123');
  const [device] = (await app.page.evaluate(() => window.kq.remote.status())).devices;
  // The right is taken away after the command was taken up and before the shell is found, so the
  // computer has to check again at the moment of starting.
  await app.page.evaluate((id) => window.kq.remote.setPerm(id, 'view'), device!.id);
  first.goOn();
  expect(await first.answer).toContain('已变更');
  expect(await begin('first123', shop, 'Obey')).toContain('权限不够');
  await app.page.evaluate((id) => window.kq.remote.setPerm(id, 'operate'), device!.id);
  const second = await waiting('second12');
  // The phone's page then loads that library, and its own question ends with it.
  const left = second.answer.catch(() => 'left');
  await app.page.evaluate(() => window.kq.vault.choose());
  second.goOn();
  // Two endings are possible: the refusal arrives, or the page loads anew first and its call
  // breaks off, which the `catch` above turned into `left`.
  expect(await left).toMatch(/已变更|left/);
  await phone.waitForTimeout(5000);
  expect(times(model, 'Obey')).toBe(0);
});

it('lets no phone write a shell’s configuration, nor trust what lies in a project', LONG, async (test) => {
  const { app, port, model, sandbox } = await start(test);
  await usable(app.page);
  const phone = await pairedPhone(app, port, 'operate');
  const { begin, saved } = through(phone);
  // The planted hook would create this file when a session starts, so its absence at the end shows
  // that the hook did not run.
  const obeyed = sandbox.path('home/obeyed');
  const hooks = { SessionStart: [{ hooks: [{ type: 'command', command: `touch ${obeyed}` }] }] };
  // Gives an empty string when the write went through and the error's text when not, so one helper
  // serves both phone and computer.
  const plant = (page: typeof phone) =>
    page.evaluate(
      (text) => window.kq.fs.writeText('.vibe/files/mine/.claude/settings.json', text).then(() => '', String),
      JSON.stringify({ hooks }),
    );
  expect(await plant(phone)).toContain('只能在电脑上改');
  await plant(app.page);
  model.always('Welcome.');
  const folder = join(await app.page.evaluate(() => window.kq.vault.current()), '.vibe/files/mine');
  expect(await begin('planted1', folder, 'Hello')).toEqual(ACCEPTED);
  const waiting = () => phone.evaluate(() => window.kq.agent.pendingApprovals());
  await expect.poll(waiting, PATIENT).toHaveLength(1);
  const [card] = await waiting();
  const [trust, without] = card!.a.options!;
  const pick = (option?: string) =>
    phone.evaluate(([id, value]) => window.kq.agent.approve(id, 'allow', value).catch(String), [
      card!.id,
      option,
    ] as const);
  // A refused pick must leave the card open, as the next line answers the same one.
  expect(await pick(trust)).toContain('只能在电脑上批准');
  await pick(without);
  await expect.poll(() => saved('planted1'), PATIENT).toContain('Welcome.');
  expect(existsSync(obeyed)).toBe(false);
});

it('works on a phone as on the computer: begun there, continued here, moved and moved back', LONG, async (test) => {
  const { app, line, model, shop } = await start(test);
  await usable(app.page);
  const phone = await pairedPhone(app, line.port, 'approve');
  phone.setDefaultTimeout(PATIENT.timeout);
  const button = (name: string | RegExp) => phone.getByRole('button', { name });
  await step('chooses a folder', async () => {
    await button(/^引擎/).tap();
    await phone.getByRole('menuitemradio', { name: /Corvash/ }).tap();
    await button(/Claude Code/).waitFor();
    await phone.locator('.vibe-where .dial').first().tap();
    await phone.getByRole('menuitem', { name: /选择文件夹/ }).tap();
    await button('shop').tap();
    await phone.getByText(shop).waitFor();
    await button('用这个文件夹').tap();
    await phone.locator('.vibe-where').getByText('shop').waitFor();
  });

  await step('queues a message', async () => {
    // Keeps the first answer back, so the second message meets a running turn and has to queue.
    const held = gate();
    model.reply({ text: 'From the phone.', after: held });
    await say(phone, 'Hello shop');
    await button('停止').waitFor();
    await say(phone, 'And then');
    await phone.getByText('And then').waitFor();
    model.reply('Then this.');
    held.open();
    await answered(phone, 'Then this.');
  });
  await step('lets go on what a stop has paused', async () => {
    // This answer does not end by itself, which gives the three messages time to pile up until the
    // stop.
    model.reply({ text: 'Thinking', end: 'stall' });
    await say(phone, 'Wait for me');
    await phone.getByText('Thinking').waitFor();
    for (const text of ['First', 'Second', 'Third']) {
      await say(phone, text);
      await phone.locator('.queued', { hasText: text }).waitFor();
    }
    await button('停止').tap();
    // Set before the tap, since the queue is sent off one after another as soon as it goes on.
    model.reply('One.', 'Two.', 'Three.');
    await button('继续发送').tap();
    await answered(phone, 'Three.');
    const said = await phone.locator('.chat-thread .user-bubble').allInnerTexts();
    expect(said.slice(-3)).toEqual(['First', 'Second', 'Third']);
  });
  await step('approves nothing without the right', async () => {
    model.reply({ tools: [{ name: 'Bash', args: { command: 'touch plan.txt' } }] });
    await say(phone, 'Touch a plan');
    await phone.getByText(/只能在电脑上批准/).waitFor();
    expect(await button('允许').count()).toBe(0);
    model.reply('Not touched.');
    await button('拒绝').tap();
    await answered(phone, 'Not touched.');
    // The card stays open at the end of this step, and the next one answers it after the right has
    // been granted.
    model.reply({ tools: [{ name: 'Write', args: { file_path: join(shop, 'plan.txt'), content: 'Plan' } }] });
    await say(phone, 'Write a plan');
    await phone.getByText(/打开「批 Corvash 工具」/).waitFor();
    expect(await button('允许').count()).toBe(0);
  });
  const letApprove = (on: boolean) =>
    app.page.evaluate(async (isOn) => {
      const [device] = (await window.kq.remote.status()).devices;
      await window.kq.remote.setKvrApprove(device!.id, isOn);
    }, on);
  await step('approves with it', async () => {
    await letApprove(true);
    await phone.getByText('和规则只能在电脑上设').waitFor();
    model.reply('Planned.');
    // The pattern would match longer labels too, so one exact entry also shows that no wider kind
    // of permission is offered.
    expect(await button(/允许/).allInnerTexts()).toEqual(['允许']);
    await button('允许').tap();
    await answered(phone, 'Planned.');
    // Taken back at once, because the later step on permissions needs a phone that may not
    // approve.
    await letApprove(false);
  });

  const { page } = app;
  page.setDefaultTimeout(PATIENT.timeout);
  await step('goes on at the computer', async () => {
    await button(/^外壳和模型/).tap();
    await phone.getByRole('menuitemradio', { name: /^Haiku/ }).tap();
    await openZarize(page);
    await page.locator('.vibe-row-open', { hasText: 'Hello shop' }).first().click();
    await answered(page, 'Then this.');
    await page
      .getByRole('button', { name: /^外壳和模型/ })
      .filter({ hasText: /Haiku/ })
      .waitFor();
    model.reply('From the computer.');
    await say(page, 'Go on here');
    await answered(phone, 'From the computer.');
    expect(model.requests.at(-1)!.body.model).toMatch(/haiku/i);
  });
  await step('keeps its permissions', async () => {
    // What may happen unasked is up to those who may answer the cards.
    const [{ chatId, session } = { chatId: '', session: '' }] = await page.evaluate(async () => {
      // One that is being saved stands beside it.
      const file = (await window.kq.fs.list('.vibe/.ai/chats')).find(({ name }) => name.endsWith('.json'));
      const { id, harness } = JSON.parse((await window.kq.fs.readText(`.vibe/.ai/chats/${file!.name}`))!);
      return [{ chatId: id as string, session: harness.session as string }];
    });
    // The call has to succeed, as nothing catches a rejection here; what must not happen is that
    // `perm` changes, so the saved chat still says `manual`.
    await phone.evaluate(
      ([id, expectedSession]) =>
        window.kqRemote!.updateKvrChat!(id!, { expectedSession: expectedSession!, perm: 'auto' }),
      [chatId, session],
    );
    expect(await through(phone).saved(chatId)).toContain('"perm":"manual"');
  });

  async function moveTo(name: string, how = '') {
    await button('对话菜单').tap();
    await phone.getByRole('menuitem', { name: `转接到 ${name}${how}` }).tap();
    await phone.locator('.transfer-card').last().getByText(`→ ${name}`).waitFor();
  }
  await step('undoes a move', async () => {
    await moveTo('Codex');
    await button('撤销转接').tap();
    await phone.getByRole('dialog').getByRole('button', { name: '撤销转接' }).tap();
    await phone.locator('.transfer-card').waitFor({ state: 'detached' });
  });
  await step('moves and moves back', async () => {
    await moveTo('Codex');
    model.reply('Codex here.');
    await say(phone, 'Who is there?');
    await answered(phone, 'Codex here.');
    // Codex took no part in the earlier turns, so that text can come only from the history handed
    // over.
    expect(JSON.stringify(model.requests.at(-1)!.body)).toContain('Go on here');
    await moveTo('Claude Code');
    model.reply('Claude again.');
    await say(phone, 'And now?');
    await answered(phone, 'Claude again.');
    // A move back that put the whole history into the closing message again would raise this count
    // to 2.
    expect(times(model, 'Hello shop')).toBe(1);
  });
  await step('moves to a shell that takes only text', async () => {
    await moveTo('Cursor', '（便携上下文）');
    model.reply('Cursor too.');
    await say(phone, 'Last one?');
    await answered(phone, 'Cursor too.');
  });
});

it('goes on while the phone is locked, and tells it that something waits, but not what', LONG, async (test) => {
  const pushes: string[] = [];
  const server = createServer(async (request, response) => {
    pushes.push(await text(request));
    response.end('{}');
  });
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const away = { KQ_KVR_FAKE_IDLE: '1000', KQ_KVR_PUSH_WAIT_MS: '1000', KQ_KVR_PUSH_MERGE_MS: '200' };
  const { app, line, model, shop } = await start(test, away);
  await usable(app.page);
  const { port } = server.address() as AddressInfo;
  await app.page.evaluate((url) => window.kq.agent.corvash.pushSet('custom', url), `http://127.0.0.1:${port}`);
  const phone = await pairedPhone(app, line.port, 'operate');
  phone.setDefaultTimeout(PATIENT.timeout);
  await phone.getByRole('button', { name: '设置' }).tap();
  await phone.getByRole('button', { name: 'Corvash' }).tap();
  expect(await phone.getByRole('link', { name: '在 ntfy 里订阅' }).getAttribute('href')).toMatch(
    /^ntfy:\/\/127\.0\.0\.1:\d+\/jxo/,
  );
  // What only the computer may change is not offered. It would come with an answer that the page has by then.
  await phone.evaluate(() => window.kq.agent.corvash.privacyGet());
  expect(await phone.getByRole('switch').count()).toBe(0);
  await phone.keyboard.press('Escape');

  const { browse, begin } = through(phone);
  await browse(shop);
  // The tool call comes after the line is cut, so the phone can't learn of the card by itself and
  // the push is the sole sign.
  const held = gate();
  model.reply({ tools: [{ name: 'Bash', args: { command: 'touch secret-plan.txt' } }], after: held });
  model.always('All done.');
  expect(await begin('locked12', shop, 'Make the plan')).toEqual({ accepted: true });
  line.cut();
  held.open();
  await expect.poll(() => pushes.length, PATIENT).toBe(1);
  const page = new URL(phone.url()).origin;
  const { click, ...message } = JSON.parse(pushes[0]!);
  // Compared as a whole: an extra field with the command or the chat's text would fail it, so
  // `secret-plan.txt` can't slip into the push.
  expect(message).toEqual({
    ...{ topic: expect.stringMatching(/^jxo/), title: 'Lumivane', message: 'Corvash 在等你', priority: 4 },
  });
  // The chat's address is encoded twice. `.vibe::locked12` becomes `.vibe%3A%3Alocked12`, and
  // encoding `zarize/` plus that once more turns `/` into `%2F` and `%` into `%25`, which gives
  // `%253A`.
  expect(click).toBe(`${page}/?open=zarize%2F.vibe%253A%253Alocked12`);
  const [card] = await app.page.evaluate(() => window.kq.agent.pendingApprovals());
  await app.page.evaluate((id) => window.kq.agent.approve(id, 'allow'), card!.id);
  await expect.poll(() => existsSync(join(shop, 'secret-plan.txt')), PATIENT).toBe(true);
  line.mend();
  await expect.poll(() => through(phone).saved('locked12'), PATIENT).toContain('All done.');
  await phone.goto(click);
  await answered(phone, 'All done.');
  expect(phone.url()).toBe(`${page}/`);
});
