import { cpSync } from 'node:fs';
import { expect, it } from 'vitest';
import { answered, chatIn, chooseLibrary, say } from '../zarize/steps.ts';
import { PATIENT, startClaudeChat } from './steps.ts';

it('goes on in a copied library without what its shell was told in the first one', {
  timeout: 120_000,
}, async (test) => {
  const { page, model, sandbox, history } = await startClaudeChat(test, 'en', ({ path }) => [[path('copy')]]);
  const said = ['Common words', 'Told to the one', 'Told to the copy', 'Told again'];
  async function tell(words: string): Promise<void> {
    model.reply(`Heard: ${words}`);
    await say(page, words);
    await answered(page, `Heard: ${words}`);
  }
  await tell('Common words');
  await expect
    .poll(() => chatIn(sandbox.library), PATIENT)
    .toMatch(/Heard: Common words.*"session":|"session":.*Heard/);
  cpSync(sandbox.library, sandbox.path('copy'), { recursive: true });
  await tell('Told to the one');

  await chooseLibrary(page);
  await page.locator('.vibe-row-open', { hasText: 'Common words' }).click();
  await page.locator('.chat-thread').getByText('Heard: Common words').waitFor();
  await tell('Told to the copy');
  await tell('Told again');
  expect(said.filter((words) => history().includes(words))).toEqual(['Common words', 'Told to the copy', 'Told again']);
});
