/*
 * Goes through one chat in two libraries: a first answer, a copy of the folder on disk, more words
 * and an approval in the first library, then the same chat opened and continued in the copy. What
 * the model has been given at the end must hold the common words and the copy's own, but not what
 * was said in the first library after copying.
 */
import { cpSync } from 'node:fs';
import type { PendingApproval } from '@lumivane/core/channels';
import { expect, it } from 'vitest';
import { answered, chatIn, chooseLibrary, say } from '../zarize/steps.ts';
import { bash, PATIENT, startClaudeChat } from './steps.ts';

it('goes on in a copied library without what its shell was told and allowed in the first one', {
  timeout: 120_000,
}, async (test) => {
  const { page, model, sandbox, history } = await startClaudeChat(test, 'en', ({ path }) => [[path('copy')]]);
  const said = ['Common words', 'Told to the one', 'Told to the copy', 'Told again'];
  async function tell(words: string): Promise<void> {
    model.reply(`Heard: ${words}`);
    await say(page, words);
    await answered(page, `Heard: ${words}`);
  }
  async function work(words: string): Promise<void> {
    model.reply(bash('touch made'));
    const told = tell(words);
    const cards = () => page.evaluate(() => window.kq.agent.pendingApprovals(true));
    // The second call proves that 'allowAll' stayed behind: had it come along with the copy, no
    // card would open and this poll would run out.
    await expect.poll(cards, PATIENT).toHaveLength(1);
    const [{ id }] = (await cards()) as [PendingApproval];
    await page.evaluate((id) => window.kq.agent.approve(id, 'allowAll'), id);
    await told;
  }
  await tell('Common words');
  // The copy takes what is on disk, so the answer and the session must both be written before it,
  // in either order.
  await expect
    .poll(() => chatIn(sandbox.library), PATIENT)
    .toMatch(/Heard: Common words.*"session":|"session":.*Heard/);
  cpSync(sandbox.library, sandbox.path('copy'), { recursive: true });
  await work('Told to the one');

  await chooseLibrary(page);
  await page.locator('.vibe-row-open', { hasText: 'Common words' }).click();
  await page.locator('.chat-thread').getByText('Heard: Common words').waitFor();
  await work('Told to the copy');
  await tell('Told again');
  expect(said.filter((words) => history().includes(words))).toEqual(['Common words', 'Told to the copy', 'Told again']);
});
