/*
 * Runs the host against a fake world with scripted bot replies and in-memory screens, and checks
 * who sees a screen, who may act on it and where a typed secret ends up. Most tests go through
 * start, which opens the screen, attaches a local client and gives back helpers that send requests
 * under a chosen client id. Work goes on in the background, so a test calls settle before it looks
 * at the outcome. Time passes only through the world's clock, which lets the idle limit be tested
 * without waiting.
 */
import type { BotFrame, HostEvent, HostSnapshot } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it, vi } from 'vitest';
import { createMemoryScreens } from '../../in-memory/index.ts';
import type { Gateway } from '../../ports/index.ts';
import { calls, createWorld, linesOf, newBot, says, settle } from '../fake-world.ts';

beforeEach(() => setLang('en'));

const MINUTE = 60_000;
const secret = 'correct horse battery';
const field = { name: 'Password', secret: true };

/** The bot wants to type into a password box of its screen. */
const asking =
  (gen: number): Gateway =>
  async ({ callId }, { run }) => ({
    verdict: 'ask',
    why: 'secret',
    card: {
      kind: 'secret',
      id: 'c1',
      runId: run.id,
      callId,
      status: 'pending',
      screenId: `screen:${run.botId}`,
      gen,
      ref: 3,
      tab: 't1',
      el: field,
      url: 'https://shop.test/',
      site: 'shop.test',
      field: 'Password',
    },
  });

/**
 * Starts a process whose first reply leads to a secret card and whose second ends the run. The
 * card carries the given generation, and the tests rely on the opened memory screen standing at 2,
 * so that 1 makes the card outdated.
 */
async function start(gen = 2, fillSecret = vi.fn(async (..._: unknown[]) => ({}))) {
  const world = createWorld();
  const screens = createMemoryScreens({ fillSecret });
  const replies = [calls('ask_owner'), says('Signed in.')];
  const process = await world.start({ replies, screens: screens.provider, gateway: () => asking(gen) });
  const { botId, chatId } = await newBot(process);
  await screens.provider.open(botId);
  const frames: BotFrame[] = [];
  const events: HostEvent[] = [];
  const attach = (id: string, device = 'local') =>
    process.host.attach({
      id,
      device,
      // All attached clients share the events and frames arrays, so these show what was sent to
      // anyone.
      send: (event) => void events.push(event),
      frame: (frame) => void frames.push(frame),
    });
  attach('wc:1');
  // Gives the error code as plain text when a request is refused, so 'invalid' means a thrown
  // HostError, while { ok: false, why } is an ordinary result.
  const as = async (id: string, method: string, params: object = { botId }) => {
    const response = await process.host.handle(id, { method, params });
    return response.ok ? response.result : response.error.code;
  };
  await as('wc:1', 'host.subscribe', { chats: [], deltas: false });
  const ask = async () => {
    await process.ask('chat.send', { chatId, text: 'Sign in' });
    await settle();
  };
  const lines = () => linesOf(process, chatId);
  // Undefined once no card is pending in the snapshot, which is how a test sees that it was
  // answered.
  const card = async () => ((await process.ask('host.snapshot')) as HostSnapshot).pending[0]?.card.status;
  return {
    ...process,
    world,
    screen: screens.get(botId)!,
    botId,
    chatId,
    events,
    frames,
    attach,
    as,
    say: ask,
    card,
    lines,
    fillSecret,
  };
}

it('shows the screen to those who watch it, while it is awake', async () => {
  const { as, screen, frames, attach } = await start();
  const wish = { botId: screen.botId, fps: 100, maxWidth: 10 };
  // A rate of 0 is refused, while the 100 in the wish is clamped and accepted.
  expect(await as('wc:1', 'screen.watch', { ...wish, fps: 0 })).toBe('invalid');
  expect(await as('wc:1', 'screen.watch', wish)).toMatchObject({ status: 'live', holder: 'bot' });
  const paint = async (at: number) => {
    await settle();
    screen.paint(at);
    await settle();
  };
  await paint(1);
  // The same wish again must not restart the stream or its count: the next frame still gets number
  // 2.
  await as('wc:1', 'screen.watch', wish);
  await paint(2);
  // The paint at 3 falls while the screen sleeps and reaches nobody. After waking, the stream
  // starts again without a new request, and the paint at 4 gets number 3.
  screen.sleep();
  await paint(3);
  screen.wake();
  await paint(4);
  await as('wc:1', 'screen.unwatch');
  await paint(5);
  expect(frames.map(({ n, at }) => [n, at])).toEqual([
    [1, 1],
    [2, 2],
    [3, 4],
  ]);
  // Attaching returns the function that detaches the client. Once it has been called, the paint at
  // 6 adds no frame.
  const leave = attach('wc:2');
  await as('wc:2', 'screen.watch', wish);
  leave();
  await paint(6);
  expect(frames).toHaveLength(3);
});

it('takes input only from whoever holds the screen, and gives it back when they leave', async () => {
  const { host, screen, botId, as, say, card, world, lines, attach } = await start();
  const move = { t: 'mouse', kind: 'move', x: 0.5, y: 0.5 };
  // Dropped, since the bot still holds the screen at this point.
  host.input('wc:1', botId, [move]);
  await say();
  attach('remote:a', 'remote:phone');
  attach('remote:b', 'remote:phone');
  attach('remote:c', 'remote:other');
  await as('remote:a', 'screen.take');
  expect(await card()).toBe('human');
  // Only remote:b gets through, because it shares the holder's device. The local client and the
  // other phone do not, and the event with nothing but a type is thrown away.
  for (const client of ['wc:1', 'remote:b', 'remote:c']) host.input(client, botId, [move, { t: 'mouse' }]);
  // The move is entered under the holder's id remote:a, although remote:b sent it.
  expect(screen.inputs).toEqual([['remote:a', move]]);

  world.clock.advance(10 * MINUTE);
  // A batch is cut to its first 200 events, which with the earlier move makes 201. It also
  // restarts the idle count at minute 10.
  host.input('remote:a', botId, Array(250).fill(move));
  expect(screen.inputs).toHaveLength(201);
  // Minute 24 is long after the takeover but only 14 minutes after the last input, so the person
  // keeps the screen. Two more minutes pass the limit of 15.
  world.clock.advance(14 * MINUTE);
  await settle();
  expect(screen.control.holder()).not.toBe('bot');
  world.clock.advance(2 * MINUTE);
  await settle();
  expect([screen.control.holder(), await card()]).toEqual(['bot', 'pending']);
  expect(await lines()).toContain('line Nothing was done for 15 minutes, so the screen went back to the bot');
});

it('types a secret that nobody else gets to see', async () => {
  const { as, say, fillSecret, world, attach, card, events, lines } = await start();
  await say();
  attach('remote:a', 'remote:phone');
  const fill = { cardId: 'c1', value: secret, submit: true };
  // A remote client may not send the value in the clear, and nothing sealed came with it.
  expect(await as('remote:a', 'cards.secret', fill)).toBe('invalid');
  // One character more than the 4000 that fit.
  expect(await as('wc:1', 'cards.secret', { ...fill, value: 'x'.repeat(4001) })).toBe('invalid');
  await as('wc:1', 'screen.take');
  // The takeover has marked the card as being in a person's hands, so it can't be filled until the
  // screen is given back.
  expect(await as('wc:1', 'cards.secret', fill)).toEqual({ ok: false, why: 'busy' });
  // Giving the screen back answers the card as done, and the run goes on without a value being
  // typed.
  await as('wc:1', 'screen.release');
  await settle();
  // The owner has done it there, so that the bot looks for itself.
  expect(await card()).toBeUndefined();
  expect(fillSecret).not.toHaveBeenCalled();
  expect(await lines()).toContain('text Signed in.');
  // Looks through stored files, logs and events alike, since each is a place where the value could
  // be left behind.
  expect(JSON.stringify([[...world.disk.files], world.logs, events])).not.toContain(secret);
});

it.each([
  [2, 'filled'],
  [1, 'failed'],
])('fills only the page for which the card was made (generation %i: %s)', async (gen, status) => {
  // With generation 1 this is not reached, as the card's generation is compared before anything is
  // typed.
  const fillSecret = vi.fn(async (_ref: unknown, value: unknown) => {
    if (gen === 2) return {};
    throw new Error(`Cannot type ${value}`);
  });
  const { as, say, world, events, lines } = await start(gen, fillSecret);
  await say();
  // The answer is ok in both cases, because the run goes on either way; only filled tells whether
  // the value was typed.
  expect(await as('wc:1', 'cards.secret', { cardId: 'c1', value: secret })).toEqual({ ok: true, filled: gen === 2 });
  await settle();
  expect(fillSecret).toHaveBeenCalledTimes(gen === 2 ? 1 : 0);
  const update = events.findLast((event) => event.t === 'event' && event.ev.t === 'card_update');
  expect(update).toMatchObject({ ev: { patch: { status } } });
  expect(await lines()).toContain('text Signed in.');
  expect(JSON.stringify([[...world.disk.files], world.logs, events])).not.toContain(secret);
});

it('asks for a secret in place of a call that would type it, and keeps the screen for that run meanwhile', async () => {
  const box = { name: 'Password', role: 'textbox', tag: 'INPUT', secret: true, editable: true, submit: false } as const;
  const fillSecret = vi.fn(async () => ({}));
  const describe = async () => ({ ...box, post: true, inFrame: false });
  const { provider, get } = createMemoryScreens({ describe, fillSecret });
  const replies = [calls('browser_tabs'), calls('browser_type', { ref: 3, text: 'a guess' }), says('Done.')];
  const tools = { toolset: undefined, gateway: undefined };
  const process = await createWorld().start({ replies, screens: provider, ...tools });
  const { botId, chatId } = await newBot(process);
  await process.ask('chat.send', { chatId, text: 'Sign in' });
  await settle();
  const [pending] = ((await process.ask('host.snapshot')) as HostSnapshot).pending;
  expect(pending?.card).toMatchObject({ kind: 'secret', site: 'shop.test', field: 'Password', ref: 3, tab: 't1' });
  // The paused run keeps its lease while the card waits, so no other run can use the screen in
  // between.
  expect(get(botId)?.state().busy).toBe(pending?.card.runId);
  await process.ask('cards.secret', { cardId: pending!.card.id, value: secret });
  await settle();
  // The box is passed along as it was described when the card was made, together with the page's
  // address, so that the fill can be tied to that box.
  const expected = expect.objectContaining({ expect: { ...(await describe()), url: 'https://shop.test/' }, tab: 't1' });
  // The owner's value is typed and the bot's own 'a guess' is not.
  expect(fillSecret).toHaveBeenCalledExactlyOnceWith(3, secret, expected);
  expect(await linesOf(process, chatId)).toContain('text Done.');
  expect(get(botId)?.state().busy).toBeUndefined();
});

it('does nothing on a screen that is given back once its owner has stopped it', async () => {
  const open = vi.fn(async (url: string) => ({ tab: 't1', url, title: '', text: 'Shop' }));
  const { provider, get } = createMemoryScreens({ open });
  const replies = [
    calls('browser_open', { url: 'https://a.test/' }),
    calls('browser_open', { url: 'https://b.test/' }),
  ];
  const tools = { toolset: undefined, gateway: undefined };
  const process = await createWorld().start({ replies: [...replies, says('Done.')], screens: provider, ...tools });
  const { botId, chatId } = await newBot(process);
  const { control } = await provider.open(botId);
  // Takes the screen before the message is sent, so that the run opens its page only after the
  // person lets go.
  const askHeld = async () => {
    await control.take({ device: 'local', client: 'wc:1' });
    await process.ask('chat.send', { chatId, text: 'Look' });
    await settle();
  };
  await askHeld();
  await process.ask('chat.stop', { chatId });
  // The first run was stopped while it waited. The release wakes it, and it must end there without
  // opening its page.
  await control.release();
  await settle();
  await askHeld();
  expect(open).not.toHaveBeenCalled();
  expect(get(botId)?.state().holder).not.toBe('bot');
  await control.release();
  await settle();
  // Replies are used up in order: the stopped run had a.test, so the second run is the one that
  // opens b.test.
  expect(open.mock.calls.map(([url]) => url)).toEqual(['https://b.test/']);
});
