/*
 * Walks one person through a bot's life in a single window: making it, talking, allowing a
 * command, writing a rule and changing the library. The steps build on each other and share the
 * page, the chat and the scripted model, so none can run alone or change places. Later steps count
 * answers from earlier ones, which is why a repeated message is expected to bring the count to
 * two.
 */
import { expect, it, onTestFinished } from 'vitest';
import { startFakeModel } from '../harness/fake-model.ts';
import { createSandbox, startApplication, step } from '../harness/index.ts';

it('a person makes a bot, talks with it, answers its card and allows the next one in a sentence', async () => {
  const model = await startFakeModel(({ last, tools }) => {
    // Has to come before the check for missing tools, which could otherwise answer the request for
    // a rule with a decision.
    if (last.includes('"sentence"')) return '{"commandPrefixes":["echo done"]}';
    if (tools.length === 0) return '{"decision":"ask"}';
    if (last.includes('Hello')) return 'Hello owner, **nice** to meet you. ![Chart](https://pictures.example/a.png)';
    return last.includes('Write the log') ? { tools: [{ name: 'bash', args: { command: 'echo done' } }] } : 'All done';
  });
  onTestFinished(model.close);
  const sandbox = createSandbox();
  sandbox.write({ 'Notes/a.md': 'A' });
  const here = [sandbox.library];
  // One folder for each call of `vault.choose` below, in order: to `Notes` and back, then to
  // `data` and back. Another call in between would shift all later answers.
  const answers = [[sandbox.path('Notes')], here, [sandbox.path('data')], here];
  const { page } = await startApplication({ language: 'en', env: model.env, sandbox, answers });
  // `exact` is needed because “Bot” would also match “New bot”.
  const mode = (name: string) => page.getByRole('button', { name, exact: true }).first().click();
  await step('makes a bot', async () => {
    // A narrow window hides the list.
    await page.setViewportSize({ width: 500, height: 800 });
    await mode('Bot');
    await page.getByRole('button', { name: 'New bot' }).last().click();
    await page.getByRole('textbox', { name: 'Name' }).fill('Ada');
    await page.getByRole('textbox', { name: 'Duties' }).fill('Keep the log.');
    await page.getByRole('button', { name: 'Create' }).click();
    await page.setViewportSize({ width: 1400, height: 900 });
  });

  const composer = page.getByRole('textbox', { name: 'Message' });
  const say = async (text: string) => {
    await composer.fill(text);
    await composer.press('Enter');
  };
  await step('talks with it', async () => {
    await say('Hello');
    // An address can carry words out, so that a picture loads only on a press.
    await page.getByRole('button', { name: 'Load picture from' }).waitFor();
    // `count` does not wait. The button awaited above shows that the answer has been drawn, so a
    // count of 0 means something.
    expect(await page.locator('.answer img[src]').count()).toBe(0);
    await say('Write the log');
    // The card is left open on purpose, as the next step answers it from another mode.
    await page.getByRole('button', { name: 'Allow once' }).waitFor();
  });

  await step('answers its card in the reading mode', async () => {
    await mode('Reading');
    await page.getByRole('alertdialog').getByRole('button', { name: 'Allow once' }).click();
    await mode('Bot');
    await page.getByText('All done').last().waitFor();
  });

  await step('keeps the message box in view in a low window that has shown no other chat', async () => {
    await mode('Reading');
    // The reload forgets the chat shown before, and the window is made low before the chat opens,
    // so its first layout happens at 300 pixels.
    await page.reload();
    await page.setViewportSize({ width: 1400, height: 300 });
    await mode('Bot');
    await page.getByText('All done').last().waitFor();
    // `y` is the upper edge of the box. At 300 or more it would lie below the window.
    expect((await composer.boundingBox())!.y).toBeLessThan(300);
    await page.setViewportSize({ width: 1400, height: 900 });
  });

  await step('adds a memory and a rule', async () => {
    await page.getByRole('button', { name: 'Settings' }).first().click();
    await page.getByRole('dialog').getByRole('button', { name: 'Bot', exact: true }).click();
    await page.getByRole('button', { name: 'Add a memory' }).click();
    await page.getByRole('textbox', { name: 'A memory' }).fill('The owner likes tea');
    await page.keyboard.press('Enter');
    await page.getByRole('button', { name: 'The owner likes tea' }).waitFor();
    await page.getByRole('button', { name: 'Add a rule' }).last().click();
    await page.getByRole('textbox', { name: 'Rule' }).fill('You may say that you are done');
    await page.getByRole('button', { name: 'Save' }).click();
    // The first Save only turns the sentence into a rule: the model's `echo done` has to appear
    // here for the owner to see. The second Save keeps it.
    expect(await page.getByRole('textbox', { name: 'Object' }).inputValue()).toBe('echo done');
    await page.getByRole('button', { name: 'Save' }).click();
    await page.getByRole('button', { name: 'Edit' }).waitFor();
    await page.keyboard.press('Escape');
    await say('Write the log');
    // Nobody presses “Allow once” this time. The second “All done” can come only if the new rule
    // lets the same command through.
    await expect.poll(() => page.locator('.answer', { hasText: 'All done' }).count()).toBe(2);
  });

  // This page, like a phone, hears of the other library only by what becomes of the bots.
  const row = page.getByRole('button', { name: /^Ada.*All done/s });
  await step('changes the library', async () => {
    // The row needs both the bot's name and its last words, so its going and coming back show
    // which library the page is following.
    await row.waitFor();
    await page.evaluate(() => window.kq.vault.choose());
    await row.waitFor({ state: 'detached' });
    await page.evaluate(() => window.kq.vault.choose());
    await row.waitFor();
  });

  await step('changes it there and back', async () => {
    // There and back at once: a new library takes longer to open than a known one.
    await page.evaluate(async () => {
      await window.kq.vault.choose();
      await window.kq.vault.choose();
    });
    await row.click();
    await say('Hello');
    // One greeting is from the first talk, one from now. A count of 2 shows that the old chat is
    // back and still takes messages.
    await expect.poll(() => page.locator('.answer', { hasText: 'nice to meet you' }).count()).toBe(2);
  });
}, 120_000);
