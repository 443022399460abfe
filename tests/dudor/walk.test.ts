/*
 * Walks one conversation through its life in the Chinese interface: it edits a file, is steered
 * and stopped, is rewound with and without its files, changes engines and survives a restart. Each
 * step starts from the chat, the branches and the file that the one before left, so none can run
 * alone or be moved. The model and the sandbox outlast the restart, while `app` is replaced, which
 * is why the last steps go through `app.page`.
 */
import { existsSync, readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { gate, startFakeModel, textOf } from '../harness/fake-model.ts';
import { createSandbox, startApplication, step } from '../harness/index.ts';
import { answered, chooseFolder, composer, openZarize, say } from '../zarize/steps.ts';

const FIX = { name: 'edit', args: { path: 'greet.js', edits: [{ oldText: 'Helo', newText: 'Hello' }] } };

it('edits, is steered and stopped, branches, and hands its history to the other engine', async () => {
  await using model = await startFakeModel();
  const sandbox = createSandbox();
  const greeting = () => readFileSync(sandbox.path('home/shop/greet.js'), 'utf8');
  const files = { 'home/shop/greet.js': 'say("Helo");\n' };
  let app = await startApplication({ sandbox, files, env: model.env, answers: [[sandbox.path('home/shop')]] });
  const { page } = app;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const history = () => model.requests.at(-1)!.body.messages.slice(1).map(textOf).join('\n');
  async function pickEngine(name: string) {
    const dial = app.page.getByRole('button', { name: /^引擎/ });
    await dial.click();
    await app.page.getByRole('menuitemradio', { name }).click();
    // Waits until the button shows the new name, so that the next message cannot leave before the
    // switch.
    await dial.getByText(name).waitFor();
  }

  await step('talks with Dudor', async () => {
    await openZarize(page);
    await chooseFolder(page);
    await pickEngine('Dudor');
    model.reply('Nice to meet you.');
    await say(page, 'My name is Ada');
    await answered(page, 'Nice to meet you.');
    // Pi's tool is called `edit` and the other engine's `edit_file`, so the list tells which of
    // them runs.
    expect(model.requests[0]!.tools).toEqual(expect.arrayContaining(['edit', 'bash', 'web_fetch']));
    expect(model.requests[0]!.tools).not.toContain('edit_file');
  });

  await step('steers the answer', async () => {
    // The open gate keeps the answer going while `And be brief` is sent, so it has to queue. It
    // then reaches the model with the request that follows the edit, within the same turn.
    const writing = gate();
    model.reply({ text: ['A typo.', writing], tools: [FIX] }, 'It is fixed.');
    await say(page, 'Fix the greeting');
    await page.getByText('A typo.').waitFor();
    await say(page, 'And be brief', 'Alt+Enter');
    await page.locator('.queued').getByText('And be brief').waitFor();
    writing.open();
    await button('允许').click();
    await answered(page, 'It is fixed.');
    expect(greeting()).toBe('say("Hello");\n');
    expect(model.requests.at(-1)!.last).toContain('And be brief');
  });

  await step('stops a command', async () => {
    model.reply({ tools: [{ name: 'bash', args: { command: 'touch made' } }] });
    await say(page, 'Make a file');
    await button('允许').waitFor();
    // Stops while the card is still waiting, so the card must disappear and the command must never
    // have run.
    await page.locator('.composer-go.stop').click();
    await answered(page, '已停止');
    await button('允许').waitFor({ state: 'detached' });
    expect(existsSync(sandbox.path('home/shop/made'))).toBe(false);
  });

  const thread = () => page.locator('.chat-thread').innerText();
  // The dialog offers to restore files and to rewind the chat. Unticking the box named by `choice`
  // leaves the other alone in force.
  async function rewindWithout(choice: string) {
    const change = page.locator('[data-message]', { hasText: 'Fix the greeting' }).last();
    await change.hover();
    await change.getByRole('button', { name: '回到这条消息之前' }).click();
    await page.getByRole('dialog').getByText('greet.js').waitFor();
    await page.getByRole('checkbox', { name: choice }).uncheck();
    await button('回退').click();
    await page.getByRole('dialog').waitFor({ state: 'detached' });
  }
  // Kept as text, to see later that coming back to this branch restores it exactly, cards and
  // changes included.
  const asItWas = await thread();
  expect(asItWas).toMatch(/已允许.*改了 1 个文件/s);
  await step('rewinds the chat alone', async () => {
    await rewindWithout('恢复文件');
    await expect.poll(() => composer(page).inputValue(), { timeout: 15_000 }).toBe('Fix the greeting');
    await page.getByRole('button', { name: /^分支/ }).waitFor();
    model.reply('Another road.');
    await say(page, 'Something else');
    await answered(page, 'Another road.');
    expect(history()).toMatch(/Ada.*Something else/s);
    expect(history()).not.toContain('Fix the greeting');
  });

  await step('changes the branch and rewinds the files alone', async () => {
    await page.getByRole('button', { name: /^分支/ }).click();
    await page.getByRole('menuitemcheckbox', { name: 'Fix the greeting' }).click();
    await expect.poll(thread).toBe(asItWas);
    const undo = page.locator('.hub-pill').getByRole('button', { name: '撤销' });
    // The earlier rewind left the files alone, so the file still says `Hello`. Rewinding the files
    // gives `Helo`, undoing gives `Hello` again, and the last rewind leaves it at `Helo`.
    const asChanged = greeting();
    await rewindWithout('回退对话');
    expect(greeting()).toBe('say("Helo");\n');
    await undo.click();
    await expect.poll(greeting).toBe(asChanged);
    await rewindWithout('回退对话');
  });

  await step('goes on with Revazez', async () => {
    await pickEngine('Revazez');
    model.reply('Built in.');
    await say(page, 'Who runs now?');
    await answered(page, 'Built in.');
    expect(model.requests.at(-1)!.tools).toContain('edit_file');
    expect(history()).toMatch(/Ada.*Fix the greeting.*It is fixed.*Who runs now/s);
  });
  // A request is sent before its own answer exists, so this ends with `Who runs now?`. That is why
  // `Built in.` has to be added by hand in the next comparison.
  const before = history();

  await step('goes back to Dudor and restarts', async () => {
    await pickEngine('Dudor');
    app = await app.restart();
    model.reply('Still here.');
    await say(app.page, 'And now?');
    await answered(app.page, 'Still here.');
    // The engine is not picked again after the restart, so `edit` shows that the choice was kept.
    expect(model.requests.at(-1)!.tools).toContain('edit');
    expect(history()).toBe(`${before}\nBuilt in.\nAnd now?`);
  });

  // The branch made before the change of engine and the restart must still be there.
  await step('opens the other branch', async () => {
    await app.page.getByRole('button', { name: /^分支/ }).click();
    await app.page.getByRole('menuitemcheckbox', { name: 'Something else' }).click();
    await app.page.getByText('Another road.').waitFor();
  });
});
