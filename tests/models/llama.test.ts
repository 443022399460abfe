/*
 * Runs a tiny scripted model in a real llama.cpp server and has three parts of the application
 * call tools through it: the assistant makes a card, Zarize reads a file and a bot writes one. All
 * settings, the model and an empty chat are put on disk before the start. Each part is then
 * checked by the model's second answer, which depends on the tool's result, and the two that write
 * also by what lies on disk.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { book, openBook, savedCards } from '../assistant/book.ts';
import { createSandbox, startApplication } from '../harness/index.ts';
import { needLlama } from '../harness/peers.ts';
import { tinyModel, toolCall } from '../harness/tiny-model.ts';
import { answered, chosenHere, composer, openZarize, say } from '../zarize/steps.ts';

const patient = { timeout: 60_000 };

it('Zarize, the assistant and a bot call tools of a model that llama.cpp runs', { timeout: 300_000 }, async (test) => {
  const sandbox = createSandbox();
  // The second of each pair is said only when the call's result has come back.
  const model = tinyModel([
    ['What is the code?', toolCall('read_file', { path: 'gate.txt' })],
    ['4711', 'The gate opens with 4711.'],
    ['Make a card', toolCall('create_card', { title: 'Tides' })],
    ['Tides', 'There is your card.'],
    ['Note the code', toolCall('write_file', { path: 'code.txt', content: 'four, seven, eleven' })],
    ['code.txt', 'I wrote it down.'],
  ]);
  // This chat is stored before the start, already tied to the project folder that holds gate.txt,
  // so the relative path in the tool call leads to that file.
  const chat = { id: 'gate', title: 'Gate', project: sandbox.path('home/project'), perm: 'bypass', messages: [] };
  const { page } = await startApplication({
    sandbox,
    language: 'en',
    env: { LLAMA_ARG_THREADS: '1' },
    programs: { 'llama-server': needLlama(test) },
    files: {
      ...book({}),
      'home/.lmstudio/models/by/hand/tiny.gguf': model,
      'home/project/gate.txt': '4711\n',
      'data/ai-settings.json': JSON.stringify({ chat: { provider: 'local', model: 'tiny' } }),
      'data/local-models.json': JSON.stringify({ ctx: 262_144 }),
      'data/Library/.vibe/.ai/chats/gate.json': JSON.stringify(chat),
      ...chosenHere('bypass', 'gate'),
    },
  });
  // The model really computes here, on one thread, so even plain waits on the page need far more
  // time than usual.
  page.setDefaultTimeout(patient.timeout);

  await openBook(page);
  await page.getByRole('button', { name: 'Assistant' }).click();
  await composer(page).waitFor();
  await say(page, 'Make a card');
  await answered(page, 'There is your card.');
  await page.getByRole('button', { name: 'Apply 1 selected' }).click();
  // The answer alone saves nothing; the card reaches the library after it has been applied.
  await expect.poll(() => savedCards(sandbox.library).join(), patient).toContain('title: Tides');

  await openZarize(page);
  await page.locator('.vibe-row-open', { hasText: 'Gate' }).click();
  // The message goes to whichever chat is open, so the row has to be marked as chosen before
  // anything is typed.
  await page.locator('.vibe-row.on', { hasText: 'Gate' }).waitFor();
  await say(page, 'What is the code?');
  await answered(page, 'The gate opens with 4711.');

  await page.evaluate(() => window.kq.bots.rpc('bots.create', { name: 'Ada' }));
  await page.getByRole('button', { name: 'Bot', exact: true }).first().click();
  await page.getByText('Ada').first().click();
  await page.getByRole('textbox', { name: 'Message' }).fill('Note the code');
  await page.keyboard.press('Enter');
  await page.getByText('I wrote it down.').last().waitFor();
  // The tool call names no folder, so the whole sandbox is searched. The paths found are relative
  // to its root, which is what sandbox.path needs.
  const written = readdirSync(sandbox.root, { recursive: true, encoding: 'utf8' }).find((file) =>
    /\bcode\.txt$/.test(file),
  );
  expect(readFileSync(sandbox.path(written!), 'utf8')).toBe('four, seven, eleven');
});
