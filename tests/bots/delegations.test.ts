/*
 * Lets one bot hand work to a separate task session and checks what its own chat hears back,
 * through a takeover, a kill and a stop. One scripted model plays every side: a request offering
 * zarize_start is the bot's, another request with tools is the task's, and one without tools gets
 * a fixed decision. The steps share project, session and chosen, which the script reads when the
 * bot calls a tool, so they must run in order. Results are read from the chat's lines over rpc,
 * also after a restart has replaced the page.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { gate, type ModelRequest, type Reply, startFakeModel } from '../harness/fake-model.ts';
import { startApplication, step } from '../harness/index.ts';
import { type Line, linesOf, rpc, until } from './steps.ts';

/**
 * Commits a.txt with "one" and then leaves "two" uncommitted, so an unstaged diff holds the line
 * "+two" that the script looks for.
 */
function makeProject(folder: string): string {
  mkdirSync(folder, { recursive: true });
  // The name and email go with each call, since a commit fails on a machine where git knows no
  // identity.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b.c', ...args], { cwd: folder });
  writeFileSync(join(folder, 'a.txt'), 'one\n');
  git('init', '-q');
  git('add', '.');
  git('commit', '-qm', 'first');
  writeFileSync(join(folder, 'a.txt'), 'two\n');
  return folder;
}

const isBots = ({ tools }: ModelRequest) => tools.includes('zarize_start');
const call = (name: string, args: object): Reply => ({ tools: [{ name, args }] });
/**
 * Keeps the lines that tell how a turn or task ended; "Zarize task did not finish" passes by the
 * word "did". A line without text counts as empty and drops out.
 */
const reports = (lines: Line[]) =>
  lines.filter(({ text }) => /^Zarize (turn|task) (finished|did|cancel|fail)/.test(text ?? ''));

/**
 * Waits for the first pending card, allows it once, and returns its detail so that the caller can
 * check what the owner was shown.
 */
async function allow(page: Page): Promise<string> {
  const card = await until(
    async () =>
      (await rpc<{ pending: { card: { id: string; detail: string } }[] }>(page, 'host.snapshot')).pending[0]?.card,
    'A card',
  );
  await rpc(page, 'cards.answer', { cardId: card.id, choice: 'once' });
  return card.detail;
}

it('a bot hands over work, and its chat gets each result once, also after a kill', async () => {
  let project = '';
  let session = '';
  let chosen = '';
  // Holds back the reply to "Look longer" until the very end, so that turn is still running when
  // the application is killed or told to stop.
  const held = gate();
  const model = await startFakeModel((request) => {
    const { last, tools } = request;
    if (tools.length === 0) return '{"decision":"ask"}';
    if (!isBots(request)) {
      if (last.includes('Review')) return call('project_diff', { staged: false });
      if (last.includes('Look longer')) return { after: held, text: 'too late' };
      return last.includes('+two') ? 'One line changed' : 'Looked again';
    }
    if (last.startsWith('Ask for a review'))
      return call('zarize_start', { project, task: 'Review', rights: 'read', model: chosen });
    // The slice keeps the space after the colon: "Go on: Look longer" reaches the task as " Look
    // longer", the exact text that later steps search for.
    if (last.startsWith('Go on:'))
      return call('zarize_control', { action: 'resume', session, message: last.slice('Go on:'.length) });
    // Repeats the start of whatever else reaches the bot, so that news from a task also turns up
    // in the bot's own answer.
    return `Heard ${last.slice(0, 200)}`;
  });
  onTestFinished(model.close);
  const application = await startApplication({ language: 'en', env: model.env });
  const { page, sandbox } = application;
  project = makeProject(sandbox.path('home', 'project'));
  const { config } = await rpc<{ config: { primaryChat: string } }>(page, 'bots.create', { name: 'Ada' });
  const chatId = config.primaryChat;
  const heard = (at: Page, words: string) =>
    until(async () => (await linesOf(at, chatId)).find(({ t, text }) => t === 'text' && text?.includes(words)), words);

  await step('asks for a review', async () => {
    const { models } = await rpc<{ models: { provider: string; id: string }[] }>(page, 'catalog.get');
    chosen = `${models[0]!.provider}/${models[0]!.id}`;
    await rpc(page, 'chat.send', { chatId, text: 'Ask for a review' });
    expect(await allow(page)).toMatch(new RegExp(`^Project: ${project}\nRights: read only.*\nmodel: ${chosen}\n`));
    await heard(page, 'One line changed');
    session = (await linesOf(page, chatId)).find(({ zarize }) => zarize)!.zarize!;
    // The task makes two requests, one that calls project_diff and one that answers from the diff.
    // Both must offer just these three tools, as the rights were "read".
    const own = model.requests.filter((request) => request.tools.length > 0 && !isBots(request));
    expect(own.map(({ tools }) => tools.join())).toEqual(Array(2).fill('project_diff,project_files,read_file'));
  });

  await step('takes the task over and hands it back', async () => {
    await page.getByRole('button', { name: 'Bot', exact: true }).click();
    await page.getByText('Ada').first().click();
    await page.getByRole('button', { name: 'View task in Zarize' }).click();
    await page.getByText('Task from a bot').waitFor();
    await page.getByRole('button', { name: 'Take over' }).click();
    await page.getByRole('button', { name: 'Hand back to Bot' }).waitFor();
    // The session is in the owner's hands now, so the bot's attempt to resume it has to come back
    // with that reason.
    await rpc(page, 'chat.send', { chatId, text: 'Go on: Look' });
    await heard(page, 'The user took over this session');
    await page.getByRole('button', { name: 'Hand back to Bot' }).click();
    await page.getByRole('button', { name: 'Take over' }).waitFor();
  });

  const third = await step('kills the application', async () => {
    await rpc(page, 'chat.send', { chatId, text: 'Go on: Look longer' });
    // The kill must hit a running turn, so this waits until the model has received the task's
    // request.
    await until(
      async () => model.requests.find(({ last, ...request }) => last === ' Look longer' && request),
      'The turn',
    );
    application.process.kill('SIGKILL');
    const again = await application.restart({ env: model.env, language: 'en' });
    await heard(again.page, 'interrupted when the app quit');
    // The second restart shows whether the interruption, already reported after the first one, is
    // reported again.
    const third = await again.restart({ env: model.env, language: 'en' });
    expect(reports(await linesOf(third.page, chatId)).map(({ text }) => text)).toEqual([
      'Zarize turn finished',
      'Zarize task did not finish',
    ]);
    return third;
  });

  await step('stops all', async () => {
    await rpc(third.page, 'chat.send', { chatId, text: 'Go on: Look longer' });
    // The model outlives the restarts and keeps its requests, so index 0 is the killed turn and
    // index 1 the new one.
    await until(async () => model.requests.filter(({ last }) => last === ' Look longer')[1], 'The second turn');
    await rpc(third.page, 'host.stopAll');
    // Two reports are there from before, so the one at index 2 belongs to the stop.
    await until(async () => reports(await linesOf(third.page, chatId))[2], 'The end');
    expect(existsSync(join(project, '.git/index.lock'))).toBe(false);
    // Opened only after the end was reported; earlier, the turn could have ended by its own reply
    // instead of by the stop.
    held.open();
  });
}, 180_000);
