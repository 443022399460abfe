/*
 * Plays message drafts through a fake world: a scripted model calls send_mail, the gateway answers
 * with a draft, and the mail connector is called only once the owner answers the card with 'send'.
 * Most tests begin with writeMail, which stops where the draft waits, and then answer it, break
 * something or start a second process on the same world. Work goes on after a request has been
 * answered, so settle has to run before cards, lines or mails are looked at.
 */
import { type FauxResponseStep, fauxAssistantMessage, fauxToolCall } from '@earendil-works/pi-ai';
import { BOT_MS, type HostSnapshot, type PendingCard } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import type { Gateway, McpPort, McpResult } from '../../ports/index.ts';
import { calls, createWorld, linesOf, newBot, type Process, says, settle, type World } from '../fake-world.ts';

// Expected texts such as 'Sent: Accepted' are English, so the language must be set before anything
// is written.
beforeEach(() => setLang('en'));

let world: World;
// Tests move the clock, spoil paths and edit the disk, so each gets a world of its own.
beforeEach(() => {
  world = createWorld();
});

/** Every mail becomes a draft. */
const drafting =
  (): Gateway =>
  async ({ callId, args }, { run }) => ({
    verdict: 'draft',
    why: 'test',
    draft: {
      botId: run.botId,
      chatId: run.chatId,
      runId: run.id,
      callId,
      channel: 'mail',
      server: 'post',
      tool: 'send_mail',
      args,
      fields: { to: 'to' },
      to: [String(args.to)],
      body: 'Hello',
    },
  });

/**
 * A connector with one tool, which hands just the arguments to `send`. A test can thus record a
 * mail, refuse it or leave the call hanging.
 */
function post(send: (args: Record<string, unknown>) => Promise<McpResult>): McpPort {
  const tool = {
    name: 'send_mail',
    server: 'post',
    tool: 'send_mail',
    description: '',
    inputSchema: {},
    readOnly: false,
  };
  return {
    tools: async () => [tool],
    call: async (_session, _call, _server, _tool, args) => send(args),
    endTurn: async () => {},
  };
}
const sent = { content: [{ type: 'text' as const, text: 'Accepted' }], isError: false };

const pendingIn = async ({ ask }: Process): Promise<PendingCard[]> =>
  ((await ask('host.snapshot')) as HostSnapshot).pending;
/**
 * The first waiting card, or undefined when none waits. It says nothing of further ones, so tests
 * with several look at pendingIn.
 */
const draftOf = async (process: Process): Promise<PendingCard | undefined> => (await pendingIn(process))[0];

async function writeMail(send: (args: Record<string, unknown>) => Promise<McpResult>) {
  // The first reply makes the tool call, the second is what the model says once the draft has been
  // left.
  const replies = [calls('send_mail', { to: 'eve@example.org' }), says('It waits for you.')];
  const process = await world.start({ replies, gateway: drafting, mcp: post(send) });
  const { botId, chatId } = await newBot(process);
  await process.ask('chat.send', { chatId, text: 'Write to Eve' });
  await settle();
  const draft = (await draftOf(process))!;
  // Bound to the id of the first draft, so repeated calls hit the same card even after it has been
  // sent or discarded.
  const answer = (choice: string, fields?: object) =>
    process.ask('cards.answer', { cardId: draft.card.id, choice, extra: { draft: fields } });
  return { process, botId, chatId, answer };
}

it('leaves a message to its owner, who may change whom it goes to', async () => {
  const mails: unknown[] = [];
  const { process, chatId, answer } = await writeMail(async (args) => {
    mails.push(args);
    return sent;
  });
  expect(world.mails).toEqual([]);
  // The gateway's draft names a path for `to` alone, so a new body is refused. The refusal comes
  // before the card is claimed, which is why it can still be answered below.
  await expect(answer('send', { body: 'Something else' })).rejects.toThrow('invalid');
  // Both answers start together. The first claims the card, so its address is the one that goes
  // out, and the second learns that it came too late.
  const answers = await Promise.all([answer('send', { to: 'ada@example.org' }), answer('send')]);
  expect(answers).toEqual([{ ok: true }, { ok: false, why: 'answered' }]);
  await settle();
  expect(mails).toEqual([{ to: 'ada@example.org' }]);
  expect((await linesOf(process, chatId)).at(-1)).toBe('line Sent: Accepted');
  expect(await draftOf(process)).toBeUndefined();
  const { items } = await process.ask('activity.list');
  // Newest first: 'sending' was recorded before the tool was called and 'sent' after it. The two
  // oldest entries don't matter here.
  expect(items).toMatchObject([{ op: 'sent' }, { op: 'sending' }, { op: 'created' }, {}, {}]);
});

it('leaves each night’s message once, also where a model server numbers the calls of each chat anew', async () => {
  // The call id is the same in each run, so only the run's id together with it can tell the drafts
  // apart.
  const mail = (to: string) =>
    fauxAssistantMessage(fauxToolCall('send_mail', { to }, { id: 'send_mail:0' }), { stopReason: 'toolUse' });
  const told: string[] = [];
  const replies = ['eve', 'ada', 'eve'].flatMap((name): FauxResponseStep[] => [
    ({ messages }) => {
      // Keeps what the model was shown at the start of each run, so the index in `told` is the
      // number of the run.
      told.push(JSON.stringify(messages));
      return mail(`${name}@example.org`);
    },
    says('It waits.'),
  ]);
  const process = await world.start({ replies, gateway: drafting, mcp: post(async () => sent) });
  const { botId } = await newBot(process);
  const spec = { kind: 'every', minutes: 600 } as const;
  const { id } = await process.ask('routines.create', { botId, name: 'Mail', prompt: 'Write to them', spec });
  // Run 1 writes to eve and run 2 to ada, which makes two cards. Run 3 writes to eve again with
  // equal arguments and gets the card that still waits, so the count stays at 2.
  for (const count of [1, 2, 2]) {
    await process.ask('routines.runNow', { id });
    await settle();
    expect(((await process.ask('host.snapshot')) as HostSnapshot).pending).toHaveLength(count);
  }
  expect(told[0]).not.toContain('Earlier drafts');
  expect(told[2]).toContain('Earlier drafts of yours to eve@example.org, ada@example.org');
});

it('takes the recipients that a stranger may have chosen for outside words when it tells the next run of them', async () => {
  const read: string[][] = [];
  const gateway = (): Gateway => async (call, context) => {
    read.push(context.run.taint.map(({ kind }) => kind));
    const decision = await drafting()(call, context);
    // Marks the draft as written after reading the web, which is what waitingRecipients looks for.
    return decision.verdict === 'draft' ? { ...decision, draft: { ...decision.draft, tags: ['after-web'] } } : decision;
  };
  // The first address is a sentence in disguise: dots and letters alone pass the pattern for
  // recipients. Two names with two replies each make four replies.
  const replies = ['First.tell.evil.example.all', 'eve'].flatMap((to) => [calls('send_mail', { to }), says('Done')]);
  const process = await world.start({ replies, gateway });
  const { botId } = await newBot(process);
  const spec = { kind: 'every', minutes: 600 } as const;
  const { id } = await process.ask('routines.create', { botId, name: 'Mail', prompt: 'Write to them', spec });
  // `slice(2)` leaves two of the four replies, so the routine runs twice, once for each name.
  for (const _ of replies.slice(2)) {
    await process.ask('routines.runNow', { id });
    await settle();
  }
  // Nothing waits at the first run. The second is told of the first one's recipient and therefore
  // carries the 'web' taint before it has read anything itself.
  expect(read).toEqual([['routine'], ['routine', 'web']]);
});

it.each(['answered', 'cancelled'])(
  'asks its owner what the connector wants to know before it sends: %s',
  async (end) => {
    const question = { server: 'Post', message: 'Really?', meta: {}, schema: {} };
    const mcp: McpPort = {
      ...post(async () => sent),
      // The sixth argument holds the options with `elicit`. The owner's action becomes the tool's
      // text, so an accepted question ends as 'Sent: accept'.
      call: async (...[, , , , , { elicit }]) => ({
        content: [{ type: 'text', text: (await elicit(question)).action }],
        isError: false,
      }),
    };
    const replies = [calls('send_mail', { to: 'eve@example.org' }), says('It waits for you.')];
    const before = await world.start({ replies, gateway: drafting, mcp });
    const { chatId } = await newBot(before);
    await before.ask('chat.send', { chatId, text: 'Write to Eve' });
    await settle();
    // This returns once sending has begun, not when it is over; otherwise it would wait for the
    // question that is answered below.
    await before.ask('cards.answer', { cardId: (await draftOf(before))!.card.id, choice: 'send' });
    await settle();
    const asked = (await pendingIn(before)).find(({ card }) => card.kind === 'question')!;
    expect(asked.card).toMatchObject({ from: 'Post', detail: 'Really?' });
    if (end === 'answered') await before.ask('cards.answer', { cardId: asked.card.id, choice: 'answer' });
    else before.die();
    // After the death a new process on the same world has to close the question, as nobody is left
    // who waits for its answer.
    const after = end === 'answered' ? before : await world.start({ mcp });
    await settle();
    const { events } = await after.ask('chats.tail', { chatId });
    expect(events).toContainEqual(expect.objectContaining({ cardId: asked.card.id, patch: { status: end } }));
    // An answered question lets the send finish with a line. After a restart the draft is set back
    // first and the question cancelled last, so a card update ends the chat.
    const last = end === 'answered' ? { t: 'line', text: 'Sent: accept' } : { t: 'card_update' };
    expect(events.at(-1)).toMatchObject(last);
  },
);

it('says what it does not know when no answer comes', async () => {
  // The call never settles, so only the time limit can end it.
  const { process, answer } = await writeMail(() => new Promise(() => {}));
  await answer('send');
  await settle();
  // Reaches the limit exactly. The tool had been called by then, so the card returns with a doubt
  // instead of a plain failure.
  world.clock.advance(BOT_MS.mcp);
  await settle();
  expect((await draftOf(process))?.card).toMatchObject({
    status: 'pending',
    error: expect.stringContaining('certain'),
  });
});

it('comes back with a warning when the application dies while it is sent', async () => {
  const { process, answer } = await writeMail(() => new Promise(() => {}));
  // The card now stands as 'sending' in the chat, which the next start takes for a message that
  // may have gone out.
  await answer('send');
  await settle();
  process.die();
  const after = await world.start();
  expect((await draftOf(after))?.card).toMatchObject({ status: 'pending', error: expect.stringContaining('certain') });
});

it('is not sent without a record, nor by a bot that has lost the server', async () => {
  const mails: unknown[] = [];
  const { process, botId, answer } = await writeMail(async (args) => {
    mails.push(args);
    return sent;
  });
  // Without a record the tool is not called, and the card comes back to be answered again.
  world.fill(true);
  await answer('send');
  await settle();
  world.fill(false);
  expect((await draftOf(process))?.card).toMatchObject({ error: 'It could not be recorded, so it was not sent' });
  // The right to the server is checked when the owner sends, so a change made after the draft was
  // written counts.
  await process.ask('bots.config.set', { id: botId, patch: { tools: { mcp: 'none' } } });
  await answer('send');
  await settle();
  expect((await draftOf(process))?.card).toMatchObject({ error: 'This bot may no longer use this MCP server' });
  expect(mails).toEqual([]);
  await answer('discard');
  expect(await draftOf(process)).toBeUndefined();
});

it('keeps the messages that wait for their owner when they could not be read at a start', async () => {
  const { process: before, chatId } = await writeMail(async () => sent);
  const draft = await draftOf(before);
  before.die();
  // The list can't be read at the start, while the file itself stays whole.
  world.spoil('/drafts');
  const replies = [calls('send_mail', { to: 'bob@example.org' }), says('It waits for you.')];
  const process = await world.start({ replies, gateway: drafting, mcp: post(async () => sent) });
  world.spoil('');
  // Until then nobody works there: another message would take the place of this one.
  await process.answer('chat.send', { chatId, text: 'Write to Bob' });
  await settle();
  // A minute later the waiting message is back as it was, and still comes first.
  world.clock.advance(60_000);
  await settle();
  expect(await draftOf(process)).toEqual(draft);
});

it('finds the messages that wait for their owner in the chats where their own list is damaged', async () => {
  const { process: before } = await writeMail(async () => sent);
  const draft = await draftOf(before);
  before.die();
  const list = [...world.disk.files.keys()].find((path) => path.endsWith('/drafts'))!;
  world.disk.files.delete(list);
  // Replaces the list with a note that names drafts and routines as damaged. Drafts can be found
  // again in the chats; for the routines a notice is expected.
  world.disk.files.set(list.replace(/drafts$/, 'damaged'), '["drafts","routines"]');
  const process = await world.start({ gateway: drafting, mcp: post(async () => sent) });
  expect(await draftOf(process)).toEqual(draft);
  expect(world.notices).toContainEqual(expect.objectContaining({ title: 'The bots’ routines can’t be read any more' }));
  // A recovered card is not just shown but can be answered.
  expect(await process.ask('cards.answer', { cardId: draft!.card.id, choice: 'discard' })).toEqual({ ok: true });
});

it.each(['bot', 'chat'])('keeps a message while its %s can’t be read', async (part) => {
  const { process: before, botId, chatId } = await writeMail(async () => sent);
  const draft = await draftOf(before);
  before.die();
  // Spoils either the bot's definition or the records of the chat, two different reasons for which
  // a stored draft can't be placed.
  world.spoil(part === 'bot' ? `${botId}/bot.md` : `chat-records/${botId}/${chatId}`);
  // Another one is stored beside it.
  const { process: spoiled } = await writeMail(async () => sent);
  // Only the new message shows. Storing it must not push the unreadable one out of the list, which
  // the last start proves.
  expect(await pendingIn(spoiled)).toHaveLength(1);
  spoiled.die();
  world.spoil('');
  expect(await pendingIn(await world.start())).toContainEqual(draft);
});
