/*
 * Drives bots in a running application and checks what they still know and have done after kills,
 * quits and a failed start. All tests but the last take an application from renewed, give its
 * model a script through start, create a bot over rpc and poll the chat's lines or the host's
 * snapshot until the expected state shows. Effects are also checked on disk, in the bot's
 * workspace and in the library. The last test makes its own sandbox, because it has to spoil a
 * file before the application starts.
 */
import { existsSync, globSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import type { Scripted } from '../harness/fake-model.ts';
import { createSandbox, startApplication } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { linesOf, rpc, until } from './steps.ts';

const renewed = renewedApplication(({ env }) => ({ env, language: 'en' }));

/**
 * The script is set once the application is up and before the test creates its bot, so that bot's
 * requests already meet it.
 */
async function start(answer: Scripted) {
  const application = await renewed();
  application.model.always(answer);
  return application;
}

it('a bot answers, asks before a command, and after a kill knows what it was allowed and may have done', async () => {
  const application = await start(({ last, tools }) => {
    // A request without tools asks for a decision on a command. The reply "ask" leads to the
    // approval cards that this test answers.
    if (tools.length === 0) return '{"decision":"ask"}';
    if (last.includes('Hello')) return 'Hello owner';
    // The first half leaves a trace that the command has begun, and the sleep keeps it from ending
    // before the kill.
    if (last.includes('Build slowly'))
      return { tools: [{ name: 'bash', args: { command: 'echo begun >> build.txt; sleep 60' } }] };
    if (last.includes('Uncertain')) return 'Let me look first';
    return last.includes('Write the log')
      ? { tools: [{ name: 'bash', args: { command: 'echo done >> log.txt' } }] }
      : 'All done';
  });
  const { page } = application;
  const { bot, config } = await rpc<{ bot: { id: string }; config: { primaryChat: string; workspace: string } }>(
    page,
    'bots.create',
    { name: 'Ada', instructions: 'Help me' },
  );
  const chatId = config.primaryChat;
  await rpc(page, 'chat.send', { chatId, text: 'Hello' });
  await until(async () => (await linesOf(page, chatId)).find((line) => line.text === 'Hello owner'));

  await rpc(page, 'chat.send', { chatId, text: 'Write the log' });
  const card = await until(async () => (await linesOf(page, chatId)).find((line) => line.t === 'card')?.card);
  expect(card.kind).toBe('approval');

  // The card is still unanswered at this point. After the restart the same card id must be
  // accepted, and the command must then run.
  application.process.kill('SIGKILL');
  const again = await application.restart();
  expect(await rpc(again.page, 'cards.answer', { cardId: card.id, choice: 'once' })).toMatchObject({ ok: true });
  await until(async () => (await linesOf(again.page, chatId)).find((line) => line.text === 'All done'));
  // The command appends, so a second run would show as a second "done".
  expect(readFileSync(`${config.workspace}/log.txt`, 'utf8')).toBe('done\n');

  // Gives the id of the first pending card of one kind, or undefined while there is none, which
  // keeps the caller's until waiting.
  const openCard = async (at: Page, kind: string) =>
    (await rpc<{ pending: { card: { id: string; kind: string } }[] }>(at, 'host.snapshot')).pending.find(
      (one) => one.card.kind === kind,
    )?.card.id;
  await rpc(again.page, 'chat.send', { chatId, text: 'Build slowly' });
  const asked = await until(() => openCard(again.page, 'approval'));
  await rpc(again.page, 'cards.answer', { cardId: asked, choice: 'once' });
  const build = `${config.workspace}/build.txt`;
  // False becomes undefined, the value by which the other polls say "not yet". Killing before the
  // file exists would test a command that never began.
  await until(async () => existsSync(build) || undefined);
  again.process.kill('SIGKILL');
  const third = await again.restart();
  // The command had written its line but not ended, so nobody can tell whether it did its work.
  // The owner gets an "uncertain" card instead of a silent second run.
  const doubt = await until(() => openCard(third.page, 'uncertain'));
  await rpc(third.page, 'cards.answer', { cardId: doubt, choice: 'continue' });
  await until(async () => (await linesOf(third.page, chatId)).find((line) => line.text === 'Let me look first'));
  // A single "begun" shows that choosing to continue did not run the command again.
  expect(readFileSync(build, 'utf8')).toBe('begun\n');
  expect(bot.id).toMatch(/^b_/);
}, 120_000);

it.each(['kill', 'quit'])(
  'tells a bot which background command a %s has ended',
  async (how) => {
    const application = await start(({ last, tools }) => {
      if (tools.length === 0) return '{"decision":"allow"}';
      if (last.includes('Start the server'))
        return { tools: [{ name: 'bash', args: { command: 'sleep 600', background: true } }] };
      // The s flag lets the match run across lines. The bot gives this answer only when one
      // message mentions both the restart and the command that was lost with it.
      return /restarted.*sleep 600/s.test(last) ? 'I will start it again' : 'It runs';
    });
    const { config } = await rpc<{ config: { primaryChat: string } }>(application.page, 'bots.create', { name: 'Ada' });
    const chatId = config.primaryChat;
    const said = (page: Page, text: string) =>
      until(async () => (await linesOf(page, chatId)).find((line) => line.text === text));
    await rpc(application.page, 'chat.send', { chatId, text: 'Start the server' });
    // The command may run at once or wait for a card, and whichever shows first decides. If "It
    // runs" wins, card is undefined and there is nothing to answer.
    const card = await Promise.race([
      said(application.page, 'It runs').then(() => undefined),
      until(async () => (await linesOf(application.page, chatId)).find((line) => line.t === 'card')?.card),
    ]);
    if (card) await rpc(application.page, 'cards.answer', { cardId: card.id, choice: 'once' });
    await said(application.page, 'It runs');
    // For "quit" nothing happens here, and ending the application is left to restart.
    if (how === 'kill') application.process.kill('SIGKILL');
    const again = await application.restart();
    await said(again.page, 'I will start it again');
  },
  120_000,
);

it('shows a bot the pictures that no model takes as they are, and goes on after one that nobody can read', async () => {
  const { page } = await start(({ last, body }) => {
    // A message's content is either plain text or a list of parts, and pictures occur only in
    // lists, so plain text adds nothing.
    const sent = body.messages.flatMap(({ content }) => (typeof content === 'string' ? [] : (content ?? [])));
    // Fifteen characters are exactly "data:image/png;", enough to tell the type without the data.
    const types = sent.flatMap(({ image_url }) => image_url?.url.slice(0, 15) ?? []);
    return `${last.slice(0, 5)}: ${types}`;
  });
  const { config } = await rpc<{ config: { primaryChat: string; workspace: string } }>(page, 'bots.create', {
    name: 'Ada',
  });
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"><rect width="9" height="9"/></svg>';
  writeFileSync(join(config.workspace, 'drawing.svg'), drawing);
  writeFileSync(join(config.workspace, 'broken.avif'), 'no picture at all');
  const answers: (string | undefined)[] = [];
  // "First" and "Later" have five letters each, which is what the script cuts from the message.
  // The second round sends no images of its own.
  for (const [text, ...images] of [['First', 'drawing.svg', 'broken.avif'], ['Later']]) {
    await rpc(page, 'chat.send', { chatId: config.primaryChat, text, images });
    const answer = async () =>
      (await linesOf(page, config.primaryChat)).find((line) => line.text?.startsWith(`${text}:`));
    answers.push((await until(answer)).text);
  }
  // Two files were sent but one picture arrived: the drawing as PNG, and nothing for the broken
  // file. The later answer still lists the PNG, because the earlier messages go to the model
  // again.
  expect(answers).toEqual(['First: data:image/png;', 'Later: data:image/png;']);
}, 60_000);

it('writes cards into the library that the window shows, and takes them back', async () => {
  const { page, sandbox } = await start(({ last, tools }) => {
    if (tools.length === 0) return '{"decision":"allow"}';
    if (last.includes('Make a collection')) return { tools: [{ name: 'app_create_set', args: { name: 'Herbs' } }] };
    if (last.includes('Make a map'))
      return { tools: [{ name: 'app_create_map', args: { set: 'Herbs', title: 'Kitchen' } }] };
    if (last.includes('Add a card'))
      return {
        tools: [
          { name: 'app_add_cards', args: { set: 'Herbs', map: 'Kitchen', cards: [{ title: 'Thyme', note: 'dry' }] } },
        ],
      };
    return 'All done';
  });
  const { config } = await rpc<{ config: { primaryChat: string } }>(page, 'bots.create', { name: 'Ada' });
  const chatId = config.primaryChat;
  const runs: string[] = [];
  // The order matters: the map goes into the collection, and the card into the map. The run ids
  // end up in runs in the same order.
  for (const text of ['Make a collection', 'Make a map', 'Add a card']) {
    await rpc(page, 'chat.send', { chatId, text });
    // Right after sending, the last line can still be the end of the previous run. A "done" counts
    // only with a run id not yet collected.
    const end = await until(async () => {
      const last = (await linesOf(page, chatId)).at(-1);
      return last?.status === 'done' && !runs.includes(last.runId!) ? last : undefined;
    });
    runs.push(end.runId!);
  }
  await page.getByText('Herbs').first().waitFor();
  // Lists the files among the library's cards and maps whose content includes the text.
  const holding = (text: string) =>
    globSync(join(sandbox.library, '*/{cards,maps}/*')).filter((path) => readFileSync(path, 'utf8').includes(text));
  expect(holding('Thyme')).toHaveLength(1);

  const takeBack = (runId?: string) => rpc(page, 'activity.rewindLibrary', { runId });
  // The newest run goes first. Nothing has touched its card since, so nothing is skipped.
  expect(await takeBack(runs[2])).toMatchObject({ skipped: [] });
  expect(holding('Thyme')).toEqual([]);
  const map = holding('Kitchen').find((path) => path.endsWith('.json')) as string;
  // Changes the map outside the bot's run, so taking that run back must leave the file alone and
  // name it as skipped.
  writeFileSync(map, readFileSync(map, 'utf8').replace('Kitchen', 'My kitchen'));
  const root = holding('Kitchen').find((path) => path.endsWith('.md')) as string;
  // A map that stays keeps its centre.
  expect(await takeBack(runs[1])).toEqual({ restored: [], skipped: [map.slice(sandbox.library.length + 1)] });
  expect(holding('My kitchen')).toEqual([map]);
  expect(existsSync(root)).toBe(true);
}, 120_000);

it('tries again after the bots could not start', async () => {
  const sandbox = createSandbox();
  const identity = sandbox.path('data/bots/host.json');
  mkdirSync(dirname(identity), { recursive: true });
  // A link that points to itself cannot be opened, so reading or writing this file fails for as
  // long as the link is there.
  symlinkSync(identity, identity);
  const { page } = await startApplication({ sandbox });
  await expect(rpc(page, 'host.snapshot')).rejects.toThrow('offline');
  // With the link gone, the next call has to succeed in the same application, without a restart.
  rmSync(identity);
  expect(await rpc(page, 'host.snapshot')).toMatchObject({ bots: [] });
});
