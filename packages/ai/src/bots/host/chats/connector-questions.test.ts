/*
 * These tests play a connector that asks the owner something in the middle of a tool call, and
 * check what the owner sees and what the connector hears. ask builds a world with one such call
 * and returns the card that waits, if there is one, along with the list of replies the connector
 * got. answer then acts as the owner through the same request a client would use. The cases cover
 * a form, a plain yes or no, silence, a stopped chat and a run at which nobody is present.
 */
import type { BotListEntry, HostSnapshot } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import type { McpElicitation, McpPort } from '../../ports/index.ts';
import { calls, createWorld, linesOf, type Process, says, settle } from '../fake-world.ts';

beforeEach(() => setLang('en'));

/**
 * The default is a number that occurs nowhere else, so a test can search the card for it. Only
 * seats must be filled in; size may stay empty.
 */
const schema = {
  properties: {
    seats: { type: 'integer', title: 'Seats', minimum: 1, default: 990099 },
    size: { type: 'string', enum: ['s', 'l'] },
  },
  required: ['seats'],
};
const form: McpElicitation = { server: 'Desk', message: 'How many, ⟦owner⟧?', meta: {}, schema };
/**
 * Without any fields the question becomes a plain yes or no.
 */
const consent: McpElicitation = { server: 'Desk', message: 'Really book it?', meta: {}, schema: {} };

/** A bot whose connector asks back, and what it was told. */
async function ask(question: McpElicitation, by: 'owner' | 'bot' = 'owner') {
  const world = createWorld();
  const heard: unknown[] = [];
  const mcp: McpPort = {
    tools: async (servers) =>
      (servers ?? []).map((server) => ({
        ...{ name: 'mcp__desk__book', server, tool: 'book', description: '', readOnly: false },
        inputSchema: { type: 'object', properties: {} },
      })),
    async call(_session, _id, _server, _tool, _args, { elicit }) {
      // The call stays open until the question is settled, so heard remains empty as long as the
      // card waits.
      heard.push(await elicit(question));
      return { content: [{ type: 'text', text: 'Told' }], isError: false };
    },
    endTurn: async () => {},
  };
  // Both bots draw on one list of replies. In the 'bot' case Ben first hands the booking to Ada
  // and says so, and then Ada calls the connector in a chat of her own that has an asker. The
  // gateway allows everything, so no approval card comes before the question.
  const process = await world.start({
    mcp,
    toolset: undefined,
    gateway: () => async () => ({ verdict: 'allow', why: 'test' }),
    replies:
      by === 'owner'
        ? [calls('mcp__desk__book'), says('Done.')]
        : [calls('bot_send', { bot: 'Ada', text: 'Book' }), says('Asked.'), calls('mcp__desk__book'), says('Done.')],
  });
  const tools = { mcp: ['desk'] };
  const ada = (await process.ask('bots.create', { name: 'Ada', config: { tools } })) as BotListEntry;
  const ben = (await process.ask('bots.create', { name: 'Ben' })) as BotListEntry;
  await process.ask('chat.send', { chatId: (by === 'owner' ? ada : ben).config!.primaryChat!, text: 'Book a table' });
  await settle();
  const { chats, pending } = (await process.ask('host.snapshot')) as HostSnapshot;
  const chatId = by === 'owner' ? ada.config!.primaryChat! : chats.find(({ asker }) => asker)!.id;
  // The card is undefined when nothing waits, which is what the last test expects.
  return { world, process, heard, chatId, card: pending[0]?.card };
}

const answer = async (process: Process, cardId: string, choice: string, answers?: string[][]) => {
  const result = await process.ask('cards.answer', { cardId, choice, ...(answers && { extra: { answers } }) });
  await settle();
  return result;
};

it('hands a connector’s question to the owner in the connector’s name, and the answer to nobody else', async () => {
  const { process, heard, chatId, card, world } = await ask(form);
  expect(card).toMatchObject({ kind: 'question', from: 'Desk', detail: form.message, steps: [{ own: true }, {}] });
  // What the connector would like to hear is no answer of the owner's.
  expect(JSON.stringify(card)).not.toContain('990099');
  // Answers go by position: first seats, then size. Here 'none' is no integer, and in the next
  // line the required seats are empty. Both are refused with 'form' and leave the question open,
  // as the third attempt shows.
  expect(await answer(process, card!.id, 'answer', [['none'], []])).toEqual({ ok: false, why: 'form' });
  expect(await answer(process, card!.id, 'answer', [[], ['s']])).toEqual({ ok: false, why: 'form' });
  expect(heard).toEqual([]);
  expect(await answer(process, card!.id, 'answer', [['770077'], []])).toEqual({ ok: true });
  // The text has become a number as the schema asks, and the empty optional size is left out.
  expect(heard).toEqual([{ action: 'accept', content: { seats: 770077 } }]);
  expect((await linesOf(process, chatId)).slice(-2)).toEqual(['text Done.', 'run done']);
  // The owner's answer is for the connector alone, so its value must not turn up in any file on
  // the disk.
  expect([...world.disk.files.values()].join()).not.toContain('770077');
});

it.each<[string, McpElicitation, (given: Awaited<ReturnType<typeof ask>>) => unknown, string]>([
  ['says no', consent, ({ process, card }) => answer(process, card!.id, 'skip'), 'decline'],
  ['says yes', consent, ({ process, card }) => answer(process, card!.id, 'answer'), 'accept'],
  ['says nothing for minutes', form, ({ world }) => world.clock.advance(6 * 60_000), 'cancel'],
  ['stops the bot', form, ({ process, chatId }) => process.ask('chat.stop', { chatId }), 'cancel'],
])('tells the connector what the owner did who %s', async (_, question, act, action) => {
  const given = await ask(question);
  await act(given);
  await settle();
  expect(given.heard).toMatchObject([{ action }]);
  // However the question ends, its card must not stay among the waiting ones.
  expect(((await given.process.ask('host.snapshot')) as HostSnapshot).pending).toEqual([]);
});

it('says in the chat what a connector wanted to know while nobody was there', async () => {
  const { process, heard, chatId, card } = await ask(form, 'bot');
  // With nobody present no card appears, and the connector is told 'cancel' at once rather than
  // after the wait.
  expect([card, heard]).toEqual([undefined, [{ action: 'cancel' }]]);
  const told = (await linesOf(process, chatId)).find((line) => line.startsWith('line'));
  expect(told).toMatch(/^line The connector “Desk” asked: “How many, .*Seats.*Nobody was there/);
});
