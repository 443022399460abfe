/*
 * Has a bot write two files, hand them over and show a widget in a single answer, then uses each
 * of them as its owner would. The slider is moved early and read again at the very end, after a
 * long answer, a new chat and a search, so its value shows that the state of a widget stays with
 * its chat.
 */
import { expect, it, onTestFinished } from 'vitest';
import { startFakeModel } from '../harness/fake-model.ts';
import { startApplication } from '../harness/index.ts';
import { linesOf, rpc } from './steps.ts';

/**
 * `bind` ties the slider to `state.cups`: it starts at 2, and one press of the right arrow adds
 * the step of 1 and makes it 3.
 */
const widget = {
  title: 'Price of tea',
  fallback: 'How the price goes.',
  spec: { v: 1, state: { cups: 2 }, layout: { type: 'slider', bind: 'cups', label: 'Cups', min: 1, max: 9, step: 1 } },
};

it('a bot hands over files and a widget, which its owner finds again by searching', { timeout: 120_000 }, async () => {
  const model = await startFakeModel(({ last, tools }) => {
    if (tools.length === 0) return '{"decision":"allow"}';
    // Eighty paragraphs make the chat long enough that the first request lies far above its end
    // when the search leads back to it.
    if (last.includes('Tell me more')) return `${'Tea\n\n'.repeat(80)}That is all.`;
    // What the tools return is expected to lack "report on tea", so it lands here and ends the run
    // instead of starting the calls anew.
    if (!last.includes('report on tea')) return 'There it is.';
    const page = '<h1>Tea is dear</h1><script>document.title = "run"</script>';
    // The order counts, as each file must be written before it is handed over. The second has no
    // title and is looked for by its file name.
    return {
      tools: [
        { name: 'write_file', args: { path: 'tea.html', content: page } },
        { name: 'hand_over_file', args: { path: 'tea.html', title: 'Tea report' } },
        { name: 'write_file', args: { path: 'prices.csv', content: 'cups,price\n2,9' } },
        { name: 'hand_over_file', args: { path: 'prices.csv' } },
        { name: 'show_widget', args: widget },
      ],
    };
  });
  onTestFinished(model.close);
  // Gives the library a set before the start, so that the dialog has "Notes" to offer.
  const files = { 'data/Library/Notes/.set.json': '{"name":"Notes"}' };
  const { page } = await startApplication({ language: 'en', env: model.env, files });
  const { config } = await rpc<{ config: { primaryChat: string } }>(page, 'bots.create', { name: 'Ada' });
  await page.getByRole('button', { name: 'Bot', exact: true }).first().click();
  await page.getByRole('button', { name: /^Ada/ }).first().click();
  const composer = page.getByRole('textbox', { name: 'Message' });
  await composer.fill('Make me a report on tea');
  await composer.press('Enter');
  await page.getByText('There it is.').first().waitFor();

  const cups = page.getByRole('slider', { name: 'Cups' });
  await cups.press('ArrowRight');
  // The chat keeps the widget's state as lines of its own. Waiting for one with 3 makes sure that
  // the move was stored before the chat is left.
  const kept = async () => (await linesOf(page, config.primaryChat)).filter(({ t }) => t === 'widget_state');
  await expect.poll(async () => JSON.stringify(await kept())).toContain('"cups":3');

  await page.getByRole('button', { name: 'prices.csv' }).click();
  await page.getByText('cups,price').waitFor();
  await page.getByRole('button', { name: 'File list' }).click();
  await page.getByRole('button', { name: 'Tea report' }).last().click();
  // The frame is titled with the file's name, though its button shows the title given at the
  // handover.
  await page.frameLocator('iframe[title="tea.html"]').getByText('Tea is dear').waitFor();
  await page.getByRole('button', { name: 'File list' }).click();
  await page.getByRole('button', { name: 'prices.csv' }).last().click();
  await page.getByRole('button', { name: 'Add to the library, to read it there' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Notes' }).click();
  await page.getByRole('button', { name: 'Open in the reader' }).click();
  await page.getByText('cups').first().waitFor();
  await page.getByRole('button', { name: 'Bot', exact: true }).first().click();

  await composer.fill('Tell me more');
  await composer.press('Enter');
  await page.getByText('That is all.').first().waitFor();
  await page.getByRole('button', { name: 'New chat' }).first().click();
  await page.getByRole('searchbox', { name: 'Search chats' }).click();
  // The two words don't stand side by side in the request, so the search has to match them one by
  // one.
  await page.keyboard.type('report tea');
  await page.getByRole('button', { name: /Make me a report on tea/ }).click();
  const request = page.locator('.user-bubble', { hasText: 'Make me a report on tea' });
  // In a chat scrolled to its end the bubble would lie above the window with a negative `y`. While
  // it has no box the value is `undefined`, which fails the check and keeps the poll going.
  await expect.poll(async () => (await request.boundingBox())?.y).toBeGreaterThan(0);
  await cups.waitFor();
  expect(await cups.inputValue()).toBe('3');
});
