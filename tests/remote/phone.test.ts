/*
 * Drives a paired phone's browser against the real application and compares what the phone shows
 * with what the computer holds, through its page, its API or the files in the sandbox. The tests
 * share one application that is renewed for each, so each pairs its own phone with the permission
 * it needs: `view`, `operate` or `approve`. Where the connection matters, the phone is paired
 * through a line instead of the port, and the order of cutting, killing, restarting and mending
 * decides which side holds the only copy of the words.
 */
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { bookWith } from '../harness/book.ts';
import { createLine } from '../harness/line.ts';
import { startKnocking } from '../harness/site.ts';
import { notebook, turnedPages } from '../ink/steps.ts';
import { answered, chooseFolder, composer, openZarize, say } from '../zarize/steps.ts';
import { pairedPhone, renewForPhones } from './steps.ts';

/**
 * The path in the answers is only a name until the folder is made here, so the tests must take the
 * application from this helper before they choose it.
 */
async function startWithPhones() {
  const started = await renewForPhones({}, ({ path }) => [[path('home/shop')]]);
  mkdirSync(started.sandbox.path('home/shop'));
  return started;
}

it('works from a phone: a chat whose card is answered there, once', { timeout: 180_000 }, async () => {
  const { app, model, port } = await startWithPhones();
  const { page } = app;
  const phone = await pairedPhone(app, port, 'approve');

  // The computer's dialog would open where nobody sits.
  await phone.locator('.vibe-where .dial').first().tap();
  await phone.getByRole('menuitem', { name: /选择文件夹/ }).tap();
  await phone.getByRole('button', { name: 'shop' }).tap();
  await phone.getByText(/home\/shop$/).waitFor();
  await phone.getByText('这里没有子文件夹').waitFor();
  // Going to the home folder and down again has to end in the same place as the first way in.
  await phone.getByRole('button', { name: '个人文件夹' }).tap();
  await phone.getByRole('button', { name: 'shop' }).tap();
  await phone.getByText(/home\/shop$/).waitFor();
  await phone.getByRole('button', { name: '用这个文件夹' }).tap();
  await phone.locator('.vibe-where').getByText('shop').waitFor();

  // `reply` serves the next request and `always` those after it: the model first asks for the
  // command, then answers with the text. That text stays in force, which is why the computer's own
  // chat at the end of this test gets it too.
  model.reply({ tools: [{ name: 'bash', args: { command: 'echo 手机 > made.txt' } }] });
  model.always('Made from the phone.');
  await say(phone, 'Make a file');
  await phone.getByRole('button', { name: '允许', exact: true }).waitFor();
  // The computer's window has it too, for phones that may not answer.
  await expect.poll(() => page.evaluate(async () => (await window.kq.agent.pendingApprovals()).length)).toBe(1);
  await phone.getByRole('button', { name: '允许', exact: true }).tap();
  await answered(phone, 'Made from the phone.');
  // One answer settles the card for both sides: the computer must not go on offering what the
  // phone has allowed.
  expect(await page.evaluate(() => window.kq.agent.pendingApprovals())).toEqual([]);
  const audit = await page.evaluate(() => window.kq.remote.audit());
  expect(audit).toMatchObject([{ decision: 'allow', tool: 'bash' }]);
  // The record names the decision and the tool, but must not repeat the command, which contains
  // the file name.
  expect(JSON.stringify(audit)).not.toContain('made.txt');

  // Its page runs there, and reaches nobody.
  const knocking = await startKnocking();
  model.reply({ tools: [{ name: 'write_file', args: { path: 'made.html', content: knocking.page } }] });
  await say(phone, 'Make a page');
  await phone.getByRole('button', { name: '允许', exact: true }).tap();
  await phone.getByRole('button', { name: '打开', exact: true }).tap();
  // The count is read only after the frame shows its text; read any earlier, zero would prove
  // nothing.
  await phone.frameLocator('iframe.page-frame').getByText('Tried').waitFor();
  expect(knocking.knocked()).toBe(0);
  // Compares the right edge of the tab's name with the left edge of its close button: a name that
  // runs under the button would make the first number the larger one.
  const [nameEnd, closeStart] = await phone.locator('.pane-tab.on').evaluate((tab) => {
    const [name, close] = [tab.querySelector('span')!, tab.querySelector('.icon-btn')!];
    return [name.getBoundingClientRect().right, close.getBoundingClientRect().left];
  });
  expect(nameEnd).toBeLessThanOrEqual(closeStart!);
  await phone.getByRole('button', { name: '收起侧边栏' }).tap();

  // A card of the computer's own turn can be answered from afar.
  await openZarize(page);
  await chooseFolder(page);
  model.reply({ tools: [{ name: 'bash', args: { command: 'touch other.txt' } }] });
  await say(page, 'Another one');
  await page.getByRole('button', { name: '允许', exact: true }).waitFor();
  // The phone has not opened this chat, so the card is answered by its id. The earlier cards are
  // settled by now, which leaves this one at index 0.
  const pending = await phone.evaluate(() => window.kq.agent.pendingApprovals());
  await phone.evaluate((id) => window.kq.agent.approve(id, 'allow'), pending[0]!.id);
  await answered(page, 'Made from the phone.');
});

it('goes on with a chat whose page is loaded anew while a card waits', { timeout: 180_000 }, async () => {
  const { app, model, port } = await startWithPhones();
  const phone = await pairedPhone(app, port, 'approve');
  model.reply({ tools: [{ name: 'bash', args: { command: 'touch made.txt' } }] });
  model.always('Made after all.');
  await say(phone, 'Make a file');
  await phone.getByRole('button', { name: '允许', exact: true }).waitFor();
  // The turn waits on the computer, not in the page, so the new page has to show the same card and
  // its answer has to let the turn finish.
  await phone.reload();
  await phone.getByRole('button', { name: '允许', exact: true }).tap();
  await answered(phone, 'Made after all.');
});

it('starts although a script was lost on its way', { timeout: 180_000 }, async () => {
  const { app, port } = await startWithPhones();
  const phone = await pairedPhone(app, port, 'approve');
  for (const script of ['react', 'extras']) {
    await phone.route(`**/assets/${script}-*.js`, (route) => route.abort('connectionreset'));
    await phone.reload();
    // The route is lifted only after the reload in which the script failed. The test does not load
    // the page again, so the composer can appear only if the page recovers by itself.
    await phone.unrouteAll();
    await composer(phone).waitFor();
  }
});

it('refuses a phone that may only look, until the computer lets it', { timeout: 180_000 }, async () => {
  const { app, port } = await startWithPhones();
  const phone = await pairedPhone(app, port, 'view');
  // A refusal is turned into its text and a success gives `true`, so the same function serves
  // before and after the permission changes.
  const write = () => phone.evaluate(() => window.kq.fs.writeText('note.md', 'x').catch(String));
  expect(await write()).toContain('能操作');
  expect(await composer(phone).count()).toBe(0);
  const [device] = (await app.page.evaluate(() => window.kq.remote.status())).devices;
  await app.page.evaluate((id) => window.kq.remote.setPerm(id, 'operate'), device!.id);
  // Polled without a reload: the open page has to gain the right, and then its composer, while it
  // runs.
  await expect.poll(write).toBe(true);
  await composer(phone).waitFor();
  // Revoking goes further than `view`: the phone is told that the connection was closed and is
  // back at pairing.
  await app.page.evaluate((id) => window.kq.remote.revoke(id), device!.id);
  await phone.getByText('电脑关闭了远程连接').waitFor();
  await phone.getByRole('button', { name: '配对' }).waitFor();
});

it('offers a phone that may only look no writing, and lets it discard what it had written before', {
  timeout: 180_000,
}, async () => {
  const { app, port } = await renewForPhones(
    bookWith({ 'sources/p.pdf': await turnedPages(0), 'sources/z.inkbook': notebook }, [
      { title: 'First' },
      { title: 'Second' },
    ]),
  );
  const phone = await pairedPhone(app, port, 'operate');
  await phone.locator('.phone-modes button').first().tap();
  await phone.getByText('Book', { exact: true }).first().tap();
  await phone.getByRole('button', { name: '笔记', exact: true }).tap();
  await phone.getByRole('button', { name: 'Second' }).tap();
  // This button exists only while the phone may write, so its disappearance below tells that the
  // new permission has reached the page.
  const add = phone.getByRole('button', { name: '写一张新卡片' });
  await add.waitFor();
  // Nothing waits between this and the change of permission, so that the words are still unsaved
  // when the phone loses the right to save them.
  await phone.locator('.outline textarea, .outline input').fill('Never saved');
  const [device] = (await app.page.evaluate(() => window.kq.remote.status())).devices;
  await app.page.evaluate((id) => window.kq.remote.setPerm(id, 'view'), device!.id);
  await add.waitFor({ state: 'detached' });
  await phone.getByRole('alert').getByRole('button', { name: '丢弃' }).tap();
  // Listened for before the tap, because the load that follows the discarding could otherwise be
  // over before anyone waits for it.
  const reloaded = phone.waitForEvent('load');
  await phone.getByRole('dialog').getByRole('button', { name: '丢弃' }).tap();
  await reloaded;
  await phone.locator('.phone-modes button').first().tap();
  await phone.getByText('Second').first().waitFor();
  // An absence cannot be waited for, so the page gets two seconds in which the discarded words or
  // their notice could come back.
  await phone.waitForTimeout(2000);
  expect([await phone.getByText('Never saved').count(), await phone.getByRole('alert').count()]).toEqual([0, 0]);

  await phone.getByRole('button', { name: '只看原文' }).tap();
  await phone.locator('.pdf-sheet[data-drawn]').first().waitFor();
  expect(await phone.getByRole('button', { name: '手写' }).count()).toBe(0);
  await phone.getByRole('button', { name: /^左侧栏/ }).tap();
  await phone.locator('[data-source="sources/z.inkbook"]').tap();
  await phone.locator('.ink-paper').waitFor();
  expect(await phone.getByRole('button', { name: /加一页|换纸|这一页的操作/ }).count()).toBe(0);
  await phone.getByRole('button', { name: '回到书库' }).tap();
  await phone.getByRole('button', { name: '更多操作' }).tap();
  // Compares the whole menu, so any further action offered to a phone that may only look fails
  // here.
  expect(await phone.getByRole('menuitem').allInnerTexts()).toEqual(['打开']);
});

it('gives back what a cut line kept from the computer, and leaves cards to those who may answer', {
  timeout: 180_000,
}, async () => {
  const { app, model, port, sandbox } = await startWithPhones();
  const line = await createLine(port);
  // With `operate` the phone may start a turn but not answer its card, so the computer's window
  // has to do that.
  const phone = await pairedPhone(app, line.port, 'operate');
  model.reply({ tools: [{ name: 'bash', args: { command: 'touch made.txt' } }] });
  model.always('Made.');
  await say(phone, 'Make a file');
  await phone.getByText('这台设备不能回答').waitFor();
  expect(await phone.getByRole('button', { name: '允许' }).count()).toBe(0);
  await app.page.getByRole('button', { name: '允许', exact: true }).click();
  await answered(phone, 'Made.');
  const chats = sandbox.path('data/Library/.vibe/.ai/chats');
  const stored = () => readdirSync(chats).map((name) => readFileSync(join(chats, name), 'utf8'));
  // The allowed card must be on disk before the kill, or the restarted computer could read a chat
  // in which it still waits. `[^\]]*` keeps the match from running past the first closing bracket.
  await expect.poll(() => stored().join()).toMatch(/"approvals":\[\{[^\]]*"status":"allow"/);

  line.cut();
  await phone.getByText('和电脑的连接断了').waitFor();
  await say(phone, 'Said in a tunnel');
  await phone.locator('.chat-thread').getByText('Said in a tunnel').waitFor();
  // Killed and restarted while the line is cut, so the computer has never seen the message and the
  // phone holds its only copy. After mending, it has to return to the composer and not vanish.
  await app.kill();
  await app.restart();
  line.mend();
  await phone.getByText('有一条消息没能送到电脑').waitFor({ timeout: 60_000 });
  expect(await composer(phone).inputValue()).toBe('Said in a tunnel');
});

it('gives a message that a kill left unsent back to the phone that wrote it, and to no window', {
  timeout: 180_000,
}, async () => {
  const { app, model, port, sandbox } = await startWithPhones();
  const line = await createLine(port);
  const phone = await pairedPhone(app, line.port, 'operate');
  // The answer stalls and never ends, so the second message has to wait behind it.
  model.reply({ text: 'Thinking of', end: 'stall' });
  await say(phone, 'Which tulips?');
  await phone.getByText('Thinking of').waitFor();
  await say(phone, 'And roses?');
  const chats = sandbox.path('data/Library/.vibe/.ai/chats');
  // A file that is still being written would not outlive the kill.
  const names = () => readdirSync(chats).filter((name) => !name.startsWith('.'));
  const stored = () => names().map((name) => readFileSync(join(chats, name), 'utf8'));
  await expect.poll(() => stored().join()).toContain('And roses?');
  await app.kill();
  // Cut before the restart, so that the window can open the chat first, while the phone cannot yet
  // ask for its message. Otherwise the empty composer of the window would prove little.
  line.cut();

  const { page } = await app.restart();
  await openZarize(page);
  await page.locator('.vibe-row-open', { hasText: 'Which tulips?' }).click();
  await page.locator('.chat-thread').getByText('Which tulips?').waitFor();
  line.mend();
  await expect.poll(() => composer(phone).inputValue(), { timeout: 60_000 }).toBe('And roses?');
  expect(await composer(page).inputValue()).toBe('');
  // Once the phone has its words back, the computer drops them from the chat's file, so they are
  // not given out a second time.
  await expect.poll(() => stored().join()).not.toContain('And roses?');
});

it('shows its copy of a chat while the computer is out of reach, and then the chat itself', {
  timeout: 180_000,
}, async () => {
  const { app, model, port } = await startWithPhones();
  const line = await createLine(port);
  // Copies are kept only where the browser knows whom it speaks to.
  const phone = await pairedPhone(app, line.port, 'operate', { host: 'localhost' });
  model.always('The first answer.');
  await say(phone, 'The first chat');
  await answered(phone, 'The first answer.');
  await phone.getByRole('button', { name: '新聊天' }).last().tap();
  await say(phone, 'The second chat');
  await answered(phone, 'The first answer.');
  const copies = async () => JSON.stringify(await phone.context().storageState({ indexedDB: true }));
  // Both chats got the same answer, so finding it twice means that both copies are stored.
  await expect.poll(copies).toMatch(/The first answer\..*The first answer\./);
  // The new page opens the second chat, so the first one has to come from the stored copy once the
  // line is cut.
  await phone.reload();
  await phone.locator('.chat-thread').getByText('The second chat').waitFor();
  line.cut();
  await phone.locator('.vp-head button').first().tap();
  await phone.getByRole('menuitem', { name: 'The first chat' }).tap();
  await phone.getByText('这是手机上存的副本').waitFor();
  await phone.getByText('The first answer.').waitFor();
  line.mend();
  await composer(phone).first().waitFor();
  await phone.locator('.chat-thread').getByText('The first chat').waitFor();
  // The notice goes with the copy: what is shown now must be the chat from the computer.
  expect(await phone.getByText('这是手机上存的副本').count()).toBe(0);
});

it('says of a collection that it no longer has in memory that it needs the line, and then opens it', {
  timeout: 180_000,
}, async () => {
  const created = '2026-01-02T03:04:05.000Z';
  const names = ['A', 'B', 'C', 'D'];
  // Six characters repeated 1,500,000 times make a card of 9,000,000, or 36,000,000 over the four
  // collections, so that the phone does not keep them all in memory.
  const files = names.map((name) => ({
    [`data/Library/${name}/.set.json`]: JSON.stringify({ name, created, opened: created }),
    [`data/Library/${name}/cards/top.md`]: `---\nid: top\nkind: topic\ntitle: Top\ncreated: ${created}\n---\n\n${'words '.repeat(1_500_000)}\n`,
    [`data/Library/${name}/maps/m.map.json`]: JSON.stringify({
      id: 'm',
      title: 'Map',
      root: { node: 'r', card: 'top', children: [] },
    }),
  }));
  const { app, port } = await renewForPhones(Object.assign({}, ...files));
  const line = await createLine(port);
  const phone = await pairedPhone(app, line.port, 'operate');
  await phone.locator('.phone-modes button').first().tap();
  // The shelf has to be complete before the cut, since the tile tapped below comes from it.
  await phone.locator('.shelf:not([aria-busy])').waitFor();
  line.cut();
  await phone.getByText('和电脑的连接断了').waitFor();
  await phone.locator('.tile-open', { hasText: 'D' }).tap();
  await phone.getByText('要连上电脑才能读到').waitFor();
  line.mend();
  // The tile is not tapped again: the collection asked for during the cut has to open once the
  // line is back.
  await phone.getByRole('button', { name: '只看脑图' }).tap();
  await phone.locator('.map-node', { hasText: 'Top' }).first().waitFor();
});
