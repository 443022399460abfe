/*
 * Moves chats between engines through the visible controls and checks both sides of each move:
 * what the page shows, and what the next request to the fake model holds. `start` prepares the
 * application and hands out helpers bound to its page; `talk` sends a message and counts earlier
 * words in the request that carried it. A count of 1 means that the context arrived exactly once.
 * Within a test the steps build on one another, since each move continues the chat that the
 * previous one left.
 */
import { existsSync } from 'node:fs';
import { expect, it, onTestFinished, type TestContext } from 'vitest';
import { acpAgent } from '../harness/acp-agent.ts';
import { fakeEngine } from '../harness/fake-hub.ts';
import { startFakeModel } from '../harness/fake-model.ts';
import { connectCodex } from '../harness/fake-responses.ts';
import { createSandbox, needShells, startApplication } from '../harness/index.ts';
import { answered, chooseFolder, composer, openZarize, say } from '../zarize/steps.ts';
import { gitProject } from './through-bridge.ts';

const LONG = { timeout: 400_000 };
const PATIENT = { timeout: 60_000 };

/** One fake model stands behind every engine and shell, and another behind the local model. */
async function start(test: TestContext, language: 'zh' | 'en') {
  const shells = needShells(test);
  const [model, local] = [await startFakeModel(), await startFakeModel()];
  for (const { close } of [model, local]) onTestFinished(close);
  const sandbox = createSandbox();
  const root = gitProject(sandbox, { 'cart.js': 'one\n' });
  connectCodex(model, sandbox.path('home'));
  sandbox.write({ 'home/.lmstudio/models/maker/Tiny-GGUF/Tiny-Q4_K_M.gguf': 'weights' });
  // The program that would serve the local model is replaced by one that leads to the second fake
  // model, so requests to the two can be told apart.
  sandbox.install({ 'llama-server': fakeEngine(local.url) });
  const env = { ...shells, ...model.env, ...model.claudeEnv, ...acpAgent(test, model).env };
  const { page } = await startApplication({ sandbox, language, answers: [[root]], env });
  page.setDefaultTimeout(PATIENT.timeout);
  // On a busy machine a version query can run out of time.
  const detect = () =>
    page.evaluate(async () => (await window.kq.agent.corvash.detect(true)).map(({ state }) => state));
  // The set folds equal states together, so it equals `ok` alone only when each shell has it. An
  // empty list gives an empty set and is polled again.
  await expect.poll(async () => new Set(await detect()), PATIENT).toEqual(new Set(['ok']));
  await openZarize(page);
  await chooseFolder(page);

  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
  // Without `exact`, so a part of the label is enough.
  const inDialog = (name: string | RegExp) => page.getByRole('dialog').getByRole('button', { name });
  async function pickEngine(name: string): Promise<void> {
    await button(/^(引擎|Engine)/).click();
    await page.getByRole('menuitemradio', { name }).click();
  }
  /** Tells how often the engine's request held each of the words. */
  async function talk(text: string, answer: string, ...words: string[]): Promise<number[]> {
    model.reply(answer);
    await say(page, text);
    await answered(page, answer);
    expect(await page.locator('.answer').last().innerText()).toContain(answer);
    // Looks for the newest request that holds this message, as an engine may have sent others
    // since. The text must be free of characters that JSON escapes, or it would not be found.
    const asked = model.requests
      .map(({ body }) => JSON.stringify(body.messages))
      .findLast((all) => all.includes(text))!;
    return words.map((word) => asked.split(word).length - 1);
  }
  // The locator for the card is resolved at each use, so after a further move it means the newest
  // card.
  return { page, model, local, button, inDialog, pickEngine, talk, card: page.locator('.transfer-card').last() };
}

it('moves a chat whose quota is spent through every kind of shell, back, and undoes a move', LONG, async (test) => {
  const { page, model, button, inDialog, pickEngine, talk, card } = await start(test, 'zh');
  async function fromMenu(name: string): Promise<void> {
    await button('对话菜单').click();
    await page.getByRole('menuitem', { name, exact: true }).click();
  }
  await pickEngine('Corvash');
  await button(/^外壳和模型: Claude Code/).waitFor();
  // Replies are used in order: first this tool call, then the "Noted." that `talk` adds to the
  // queue.
  model.reply({ thinking: 'hm', tools: [{ name: 'Bash', args: { command: 'ls' } }] });
  await talk('Remember heron', 'Noted.');
  // The header tells the client not to try again, so this single error ends the turn and the offer
  // to transfer appears.
  model.reply({
    error: { status: 429, message: "You've hit your weekly limit", headers: { 'x-should-retry': 'false' } },
  });
  await say(page, 'Go on');
  await button('转接…').click();
  await inDialog(/^Codex/).click();
  await card.getByText('Claude Code → Codex').waitFor();
  // The label 写到： is three characters long, and the path follows it.
  const file = (await card.getByText('写到：').innerText()).slice(3);
  expect(existsSync(file)).toBe(true);

  await talk('Remember mole', 'Mole noted.');
  await button('撤销转接').click();
  await inDialog('撤销转接').click();
  await page.getByText('已经被目标外壳续写过').waitFor();
  // The target has gone on, so the file must survive until the second question is confirmed.
  expect(existsSync(file)).toBe(true);
  await inDialog('仍然撤销').click();
  await page.getByText('Remember mole').waitFor({ state: 'detached' });
  expect(existsSync(file)).toBe(false);
  await button(/^外壳和模型: Claude Code/).click();
  await page.locator('.shell-grid').getByRole('button', { name: 'Codex' }).click();
  await card.waitFor();
  // Heron comes from the source and has to be there. The count respects case, so `Mole` looks for
  // the answer of the undone turn, which must be gone.
  expect(await talk('Remember otter', 'Both noted.', 'heron', 'Mole')).toEqual([1, 0]);

  await fromMenu('转接到 Claude Code');
  await card.getByText('交接上下文：完整').click();
  await card.getByText('While you were away').waitFor();
  // After a reload the card can't come from the page's memory, so this shows that it was kept.
  await page.reload();
  await card.getByText('Codex → Claude Code').waitFor();
  // Heron is from Claude's own first turn and otter from the time on Codex; the resumed session
  // must not get either twice.
  expect(await talk('Remember lynx', 'All noted.', 'heron', 'otter')).toEqual([1, 1]);

  await fromMenu('转接到 Cursor（便携上下文）');
  await card.getByText('Claude Code → Cursor').waitFor();
  expect(await talk('Remember wren', 'Four noted.', 'heron', 'otter', 'lynx')).toEqual([1, 1, 1]);
  // The portable handoff is sent to the model but must not appear as text in the chat.
  expect(await page.locator('.chat-thread').innerText()).not.toContain('Lumivane handoff');

  await pickEngine('Revazez');
  await card.getByText('写成了一段新的 Revazez 对话').waitFor();
  expect(await talk('Name them', 'Here they are.', 'heron', 'otter', 'lynx', 'wren')).toEqual([1, 1, 1, 1]);
  const titles = await page.locator('li > .vibe-row-open[title]').allInnerTexts();
  // The moves to Cursor and Revazez each made a chat with one mark in its title. The last chat
  // comes from one that was already marked and still has a single mark; the first chat has none.
  expect(titles.map((title) => title.split('（转接）').length - 1)).toEqual([1, 1, 0]);
});

it(
  'undoes without deleting an older chat, moves to and from Dudor, and gives a held message to the local model',
  LONG,
  async (test) => {
    const { page, model, local, button, inDialog, pickEngine, talk, card } = await start(test, 'en');
    const rows = page.locator('li > .vibe-row-open[title]');
    // Picking Corvash from another engine opens a dialog that asks for the shell, and the card
    // appears once the transfer is done.
    async function toClaude(): Promise<void> {
      await pickEngine('Corvash');
      await inDialog(/^Claude Code/).click();
      await card.getByText('→ Claude Code').waitFor();
    }
    await talk('Remember heron', 'Noted.');
    await toClaude();
    // The move made a second chat beside the old one. The undo removes it again, so the count goes
    // back to 1.
    await expect.poll(() => rows.count(), PATIENT).toBe(2);
    await button('Undo transfer').click();
    await inDialog('Undo transfer').click();
    await expect.poll(() => rows.count(), PATIENT).toBe(1);

    // A chat that has no session yet is still one that existed before the move.
    await pickEngine('Corvash');
    await inDialog(/^Cursor/).click();
    await card.getByText('Revazez → Cursor').waitFor();
    await button('Chat menu').click();
    await page.getByRole('menuitem', { name: 'Transfer to Claude Code' }).click();
    await button('Undo transfer').click();
    await inDialog('Undo transfer').click();
    // The undo goes back one move, to the Cursor chat with its own card, and does not delete that
    // chat although it has had no turn.
    await card.getByText('Revazez → Cursor').waitFor();
    // The handoff to Cursor was not used up by the undone move and still goes out with the first
    // message.
    expect(await talk('Still there?', 'Yes.', 'heron')).toEqual([1]);

    await pickEngine('Dudor');
    await button('Engine: Dudor').waitFor();
    await talk('Remember otter', 'Both noted.');
    await toClaude();
    expect(await talk('Remember lynx', 'All noted.', 'heron', 'otter')).toEqual([1, 1]);

    // Letters, digits and an underscore only, so it can go into the regular expression below
    // without escaping.
    const secret = `ghp_${'a1B2c3D4e5F6'.repeat(3)}`;
    await say(page, `Use ${secret}`);
    // With no local model chosen the first click sends nothing. The message stays held, so the
    // same button works once the setting is made.
    await button('Use a local model for this turn').click();
    await page.getByText('No local model is chosen yet').waitFor();
    await page.evaluate(async () => {
      const { models } = await window.kq.local.status();
      // The key belongs to the model file that `start` wrote; without that file the list could be
      // empty and this would throw.
      await window.kq.agent.corvash.privacySet({ local: models[0]!.key });
    });
    local.reply('Kept here.');
    await button('Use a local model for this turn').click();
    await answered(page, 'Kept here.');
    // The pattern also fixes the order: the local model gets the earlier turns from three engines
    // before the held message.
    expect(JSON.stringify(local.requests.at(-1)!.body.messages)).toMatch(new RegExp(`heron.*otter.*lynx.*${secret}`));
    expect(await card.innerText()).not.toContain('other provider');
    // Looks through all requests so far, since the held message must not have reached the other
    // model at any point.
    expect(JSON.stringify(model.requests)).not.toContain(secret);
    // The message was sent from the gate and has not been put back as a draft.
    expect(await composer(page).inputValue()).toBe('');
  },
);
