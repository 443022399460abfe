/*
 * Drives the application window against a scripted model to check what a chat tells its reader
 * when something fails or needs an answer. Each test starts the model first, because the
 * application takes its `env` at start, then makes its bots by `rpc` and watches the page. The
 * model callback sees one request at a time and picks a reply by the offered tools, the system
 * text and the last message, so the order of its branches decides who gets which answer.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { startFakeModel } from '../harness/fake-model.ts';
import { dropFiles, startApplication } from '../harness/index.ts';
import { everything } from '../harness/mcp-servers.ts';
import { rpc } from './steps.ts';

const square = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==';

interface Made {
  bot: { id: string };
  config: { workspace: string; primaryChat: string };
}

it('a chat shows its pictures and why another bot did not finish, to whose chat the list leads', async () => {
  const model = await startFakeModel(({ last, tools, system }) => {
    if (tools.length === 0) return '<title>Tea</title>';
    // Stands before the checks on `last`, so that a request from Ben that offers tools fails
    // whatever it says, while Ada's requests go on to the branches below.
    if (system.includes('You are "Ben"')) return { error: { status: 401, message: 'invalid api key' } };
    if (last.includes('Ask Ben')) return { tools: [{ name: 'bot_send', args: { bot: 'Ben', text: 'Find a wine' } }] };
    // The first address is percent-encoded and must lead to `my chart.png` on disk. The second
    // names a file that the test never writes.
    return last.includes('Draw') ? 'See ![Prices](my%20chart.png) ![Gone](gone.png)' : 'I see.';
  });
  onTestFinished(model.close);
  const { page } = await startApplication({ language: 'en', env: model.env });
  const ada = await rpc<Made>(page, 'bots.create', { name: 'Ada' });
  await rpc(page, 'bots.create', { name: 'Ben' });
  const { workspace, primaryChat: chatId } = ada.config;
  mkdirSync(join(workspace, 'uploads'), { recursive: true });
  for (const name of ['my chart.png', 'uploads/photo.png'])
    writeFileSync(join(workspace, name), Buffer.from(square, 'base64'));
  // The name promises a picture but the bytes are plain text, so this file exists and still cannot
  // be shown.
  writeFileSync(join(workspace, 'uploads/broken.png'), 'no picture');
  await page.getByRole('button', { name: 'Bot', exact: true }).first().click();
  await page.getByRole('button', { name: /^Ada/ }).first().click();

  const images = ['uploads/photo.png', 'uploads/broken.png'];
  await rpc(page, 'chat.send', { chatId, text: 'Draw', images });
  await page.locator('.user-picture').getByRole('img', { name: 'Image can’t be shown' }).waitFor();
  await page.locator('.answer .broken[data-note*="Gone"]').waitFor();
  // `naturalWidth` is 0 until a picture has been decoded, so polling for `[1, 1]` waits for both
  // good ones. The list has to hold exactly two entries, so neither failed picture may leave an
  // `img` with a `src` behind.
  const widths = () =>
    page
      .locator('.chat-column img[src]')
      .evaluateAll((all) => all.map((one) => (one as HTMLImageElement).naturalWidth));
  await expect.poll(widths).toEqual([1, 1]);

  await dropFiles(page, '.vibe-pane', { 'prices.csv': 'tea,3' });
  await page.locator('.composer').getByText('prices.csv').waitFor();

  await rpc(page, 'chat.send', { chatId, text: 'Ask Ben' });
  await page.getByRole('button', { name: '“Ben” did not finish' }).waitFor();
  await page.getByText('The API key is wrong').last().waitFor();
  // The `s` flag lets `.` run over line breaks between the name and the reason in the button's
  // label.
  await page.getByRole('button', { name: /^Ben.*API key/s }).click();
  await page.getByRole('region', { name: 'Ben' }).getByText('The API key is wrong').waitFor();
}, 120_000);

it('a connector that asks back in the middle of a call gets the answer of the person who is there', async () => {
  const told: string[] = [];
  const model = await startFakeModel(({ last, tools }) => {
    if (tools.length === 0) return '{"decision":"ask"}';
    if (last.includes('Sign me up')) return { tools: [{ name: 'mcp__everything__trigger-elicitation-request' }] };
    told.push(last);
    return 'You are in.';
  });
  onTestFinished(model.close);
  const { page } = await startApplication({ language: 'en', env: model.env });
  // The function runs in the browser and cannot reach `everything`, so the text is handed over as
  // an argument.
  await page.evaluate((text) => window.kq.agent.mcp.importJson(text), JSON.stringify({ everything }));
  const { config } = await rpc<Made>(page, 'bots.create', { name: 'Ada', config: { permissions: 'bypass' } });
  await page.getByRole('button', { name: 'Bot', exact: true }).first().click();
  await page.getByRole('button', { name: /^Ada/ }).first().click();
  await rpc(page, 'chat.send', { chatId: config.primaryChat, text: 'Sign me up' });

  await page.getByRole('button', { name: 'Allow once' }).click();
  const card = page.getByRole('region', { name: 'The connector “everything” has a question' });
  const field = (name: string) => card.getByRole('group', { name }).getByRole('textbox');
  await card.getByText('Please provide inputs').waitFor();
  await field('Your full, legal name').fill('Ada Byron');
  // Without an @ the first Submit is refused, and the card has to stay open for the correction.
  await field('String with email format').fill('ada');
  // Leaves the chat and returns while the form is half filled. The name is not typed again, so the
  // last check holds only if the card kept it.
  for (const mode of ['Reading', 'Bot']) await page.getByRole('button', { name: mode, exact: true }).first().click();
  await card.getByRole('button', { name: 'Submit' }).click();
  await card.getByText('must be: an e-mail address').waitFor();
  await field('String with email format').fill('ada@example.org');
  await card.getByRole('button', { name: 'Submit' }).click();
  await page.getByText('You are in.').last().waitFor();
  expect(told.join()).toContain('Name: Ada Byron');
}, 120_000);
