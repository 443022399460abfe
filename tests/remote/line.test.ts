/*
 * Tests a phone's connection when it is recorded, cut, silenced or switched off, and when the
 * computer restarts or opens another library meanwhile. `createLine` stands between phone and
 * computer, so phones pair through `line.port` and a test breaks the line without touching either
 * end. The usual course is to cut, do something on the phone, mend, and then look at files, the
 * model's requests or the phone's page for what became of it. Where the application is killed
 * while the line is down, that comes before the mending, or the old process could still receive
 * what waits.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { connect } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it, onTestFinished } from 'vitest';
import { linesOf, rpc, until } from '../bots/steps.ts';
import { bookWith } from '../harness/book.ts';
import { gate } from '../harness/fake-model.ts';
import type { Sandbox } from '../harness/index.ts';
import { createLine } from '../harness/line.ts';
import { handOn, strokesOn } from '../ink/hand.ts';
import { notebook } from '../ink/steps.ts';
import { answered, composer, say } from '../zarize/steps.ts';
import { pairedPhone, renewForPhones } from './steps.ts';

/** Sends recorded bytes to the computer and gives the status of its answer. */
async function replay(port: number, bytes: Buffer): Promise<number> {
  const socket = connect(port, '127.0.0.1');
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  socket.on('error', reject);
  socket.once('data', (data) => resolve(data.toString('latin1')));
  socket.write(bytes);
  const answer = await promise;
  socket.destroy();
  // Reads the number from a first line such as `HTTP/1.1 403 Forbidden`; an answer of another form
  // gives NaN, which matches no expected status.
  return Number(/^HTTP\/1\.1 (\d+)/.exec(answer)?.[1]);
}

it('opens nothing to whoever has recorded all that passed, the pairing included', { timeout: 180_000 }, async () => {
  const { app, port, sandbox } = await renewForPhones({ 'data/Library/large.bin': 'x'.repeat(200_000) });
  const line = await createLine(port);
  const phone = await pairedPhone(app, line.port, 'approve');
  await phone.evaluate(() => window.kq.fs.writeText('note.md', 'Written on the phone'));
  await phone.reload();
  await phone.locator('.composer').first().waitFor();
  // After a break the page first asks whether it may come back.
  line.cut();
  line.mend();
  expect(await phone.evaluate(async () => (await window.kq.fs.readBinary('large.bin'))?.length)).toBe(200_000);
  await phone.context().close();

  const { devices } = JSON.parse(readFileSync(sandbox.path('data/remote.json'), 'utf8'));
  expect(devices).toHaveLength(1);
  expect(line.record().includes(devices[0].rv)).toBe(false);
  // Paths lose their query and, below `/bytes`, the rest as well: `/bytes/large.bin?x=1` is kept
  // as `/bytes`. Of several requests with one key the last wins.
  const recorded = new Map(
    line.requests().map(({ path, bytes }) => [path.split('?')[0]!.replace(/^(\/bytes)\/.*/, '$1'), bytes]),
  );
  const expected = { '/pair': 403, '/ticket': 401, '/check': 401, '/ws': 401, '/bytes': expect.toBeOneOf([401, 404]) };
  const tryAll = async () => {
    const answers: Record<string, number> = {};
    for (const path of Object.keys(expected)) answers[path] = await replay(port, recorded.get(path)!);
    return answers;
  };
  expect(await tryAll()).toEqual(expected);
  // A new process remembers none of the requests.
  await app.kill();
  await app.restart();
  // While the port does not answer yet, `replay` rejects and the poll tries again.
  await expect.poll(tryAll, { timeout: 20_000, interval: 3000 }).toEqual(expected);
});

it('loses and repeats nothing on a line that breaks all the time', { timeout: 240_000 }, async () => {
  // 60 MiB whose bytes count from 0 to 250 over and over. As 251 is prime, a piece shifted by a
  // power of two doesn't match: byte 65,536 holds 25 and not 0.
  const large = new Uint8Array(60 * 2 ** 20).map((_, at) => at % 251);
  const { app, port, sandbox, model } = await renewForPhones({ 'data/Library/large.bin': large });
  const line = await createLine(port);
  const phone = await pairedPhone(app, line.port, 'approve');
  const log = sandbox.path('home/log');
  let state = 7;
  /** The same moments in each run. */
  const random = (most: number) => {
    // The product stays far below 2 to the power of 53, so it is exact. From 7 the state goes to
    // 337,897, which makes `random(2500)` about 0.4, and then to 1,278,240,558, which makes
    // `random(700)` about 417: the first cut comes roughly 300 ms after the banner is gone and
    // lasts some 417 ms.
    state = (state * 48_271) % 2_147_483_647;
    return (state / 2_147_483_647) * most;
  };
  let breaking = true;
  let times = 0;
  const breaks = (async () => {
    while (breaking) {
      // Each second time also while it connects; on a slow computer it never could otherwise.
      if (++times % 2)
        await phone
          .locator('.remote-banner')
          .waitFor({ state: 'detached' })
          .catch(() => {});
      await sleep(300 + random(2500));
      line.cut();
      await sleep(random(700));
      line.mend();
    }
  })();
  // The page compares the bytes itself, so two numbers come back and not 60 MiB; -1 stands for no
  // wrong byte.
  const readLarge = phone.evaluate(async () => {
    const bytes = await window.kq.fs.readBinary('large.bin');
    return [bytes?.length, bytes?.findIndex((byte, at) => byte !== at % 251)];
  });
  // Marks a rejection as handled while the turns go on; the failure still shows where `readLarge`
  // is awaited.
  readLarge.catch(() => {});
  const answers: string[] = [];
  for (const turn of [1, 2, 3, 4]) {
    const words = Array.from({ length: 60 }, (_, word) => `t${turn}w${word} `);
    answers.push(words.join('').trim());
    // Appends, so a command run twice would leave its number twice in the log.
    model.reply({ tools: [{ name: 'bash', args: { command: `echo ${turn} >> ${log}` } }] });
    model.reply({ text: words, pace: 30 });
    await say(phone, `Turn ${turn}`);
    await phone.getByRole('button', { name: '允许', exact: true }).tap({ timeout: 60_000 });
    await answered(phone, `t${turn}w59`);
  }
  breaking = false;
  // The loop's last act is `mend`, so waiting for its final round leaves the line whole for the
  // checks.
  await breaks;
  expect(readFileSync(log, 'utf8')).toBe('1\n2\n3\n4\n');
  const thread = (await phone.locator('.chat-thread').innerText()).replaceAll(/\s+/g, ' ');
  expect(await readLarge).toEqual([large.length, -1]);
  // Splitting by a text that occurs once gives two parts; a lost answer gives one, a repeated one
  // three.
  for (const answer of answers) expect(thread.split(answer)).toHaveLength(2);
});

/** A phone that shows a notebook, with a hand to write in it. */
async function writingPhone() {
  const { app, port, sandbox } = await renewForPhones(bookWith({ 'sources/n.inkbook': notebook }));
  const line = await createLine(port);
  const phone = await pairedPhone(app, line.port, 'operate');
  await phone.locator('.phone-modes button').first().tap();
  await phone.getByText('Book', { exact: true }).first().tap();
  const hand = await handOn(phone.locator('.ink-paper'));
  await phone.locator('.ink-layer[data-tool]').waitFor();
  // Draws three strokes at different heights and then checks that the phone itself shows them,
  // whether or not the line is up.
  const write = async () => {
    for (const y of [0.2, 0.4, 0.6]) {
      await hand.write([0.1, 0.5, 0.9].map((x) => [x, y]));
      await sleep(500);
    }
    expect(await strokesOn(phone)).toBe(3);
  };
  return { app, sandbox, line, phone, write };
}
/**
 * Counts strokes without parsing the file: a text with `"pts"` in it three times splits into four
 * parts, hence minus one.
 */
const strokesIn = (path: string) => readFileSync(path, 'utf8').split('"pts"').length - 1;

const strokesStored = (sandbox: Sandbox) => strokesIn(sandbox.path('data/Library/Book/sources/n.inkbook'));

it('saves what was written by hand while the line was down, also when the computer has started anew', {
  timeout: 180_000,
}, async () => {
  const { app, sandbox, line, write } = await writingPhone();
  line.cut();
  await write();
  // The old process must be dead before the line is mended; otherwise it could take the strokes,
  // and the restart would prove nothing.
  await app.kill();
  line.mend();
  await app.restart();
  await expect.poll(() => strokesStored(sandbox), { timeout: 60_000 }).toBe(3);
});

it('saves what was written by hand while remote access was switched off', { timeout: 180_000 }, async () => {
  const { app, sandbox, phone, write } = await writingPhone();
  const allow = (enabled: boolean) => app.page.evaluate((on) => window.kq.remote.set({ enabled: on }), enabled);
  await allow(false);
  // Once this notice shows, the phone knows of the change, so the strokes that follow fall into
  // the time without access.
  await phone.getByText('电脑关闭了远程连接').waitFor();
  await write();
  await allow(true);
  await expect.poll(() => strokesStored(sandbox), { timeout: 60_000 }).toBe(3);
});

/**
 * Files for a restart in which the settings name another library. It also has a folder `Book`, so
 * a save that ignored the change of library would have a place to land.
 */
const other = (vaultPath: string) => ({
  'other/Book/.set.json': '{"name":"Book"}',
  'data/config.json': JSON.stringify({ vaultPath }),
});

it('hands over as a file what was written by hand for a library that the computer has left', {
  timeout: 180_000,
}, async () => {
  const { app, sandbox, line, phone, write } = await writingPhone();
  line.cut();
  await write();
  await app.kill();
  await app.restart({ files: other(sandbox.path('other')) });
  line.mend();
  await phone.getByText('没保存的内容只在这个页面里').waitFor({ timeout: 60_000 });
  const downloading = phone.waitForEvent('download');
  await phone.getByRole('button', { name: '存成文件' }).tap();
  const file = await downloading;
  expect([file.suggestedFilename(), strokesIn(await file.path())]).toEqual(['n.inkbook', 3]);
});

it('keeps for copying what was written for a library that the computer has left', { timeout: 180_000 }, async () => {
  const { app, port, sandbox } = await renewForPhones(bookWith({}, [{ title: 'Book', note: 'Known' }]));
  const line = await createLine(port);
  const phone = await pairedPhone(app, line.port, 'operate');
  await phone.locator('.phone-modes button').first().tap();
  await phone.getByText('Book', { exact: true }).first().tap();
  await phone.getByRole('button', { name: '笔记', exact: true }).tap();
  await phone.locator('.outline-note').first().tap();
  line.cut();
  await phone.keyboard.type(' and more');
  await app.kill();
  const vaultPath = sandbox.path('other');
  await app.restart({ files: other(vaultPath) });
  line.mend();
  await phone.getByText('电脑打开了另一个书库。').waitFor({ timeout: 60_000 });
  await phone.getByRole('button', { name: '复制文字' }).waitFor();
  // Nothing has been added to the other `Book`, so the note was not saved into the wrong library.
  expect(readdirSync(`${vaultPath}/Book`)).toEqual(['.set.json']);
});

it('loses nothing that was sent or changed while the line was down, when the computer has started anew meanwhile', {
  timeout: 240_000,
}, async () => {
  const { app, port, sandbox, model } = await renewForPhones(bookWith({}, [{ title: 'Book' }]));
  // Requests without tools are answered with a chat's title; the others are turns of a
  // conversation.
  model.always(({ tools }) => (tools.length === 0 ? '<title>Cat</title>' : 'It is fed.'));
  await rpc(app.page, 'bots.create', { name: 'Ada' });
  const line = await createLine(port);
  const phone = await pairedPhone(app, line.port, 'operate');
  const mode = (at: number) => phone.locator('.phone-modes button').nth(at).tap();
  phone.setDefaultTimeout(20_000);
  await mode(2);
  await phone.getByRole('button', { name: 'Bot 列表' }).tap();
  await phone.getByRole('button', { name: /^Ada/ }).first().tap();
  await composer(phone).waitFor();
  await mode(0);
  await phone.getByText('Book', { exact: true }).first().tap();
  await phone.getByRole('button', { name: '只看脑图' }).tap();
  await phone.locator('.map-node').first().tap();
  await phone.getByRole('button', { name: '颜色' }).waitFor();

  // Three changes of different kinds wait from here on: a card's colour, a message in the chat of
  // mode 1 and one to the bot of mode 2. Their ends differ: the colour and the bot's message
  // arrive by themselves, while the other goes back into the composer.
  line.cut();
  await phone.getByRole('button', { name: '颜色' }).tap();
  await phone.getByRole('menuitem').nth(1).tap();
  await mode(1);
  await say(phone, 'What is lost?');
  await phone.getByText('正在发送…').waitFor();
  await mode(2);
  await say(phone, 'Feed the cat');
  await phone.getByText('正在发送…').waitFor();
  await app.kill();
  const { page, kill } = await app.restart();
  // The next test shall find no bot.
  onTestFinished(kill);
  line.mend();

  // `until` goes on while this gives nothing: no chat yet, or no answer yet. Then all the user's
  // lines are compared, so a message delivered twice would fail as well.
  await until(async () => {
    const { chats } = await rpc<{ chats: { id: string }[] }>(page, 'host.snapshot');
    const lines = chats[0] ? await linesOf(page, chats[0].id) : [];
    return lines.find(({ text }) => text === 'It is fed.') && lines;
  }).then((lines) => expect(lines.filter(({ t }) => t === 'user')).toMatchObject([{ text: 'Feed the cat' }]));
  expect(readFileSync(sandbox.path('data/Library/Book/cards/c0.md'), 'utf8')).toMatch(/^color: /m);
  await mode(1);
  await expect.poll(() => composer(phone).inputValue(), { timeout: 60_000 }).toBe('What is lost?');
});

it('goes on at once with what a page that is gone was sending to a bot', { timeout: 180_000 }, async () => {
  const { app, port, model } = await renewForPhones();
  model.always('It is fed.');
  onTestFinished(app.kill);
  await rpc(app.page, 'bots.create', { name: 'Ada' });
  const line = await createLine(port);
  const phone = await pairedPhone(app, line.port, 'operate');
  await phone.locator('.phone-modes button').nth(2).tap();
  await phone.getByRole('button', { name: 'Bot 列表' }).tap();
  await phone.getByRole('button', { name: /^Ada/ }).first().tap();
  line.cut();
  await say(phone, 'Feed the cat');
  await phone.getByText('正在发送…').waitFor();
  const address = phone.url();
  await phone.goto('about:blank');
  line.mend();
  // What a page leaves for later never comes.
  await phone.addInitScript(() => {
    const start = window.setTimeout;
    // Timers of 15 seconds or more are dropped: a delay of 5,000 runs as usual, one of 20,000 gets
    // the id 0 and never fires. The answer thus has to come from something the new page does
    // early.
    window.setTimeout = ((run: () => void, ms = 0) => (ms < 15_000 ? start(run, ms) : 0)) as typeof setTimeout;
  });
  await phone.goto(address);
  await phone.getByText('It is fed.').waitFor();
});

it('notices a line that has fallen silent, and sends what waits once there is another one', {
  timeout: 180_000,
}, async () => {
  const { app, port, model } = await renewForPhones();
  model.always('Here I am.');
  const line = await createLine(port);
  const phone = await pairedPhone(app, line.port, 'operate');
  // Nothing tells the phone that the line is dead, so it has to notice by itself, here within 30
  // seconds.
  line.silence();
  await say(phone, 'Is anybody there?');
  await phone.getByText('和电脑的连接断了').waitFor({ timeout: 30_000 });
  line.mend();
  await answered(phone, 'Here I am.');
  expect(model.requests).toHaveLength(1);
});

it('shows an answer that ended while its phone was away, also when that comes back with a new page', {
  timeout: 180_000,
}, async () => {
  const { app, port, sandbox, model } = await renewForPhones();
  const line = await createLine(port);
  const phone = await pairedPhone(app, line.port, 'operate');
  const rest = gate();
  // The second answer waits for the gate, so it can end while the phone is cut off.
  model.reply('Hello.', { after: rest, text: 'It took a while.' });
  await say(phone, 'Hi');
  await answered(phone, 'Hello.');
  await say(phone, 'Think');
  await model.request(1);
  const chats = sandbox.path('data/Library/.vibe/.ai/chats');
  const [file] = readdirSync(chats).filter((name) => name.endsWith('.json'));
  // Cutting earlier could lose the question itself, and the test is about the answer.
  await expect.poll(() => readFileSync(`${chats}/${file}`, 'utf8'), { timeout: 20_000 }).toContain('Think');
  line.cut();
  await phone.locator('.remote-banner').waitFor();
  rest.open();
  // Gives the answer a second to end on the computer while the phone can't hear it.
  await sleep(1000);
  line.mend();
  await phone.reload();
  await phone.getByText('It took a while.').waitFor({ timeout: 40_000 });
});

it('saves what was typed about a bot in a page that is gone, once there is a line', { timeout: 180_000 }, async () => {
  const { app, port } = await renewForPhones();
  onTestFinished(app.kill);
  const { bot } = await rpc<{ bot: { id: string } }>(app.page, 'bots.create', { name: 'Ada' });
  const line = await createLine(port);
  const phone = await pairedPhone(app, line.port, 'approve');
  await phone.locator('.phone-modes button').nth(2).tap();
  await phone.getByRole('button', { name: 'Bot 列表' }).tap();
  await phone.getByRole('button', { name: /^Ada/ }).first().tap();
  await phone.getByRole('button', { name: '详情、例行任务和设置' }).tap();
  await phone.getByRole('button', { name: '记一条' }).waitFor();
  line.cut();
  await phone.getByRole('textbox', { name: '职责说明' }).fill('Feed the cat');
  await phone.getByRole('button', { name: '记一条' }).tap();
  await phone.getByRole('textbox', { name: '一条记忆' }).fill('Likes tea');
  // A phone may say no more than this before it ends a page.
  const kept = await phone.evaluate(() => {
    // `hidden` has no setter, so it is redefined on the document before the event is sent, and
    // handlers find the page hidden. Storage is read in the same call, so what the page keeps must
    // be written synchronously.
    Object.defineProperty(document, 'hidden', { value: true });
    document.dispatchEvent(new Event('visibilitychange'));
    return JSON.stringify(localStorage);
  });
  expect(['Feed the cat', 'Likes tea'].filter((words) => !kept.includes(words))).toEqual([]);
  const address = phone.url();
  await phone.goto('about:blank');
  line.mend();
  await phone.goto(address);
  const known = async () => {
    const { bots } = await rpc<{ bots: { bot: { instructions: string } }[] }>(app.page, 'host.snapshot');
    const { entries } = await rpc<{ entries: { text: string }[] }>(app.page, 'memory.get', { botId: bot.id });
    // Instructions first, then the text of each memory, so the comparison fails for a missing
    // entry and for a doubled one alike.
    return [bots[0]?.bot.instructions, ...entries.map(({ text }) => text)];
  };
  await expect.poll(known, { timeout: 60_000 }).toEqual(['Feed the cat', 'Likes tea']);
  const left = () => Object.keys(localStorage).filter((name) => name.includes('typed-call'));
  // What was kept for sending must be cleared from the phone's storage once it has arrived.
  await expect.poll(() => phone.evaluate(left), { timeout: 20_000 }).toEqual([]);
});
