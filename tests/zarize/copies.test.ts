/*
 * Checks that a library folder and a copy of it, which hold chats with the same ids, do not mix up
 * what their conversations know, may do and have changed. Each test runs a first turn, waits until
 * it is on disk, copies the folder and then switches between the two by answering the folder
 * dialog from a prepared list. What the model was told is read from the latest request to the fake
 * model, what was saved from the chat file of each folder.
 */
import { cpSync, readFileSync } from 'node:fs';
import type { PendingApproval, SessionConfig } from '@lumivane/core/channels';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { runTurn } from '../dudor/steps.ts';
import { gate, textOf } from '../harness/fake-model.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { answered, chatIn, chooseLibrary, composer, openZarize, say } from './steps.ts';

const renewed = renewedApplication(({ env }) => ({ env, language: 'en' }));

/**
 * Takes the next folder from the prepared `answers`, so the number and order of calls must match
 * that list. The chat it opens and waits for is the part that both folders share.
 */
async function openNextLibrary(page: Page): Promise<void> {
  await chooseLibrary(page);
  await page.locator('.vibe-row-open', { hasText: 'Common words' }).click();
  await page.locator('.chat-thread').getByText('Got: Common words').waitFor();
}

const SAID = [
  'Common words',
  'Told to the one',
  'Made in the one',
  'Told to the copy',
  'Made in the copy',
  'Told again',
];
/**
 * The result follows the order of `SAID`, not that of the text, and names a phrase once however
 * often it occurs. Expected lists must therefore be written in the order of `SAID`.
 */
const wordsIn = (text: string) => SAID.filter((words) => text.includes(words));

it('keeps apart what the conversations of a library and of its copy know and may do', async () => {
  const { page, model, sandbox } = await renewed(({ library, path }) => ({ answers: [[path('copy')], [library]] }));
  const [one, copy] = [sandbox.library, sandbox.path('copy')];
  const sent = () => wordsIn(model.requests.at(-1)!.body.messages.map(textOf).join('\n'));
  const command = { tools: [{ name: 'bash', args: { command: 'touch made' } }] };
  async function allow(decision: 'allow' | 'allowAll'): Promise<void> {
    const cards = () => page.evaluate(() => window.kq.agent.pendingApprovals(true));
    // Waits for exactly one card. The copy is given the same command after `allowAll` in the first
    // library, so this would time out there if that permission had carried over.
    await expect.poll(cards).toHaveLength(1);
    const [{ id }] = (await cards()) as [PendingApproval];
    await page.evaluate(([id, decision]) => window.kq.agent.approve(id, decision), [id, decision] as const);
  }
  model.always(({ last }) => `Got: ${last}`);
  await openZarize(page);
  await say(page, 'Common words');
  await answered(page, 'Got: Common words');
  // The copy must contain the finished turn, including the transcript, so it is made after both
  // have reached the file. The `s` flag lets the pattern run across line breaks.
  await expect.poll(() => chatIn(one)).toMatch(/"transcript":.*Got: Common words/s);
  cpSync(one, copy, { recursive: true });
  model.reply(command, 'Made in the one');
  await say(page, 'Told to the one');
  await allow('allowAll');
  await answered(page, 'Made in the one');
  await composer(page).fill('Typed in the one');

  await openNextLibrary(page);
  expect(await composer(page).inputValue()).toBe('');
  model.reply(command, 'Made in the copy');
  await say(page, 'Told to the copy');
  await allow('allow');
  await answered(page, 'Made in the copy');
  // `Made in the copy` is missing because the last request was sent before the model gave that
  // answer; the saved chat below has it.
  expect(sent()).toEqual(['Common words', 'Told to the copy']);
  await expect.poll(() => wordsIn(chatIn(copy))).toEqual(['Common words', 'Told to the copy', 'Made in the copy']);

  await openNextLibrary(page);
  expect(await composer(page).inputValue()).toBe('Typed in the one');
  await say(page, 'Told again');
  await answered(page, 'Got: Told again');
  const all = ['Common words', 'Told to the one', 'Made in the one', 'Told again'];
  expect(sent()).toEqual(all);
  await expect.poll(() => wordsIn(chatIn(one))).toEqual(all);
});

it('keeps their sessions apart on Dudor, too', async () => {
  const project = { 'home/p/a.txt': 'one' };
  const { page, model, sandbox } = await renewed(({ path }) => ({ files: project, answers: [[path('copy of Pi')]] }));
  const [one, copy] = [sandbox.library, sandbox.path('copy of Pi')];
  const config: SessionConfig = { root: sandbox.path('home/p'), engine: 'pro' };
  const sent = () => wordsIn(model.requests.at(-1)!.body.messages.map(textOf).join('\n'));
  model.always(({ last }) => `Got: ${last}`);
  await runTurn(page, '.vibe::pi', config, 'Common words');
  await expect.poll(() => chatIn(one), { timeout: 15_000 }).toMatch(/"transcript":.*Got: Common words/s);
  cpSync(one, copy, { recursive: true });
  await runTurn(page, '.vibe::pi', config, 'Told to the one');
  expect(sent()).toEqual(['Common words', 'Told to the one']);

  // Takes the one prepared answer, the copy. The session id stays the same, so the folder alone
  // tells the two conversations apart.
  await page.evaluate(() => window.kq.vault.choose());
  await runTurn(page, '.vibe::pi', config, 'Told to the copy');
  expect(sent()).toEqual(['Common words', 'Told to the copy']);
});

it('keeps for each what its turns change, also those that the choice of the other one stops', async () => {
  // The answers are used in order: the three calls of `choose` get the library, the copy and the
  // library again, with the 1 between the last two.
  const { page, model, sandbox } = await renewed(({ library, path }) => ({
    files: { 'home/p/a.txt': 'a0', 'home/p/b.txt': 'b0' },
    answers: [[library], [path('copy of files')], 1, [library]],
  }));
  const sid = '.vibe::files';
  const config: SessionConfig = { root: sandbox.path('home/p'), perm: 'bypass' };
  const read = () => ['a', 'b'].map((name) => readFileSync(sandbox.path(`home/p/${name}.txt`), 'utf8'));
  // The file is found from the first letter of the old text: `edit('a0', 'a1')` changes `a.txt`.
  const edit = (old_text: string, new_text: string) => ({
    tools: [{ name: 'edit_file', args: { path: `${old_text[0]}.txt`, old_text, new_text } }],
  });
  // The text of the turn also serves as its id, which is how `turns` and `rewindFiles` name it
  // later.
  const run = (turn: string) => runTurn(page, sid, config, turn, 'allow', { turn });
  const turns = () => page.evaluate((sid) => window.kq.agent.otherTurns(sid, []), sid);
  const choose = () => page.evaluate(() => window.kq.vault.choose());
  await choose();
  model.reply(edit('a0', 'a1'), 'Done');
  await run('both');
  await expect.poll(() => chatIn(sandbox.library), { timeout: 15_000 }).toMatch(/"cp":"both".*Done/s);
  cpSync(sandbox.library, sandbox.path('copy of files'), { recursive: true });
  // Nothing opens this gate, so the turn has made its edit but is still running when the other
  // folder is chosen. That choice is what lets `stopped` settle.
  model.reply(edit('a1', 'a2'), { after: gate(), text: 'Never said' });
  const stopped = run('one');
  await expect.poll(read).toEqual(['a2', 'b0']);

  await choose();
  await stopped;
  model.reply(edit('b0', 'b1'), 'Done');
  await run('copy');
  expect(await turns()).toEqual(['both', 'one', 'copy']);

  await choose();
  expect(await turns()).toEqual(['both', 'one']);
  await page.evaluate((sid) => window.kq.agent.rewindFiles(sid, ['both', 'one']), sid);
  // Undoing `one` and `both` takes `a.txt` from a2 back to a0. `b.txt` keeps b1, because the turn
  // `copy` changed it.
  expect(read()).toEqual(['a0', 'b1']);
});
