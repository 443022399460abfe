/*
 * Sends interjections and queued messages to one chat at awkward moments, and checks in which
 * order they enter the turn and reach the model. One chat goes through three turns: one with
 * cards, one that is stopped and one that goes on. The checks at the end count over all of them,
 * so the steps build on one another.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { KvEvent } from '@lumivane/core/channels';
import { expect, it, onTestFinished } from 'vitest';
import { startFakeModel } from '../harness/fake-model.ts';
import { createSandbox, needShells, startApplication } from '../harness/index.ts';
import { gitProject, listenTo, processesIn } from './through-bridge.ts';

const sid = '.vibe::hub';
const bash = (command: string) => ({ tools: [{ name: 'Bash', args: { command } }] });
/**
 * Turns an event with id m1 that was taken into the running turn into 'm1 within', one that came
 * after it into plain 'm2', and drops other events.
 */
const injected = (events: KvEvent[]) =>
  events.flatMap((event) => (event.type === 'injected' ? `${event.id}${event.steer ? ' within' : ''}` : []));

it('keeps interjections and the queue in order around cards and Stop', { timeout: 300_000 }, async (test) => {
  const shells = needShells(test);
  const model = await startFakeModel();
  onTestFinished(model.close);
  const sandbox = createSandbox();
  const root = gitProject(sandbox, { 'a.txt': 'a', '.mcp.json': '{}' });
  const { page } = await startApplication({ sandbox, env: { ...shells, ...model.claudeEnv } });
  const chat = await listenTo(page, sid, root);
  const say = (id: string, mode: 'steer' | 'followUp') =>
    page.evaluate(({ sid, id, mode }) => window.kq.agent.steer(sid, id, `<${id}>`, [], mode), { sid, id, mode });
  const heard = () => JSON.stringify(model.requests.at(-1)!.body.messages).match(/(?<=<)m\d(?=>)/g);
  async function choose(option?: number) {
    const { id, options } = await chat.openCard();
    await chat.answer(id, 'allow', option === undefined ? undefined : options![option]);
    // Waits until this card is closed; otherwise the next openCard could find the same one again.
    await expect.poll(async () => (await chat.cards()).find((card) => card.id === id)?.closed).toBeTruthy();
  }

  // Before there is a shell, at a card, and behind a turn in which the project's configuration changes.
  model.reply(bash('touch made'));
  model.always('Noted.');
  const first = chat.send('Begin');
  await chat.openCard();
  expect(await say('m2', 'steer')).toBe(true);
  await choose(0);
  await chat.openCard();
  expect([await say('m3', 'followUp'), await say('m1', 'steer')]).toEqual([true, true]);
  // Parses to the same value as before but differs in its bytes, which is enough to bring up
  // another card.
  writeFileSync(join(root, '.mcp.json'), '{ }');
  await choose();
  await choose(1);
  // m1 was sent last but goes first, as it steers a shell already at work. m2 came before there
  // was a shell, so it is delivered like a queued message, ahead of m3.
  expect([injected(await first), heard()]).toEqual([
    ['m1 within', 'm2', 'm3'],
    ['m1', 'm2', 'm3'],
  ]);

  // A Stop takes the card, the interjection and the queue with it, and a late answer runs nothing.
  model.reply(bash('touch never'));
  const second = chat.send('Again');
  await choose(0);
  const { id } = await chat.openCard();
  await Promise.all([say('m4', 'steer'), say('m5', 'followUp')]);
  // Sent together on purpose, so that the approval arrives while the Stop is under way.
  await Promise.all([chat.stop(), chat.answer(id, 'allow')]);
  expect([injected(await second), await say('m6', 'steer')]).toEqual([[], false]);
  await chat.send('Go on');
  expect([heard(), existsSync(join(root, 'never')), processesIn(root)]).toEqual([['m1', 'm2', 'm3'], false, []]);

  const events = await chat.events();
  expect(events.map(({ seq }) => seq)).toEqual(events.map((_, index) => index + 1));
  // Three messages from send give three 'done' events: the queued m2 and m3 add none of their own.
  expect(events.filter(({ type }) => type === 'done' || type === 'error')).toMatchObject(
    Array(3).fill({ type: 'done' }),
  );
});
