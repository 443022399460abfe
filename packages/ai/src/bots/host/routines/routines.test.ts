/*
 * Drives a bot host through scripted days in a simulated world and checks what its routines do:
 * when they run, what they tell their owner, and how they get over crashes, full disks, wrong
 * clocks and failing models. A test starts a process with a queue of model replies, creates a bot
 * and a routine, and lets time go by on the world's clock. It then reads the outcome back through
 * the same requests a client would send, mainly the routine's list of runs and the lines in the
 * owner's chat. Clock, disk, sent mails and notices belong to the world and not to the process, so
 * a second process started in the same test carries on from what the first one left.
 */
import { fauxAssistantMessage } from '@earendil-works/pi-ai';
import type { BotConfig, BotRoutine, HostSnapshot, PendingCard } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it, vi } from 'vitest';
import { calls, createWorld, linesOf, newBot, type Process, says, settle, type World } from '../fake-world.ts';

const HOUR = 60 * 60_000;
const hourly = { kind: 'every', minutes: 60 } as const;

// The expectations below compare English wording, so the language has to be fixed before each
// test.
beforeEach(() => setLang('en'));

let world: World;
beforeEach(() => {
  world = createWorld();
});

/**
 * Fields in `more` are spread last and so replace the defaults, `spec` included. That also lets a
 * test pass invalid fields, since `more` is loosely typed and the cast checks nothing.
 */
const newRoutine = ({ ask }: Process, botId: string, more = {}) =>
  ask('routines.create', { botId, name: 'Mail', prompt: 'Read my mail', spec: hourly, ...more }) as Promise<BotRoutine>;
/**
 * Takes the first routine listed, which is enough for tests that create one. With an empty list
 * the `!` hides an undefined that fails at the first property read.
 */
const routineOf = async ({ ask }: Process) => (await ask('routines.list'))[0]!;

/**
 * Moves the clock in steps of at most five minutes and lets pending work settle after each, so
 * timers and the runs they start interleave as they would in real time. 61 minutes become twelve
 * steps of five and one of one. A single jump would look like a computer that had slept, which is
 * a case with its own test.
 */
async function pass(ms: number): Promise<void> {
  const step = 5 * 60_000;
  for (let left = ms; left > 0; left -= step) {
    world.clock.advance(Math.min(left, step));
    await settle();
  }
}

it('runs when it is due, and puts its result before the owner and before the next conversation', async () => {
  const process = await world.start({ replies: [says('Two mails.'), says('Yes.')] });
  const { botId, chatId } = await newBot(process);
  await process.ask('host.presence', { active: false });
  await newRoutine(process, botId);
  await pass(HOUR + 60_000);
  const { runs, next } = await routineOf(process);
  expect(runs).toMatchObject([{ status: 'ok', scheduledAt: expect.any(Number) }]);
  expect(next).toBeGreaterThan(world.clock.now());
  expect(await linesOf(process, chatId)).toEqual(['card routine']);
  // The run has a chat of its own. The owner's chat holds just the card, so the instructions given
  // to the model have to be looked for here.
  const told = JSON.stringify(await linesOf(process, runs[0]!.chatId));
  expect(told).toContain('This is a run of the routine');

  await process.ask('chat.send', { chatId, text: 'Any news?' });
  await settle();
  // The scripted answer to the owner is "Yes.", so "Two mails." can be in this chat's transcript
  // only because the routine's result was put there.
  const transcript = JSON.stringify([...world.disk.files].filter(([path]) => path.endsWith(`${chatId}/transcript`)));
  expect(transcript).toContain('Two mails.');
});

it('tells its owner of a run that failed, and of one that the application took with it', async () => {
  const fails = fauxAssistantMessage('I begin.', { stopReason: 'error', errorMessage: 'invalid key' });
  // The second reply is a promise that never resolves, which keeps the second run under way until
  // the process dies.
  const before = await world.start({ replies: [fails, () => new Promise(() => {})] });
  const { botId, chatId } = await newBot(before);
  await newRoutine(before, botId);
  // Covers the due times at one and two hours: the first run gets the error, the second hangs.
  await pass(2 * HOUR + 60_000);
  before.die();
  const after = await world.start();
  await settle();
  const { events } = await after.ask('chats.tail', { chatId });
  expect(events).toMatchObject([
    { card: { status: 'error', error: 'invalid key', summary: 'The routine “Mail” failed this time\n\nI begin.' } },
    { card: { status: 'interrupted', summary: 'This run was interrupted' } },
  ]);
});

// Two due times pass without room and a third with it. Without room for runs, each missed time
// leaves its own line; without room in the library, the two share one.
it.each([
  ['for its runs', '/runs/', ['broken routine', 'broken routine', 'card routine']],
  ['in the library', '/chat', ['broken routine', 'card routine']],
])('tells its owner once when it could not begin, since there was no room %s', async (_where, path, told) => {
  const process = await world.start({ replies: [says('Two mails.')] });
  const { botId, chatId } = await newBot(process);
  await newRoutine(process, botId);
  world.fill(true, path);
  await pass(2 * HOUR + 10 * 60_000);
  world.fill(false);
  await pass(HOUR);
  expect(await linesOf(process, chatId)).toEqual(told);
  const { runs } = await routineOf(process);
  // What the second missed time is recorded as may differ between the two rows, so either status
  // is accepted, but it must be there and the third must succeed.
  expect(runs.map(({ status }) => status)).toEqual(['error', expect.stringMatching(/error|skipped/), 'ok']);
});

it('is made up for once there is room, when the application starts on a full disk', async () => {
  const before = await world.start();
  const { botId, chatId } = await newBot(before);
  await newRoutine(before, botId);
  world.dieAt('/runs/');
  await pass(HOUR + 60_000);
  world.fill(true);
  const after = await world.start({ replies: [says('Two mails.')] });
  world.fill(false);
  // Only 62 minutes have gone by since the routine was made, so the next regular time at 120
  // minutes is still far off and the card must belong to the missed one.
  await pass(60_000);
  expect(await linesOf(after, chatId)).toEqual(['card routine']);
});

it('keeps the computer awake from ten minutes before it is due', async () => {
  let isSoon = false;
  const process = await world.start({ changed: ({ dueSoon }) => (isSoon = dueSoon) });
  const { botId } = await newBot(process);
  await newRoutine(process, botId);
  // After 45 minutes there are 15 left, which is too early; six more leave nine, which is inside
  // the ten minutes.
  await pass(45 * 60_000);
  expect(isSoon).toBe(false);
  await pass(6 * 60_000);
  expect(isSoon).toBe(true);
});

it('keeps the application at work from its only time to the end of its run', async () => {
  const atWork: boolean[] = [];
  const process = await world.start({
    replies: [says('Two mails.')],
    changed: ({ running, routines }) => atWork.push(running + routines > 0),
  });
  const { botId } = await newBot(process);
  await newRoutine(process, botId, { spec: { kind: 'once', at: world.clock.now() + HOUR } });
  // Marks where the routine is already counted, so that idle states from before its creation don't
  // enter the comparison below.
  const since = atWork.lastIndexOf(true);
  await pass(HOUR + 60_000);
  // The first idle state must directly follow the last busy one, so there is no gap between
  // waiting and running. Busy, busy, idle gives 2 = 1 + 1, while busy, idle, busy, idle gives 1
  // against 2 + 1 and fails.
  expect(atWork.slice(since).indexOf(false)).toBe(atWork.slice(since).lastIndexOf(true) + 1);
  expect(atWork.at(-1)).toBe(false);
});

it('finds its owner after their conversation was deleted', async () => {
  const process = await world.start({ replies: [says('Two mails.')] });
  const { botId, chatId } = await newBot(process);
  await process.ask('chats.remove', { chatId });
  await newRoutine(process, botId);
  await pass(HOUR + 60_000);
  // The old chat id is of no use after the removal, so the bot's present chat is read from its
  // configuration once the run is over.
  const { primaryChat } = (await process.ask('bots.config.get', { id: botId })) as BotConfig;
  expect(await linesOf(process, primaryChat!)).toEqual(['card routine']);
});

it('is skipped while it still runs, and goes on by a clock that was set back by a day', async () => {
  const process = await world.start({ replies: [calls('ask_owner'), says('Nobody came.'), says('Fine.')] });
  const { botId } = await newBot(process);
  await newRoutine(process, botId, { spec: { kind: 'every', minutes: 15 } });
  await pass(31 * 60_000);
  // The run due at 15 minutes is still waiting for an answer when the one at 30 comes up, so the
  // latter is skipped and not queued.
  expect((await routineOf(process)).runs).toMatchObject([{ status: 'running' }, { status: 'skipped', why: 'busy' }]);
  // A next time kept unchanged from the old clock would now lie about a day ahead, and the third
  // run would not come within the 20 minutes that follow.
  world.clock.set(world.clock.now() - 24 * HOUR);
  await pass(20 * 60_000);
  expect((await routineOf(process)).runs.map(({ status }) => status)).toEqual(['ok', 'skipped', 'ok']);
});

it('waits for its owner only as long as it may, whatever the clock says', async () => {
  const process = await world.start({ replies: [calls('ask_owner'), says('Two mails.')] });
  const { botId, chatId } = await newBot(process);
  await newRoutine(process, botId);
  await pass(HOUR + 60_000);
  world.clock.set(world.clock.now() - 24 * HOUR);
  // By now the run has waited about 21 minutes, and after the next step about 36. The limit lies
  // between the two and must be measured as elapsed time, since the clock reads a day earlier than
  // when the wait began.
  await pass(20 * 60_000);
  expect((await routineOf(process)).runs).toMatchObject([{ status: 'running' }]);
  await pass(15 * 60_000);
  expect((await routineOf(process)).runs).toMatchObject([{ status: 'ok' }]);
  expect(await linesOf(process, chatId)).toEqual(['card routine']);
});

it('says that something was left undone when nobody allowed it in time', async () => {
  const process = await world.start({ replies: [calls('send_mail', { to: 'eve' }), says('All done.')] });
  const { botId, chatId } = await newBot(process);
  await newRoutine(process, botId);
  await pass(HOUR + 40 * 60_000);
  // An unanswered permission marks the whole run as expired, even though the model went on to say
  // "All done.". An unanswered question, as in the test before, still lets the run end as ok.
  expect((await routineOf(process)).runs).toMatchObject([{ status: 'expired' }]);
  const summary = 'Waited too long for you and expired\n\nAll done.';
  expect((await process.ask('chats.tail', { chatId })).events).toMatchObject([
    { card: { status: 'expired', summary } },
  ]);
  expect(world.mails).toEqual([]);
});

it('runs once for its time though the clock is years behind for some minutes, as after an empty battery', async () => {
  const process = await world.start({ replies: [says('Two mails.'), says('Again?')] });
  const { botId } = await newBot(process);
  // Gives hours and minutes in local time, such as "14:05", which is the form a daily spec takes.
  const time = new Date(world.clock.now() + HOUR).toTimeString().slice(0, 5);
  await newRoutine(process, botId, { spec: { kind: 'daily', time } });
  await pass(2 * HOUR);
  const { next } = await routineOf(process);
  const right = world.clock.now();
  world.clock.set(Date.UTC(2000, 0, 1));
  await pass(10 * 60_000);
  // Going back to the right time is itself a leap of many years. Neither leap may add a run or
  // move `next`; the spare reply "Again?" is there so that an extra run could finish and be seen.
  world.clock.set(right);
  await pass(10 * 60_000);
  expect(await routineOf(process)).toMatchObject({ next, runs: [{ status: 'ok' }] });
});

it('runs once a day also for whoever goes west after its hour', async () => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  const process = await world.start({ replies: [says('Two mails.'), says('Again?')] });
  const { botId } = await newBot(process);
  await newRoutine(process, botId, { spec: { kind: 'daily', time: '11:00' } });
  await pass(HOUR + 60_000);
  // In January 11:00 is 10:00 UTC in Berlin and 11:00 UTC in Lisbon, so the same hour strikes
  // again within the two hours that follow. The next run must be on the next day at 11:00 UTC.
  vi.stubEnv('TZ', 'Europe/Lisbon');
  await pass(2 * HOUR);
  const { runs, next } = await routineOf(process);
  // Restored before the expectation, so that a mismatch there can't leave the tests that follow in
  // another time zone.
  vi.unstubAllEnvs();
  expect([runs.length, new Date(next).toISOString()]).toEqual([1, '2026-01-06T11:00:00.000Z']);
});

it('tells its owner when the computer slept too long, or was told to stop, at its only time', async () => {
  const process = await world.start();
  const { botId, chatId } = await newBot(process);
  await process.ask('host.subscribe', { chats: [], deltas: false });
  // Reads the clock at each call, so the second routine is due an hour after the leap and not in
  // the past.
  const once = () => newRoutine(process, botId, { spec: { kind: 'once', at: world.clock.now() + HOUR } });
  await once();
  // Set in one leap and not with `pass`, as when a computer wakes up: the tick then finds the
  // routine seven hours late.
  world.clock.set(world.clock.now() + 8 * HOUR);
  await process.host.tick();
  await once();
  await process.host.stopAll();
  await pass(2 * HOUR);
  await process.host.resumeAll();
  expect(await linesOf(process, chatId)).toEqual(['broken routine', 'broken routine']);
  expect(world.notices.map(({ body }) => body)).toEqual(Array(2).fill('The routine “Mail” did not run this time'));
});

it('does nothing more once it is deleted, also where it waits for its owner', async () => {
  const process = await world.start({ replies: [calls('send_mail', { to: 'eve' }), says('Sent.')] });
  const { botId } = await newBot(process);
  const { id } = await newRoutine(process, botId);
  await pass(HOUR + 60_000);
  const waiting = async () => ((await process.ask('host.snapshot')) as HostSnapshot).pending;
  const [{ card }] = (await waiting()) as [PendingCard];
  await process.ask('routines.remove', { id });
  expect(await waiting()).toEqual([]);
  // Answers with the card id taken before the removal. A late answer must be turned down, or the
  // mail would still go out.
  expect(await process.ask('cards.answer', { cardId: card.id, choice: 'once' })).toMatchObject({ ok: false });
  await pass(HOUR);
  expect(world.mails).toEqual([]);
});

it.each([
  ['full', 'fill'],
  ['away', 'unplug'],
] as const)('goes on without its owner also when the disk was %s as their time ran out', async (_, trouble) => {
  const process = await world.start({ replies: [calls('ask_owner'), says('Two mails.')] });
  const { botId, chatId } = await newBot(process);
  await newRoutine(process, botId);
  await pass(HOUR + 60_000);
  world[trouble](true);
  // Brings the wait to about 36 minutes, past the limit, while the disk is still in trouble. The
  // five minutes after that stay short of the next hourly run, so one card is expected.
  await pass(35 * 60_000);
  world[trouble](false);
  await pass(5 * 60_000);
  expect(await linesOf(process, chatId)).toEqual(['card routine']);
});

it.each([
  ['before the run began', 'runs/'],
  ['before anything was written', 'routines'],
])('runs once for its time when the application dies %s', async (_when, path) => {
  const before = await world.start();
  const { botId, chatId } = await newBot(before);
  await newRoutine(before, botId);
  // Set after the routine was created, since that also has to be stored; the death then falls on a
  // write made for the run.
  world.dieAt(path);
  await pass(HOUR + 60_000);

  const after = await world.start({ replies: [says('Two mails.')] });
  await pass(60_000);
  // Counts successful runs alone, because the attempt that died may have left an entry of its own.
  expect((await routineOf(after)).runs.filter(({ status }) => status === 'ok')).toHaveLength(1);
  expect(await linesOf(after, chatId)).toEqual(['card routine']);
});

it('says on its card that it has stopped for good, and why', async () => {
  const empty = fauxAssistantMessage('', { stopReason: 'error', errorMessage: '402 insufficient balance' });
  const process = await world.start({ replies: [empty, empty, empty] });
  const { botId, chatId } = await newBot(process);
  await newRoutine(process, botId);
  // Four due times for three failures: the third one pauses the routine, so the fourth must not
  // add a card.
  await pass(4 * HOUR);
  const { id, paused } = await routineOf(process);
  const { events } = await process.ask('chats.tail', { chatId });
  // Returns the card itself or an empty array, which `flatMap` drops, so filtering and narrowing
  // the type happen in one step.
  const cards = events.flatMap((line) => (line.t === 'card' && line.card.kind === 'routine' ? line.card : []));
  expect(cards.map(({ stopped }) => stopped)).toEqual([undefined, undefined, paused!.at]);
  expect(cards[2]).toMatchObject({
    routineId: id,
    summary: expect.stringContaining('has been paused'),
    error: expect.stringMatching(/^This account’s allowance is used up/),
  });
});

it('is switched off when its run crashes the application twice', async () => {
  const before = await world.start({ replies: [() => new Promise(() => {})] });
  const { botId, chatId } = await newBot(before);
  await newRoutine(before, botId);
  await pass(HOUR + 60_000);
  before.die();
  const [path, text] = [...world.disk.files].find(([name]) => name.includes('/runs/'))!;
  const file = JSON.parse(text);
  // Writes one earlier crash into the stored run, so that the single death above counts as the
  // second when the next process starts.
  world.disk.files.set(path, JSON.stringify({ ...file, run: { ...file.run, crashes: 1 } }));

  const after = await world.start();
  await settle();
  expect(await routineOf(after)).toMatchObject({ paused: { why: 'crash' }, runs: [{ status: 'interrupted' }] });
  expect(world.notices).toMatchObject([{ kind: 'problem', body: expect.stringContaining('crash twice') }]);
  const { paused } = await routineOf(after);
  const { events } = await after.ask('chats.tail', { chatId });
  const card = { stopped: paused!.at, summary: expect.stringContaining('crash twice') };
  expect(events).toMatchObject([{ card }]);
  // Switching it on again has to clear the pause and also pick a time still to come, or the
  // routine would stay idle or start at once.
  const resumed = (await after.ask('routines.update', { id: (await routineOf(after)).id, patch: { enabled: true } }))!;
  expect(resumed.paused).toBeUndefined();
  expect(resumed.next).toBeGreaterThan(world.clock.now());
});

// The second column is a part of the error message. "7:5" fails on its form, whereas "27:05" has
// the right form but names an hour that no day has, and `at: 5` lies five milliseconds after the
// epoch.
it.each([
  [{ spec: { kind: 'every', minutes: 1 } }, 'At most once every 15 minutes'],
  [{ spec: { kind: 'daily', time: '7:5' } }, 'spec'],
  [{ spec: { kind: 'daily', time: '27:05' } }, 'never run'],
  [{ spec: { kind: 'once', at: 5 } }, 'never run'],
  [{ name: ' ' }, 'needs a name'],
  [{ model: { provider: 'x' } }, 'model'],
])('refuses %j', async (fields, why) => {
  const process = await world.start();
  const { botId } = await newBot(process);
  await expect(newRoutine(process, botId, fields)).rejects.toThrow(why);
});

/** So long a wait that the request isn't sent again at once. */
const tooMany = '429 Too many requests. Try again in 20m0s';
const unreachable = fauxAssistantMessage('', { stopReason: 'error', errorMessage: tooMany });
/**
 * A function because the world is replaced before each test. The regular time comes once a day, so
 * a further run within hours can only be a new try.
 */
const inAnHour = () => ({ kind: 'daily', time: new Date(world.clock.now() + HOUR).toTimeString().slice(0, 5) });

it('is tried again the same day while its model cannot be reached, and tells its owner only how that ended', async () => {
  const process = await world.start({ replies: [unreachable, unreachable, says('Two mails.')] });
  const { botId, chatId } = await newBot(process);
  await newRoutine(process, botId, { spec: inAnHour() });
  await pass(HOUR + 60_000);
  const { next, runs, failStreak } = await routineOf(process);
  // While a new try is planned, `next` points to it and the failure isn't counted towards a
  // streak.
  expect([runs[0]!.again, failStreak]).toEqual([next, undefined]);
  expect(next - world.clock.now()).toBeLessThan(10 * 60_000);
  await pass(HOUR);
  expect((await routineOf(process)).runs.map(({ status }) => status)).toEqual(['error', 'error', 'ok']);
  expect(await linesOf(process, chatId)).toEqual(['card routine']);
  // Back to the daily rhythm: about 23 hours remain, since the regular time was about an hour ago.
  expect((await routineOf(process)).next - world.clock.now()).toBeGreaterThan(20 * HOUR);
});

it('gives up for the day when its model stays away', async () => {
  const process = await world.start({ replies: Array(8).fill(unreachable) });
  const { botId, chatId } = await newBot(process);
  await newRoutine(process, botId, { spec: inAnHour() });
  await pass(12 * HOUR);
  // The first run and four more tries. Three of the eight replies are left over, so it is the
  // routine that stops and not the script that runs out.
  expect((await routineOf(process)).runs).toHaveLength(5);
  expect(await linesOf(process, chatId)).toEqual(['broken routine']);
});

it('tells its owner once when others leave no room for it, hour after hour', async () => {
  const process = await world.start({ replies: Array(120).fill(says('Fine.')) });
  const { botId, chatId } = await newBot(process);
  // Thirteen hourly routines make at most 91 runs in seven hours, so the 120 replies last.
  for (const name of 'abcdefghijklm') await newRoutine(process, botId, { name });
  await pass(7 * HOUR);
  // Picks routines whose every entry was refused for the hourly limit. One is left out again and
  // again, yet the owner's chat may hold a single line about it.
  const leftOut = (await process.ask('routines.list')).filter(({ runs }) => runs.every(({ why }) => why === 'hourly'));
  expect(leftOut).toHaveLength(1);
  expect((await linesOf(process, chatId)).filter((line) => line === 'broken routine')).toHaveLength(1);
});

it('tells its owner once that the line is gone, and is there again in the morning', async () => {
  let isAway = true;
  // Each reply is decided when the model is called, so changing `isAway` later also changes the
  // replies still in the queue.
  const process = await world.start({ replies: Array(40).fill(() => (isAway ? unreachable : says('Two mails.'))) });
  const { botId, chatId } = await newBot(process);
  await newRoutine(process, botId);
  await pass(6 * HOUR);
  isAway = false;
  await pass(HOUR);
  // Six hours without a connection must not pause it, unlike the three failures over an exhausted
  // balance above; otherwise it could not come back by itself.
  expect((await routineOf(process)).paused).toBeUndefined();
  expect(await linesOf(process, chatId)).toEqual(['broken routine', 'card routine']);
});

it.each([
  ['it has acted', [calls('delete_card', { card: 'a' }), unreachable]],
  ['waiting would not help', [fauxAssistantMessage('', { stopReason: 'error', errorMessage: '401 no api key' })]],
])('is not tried again when %s', async (_, replies) => {
  // The added reply would delete a card, so an unwanted new try shows up in `world.deleted`.
  const process = await world.start({ replies: [...replies, calls('delete_card', { card: 'a' })] });
  const { botId } = await newBot(process);
  await newRoutine(process, botId, { spec: inAnHour() });
  await pass(6 * HOUR);
  expect((await routineOf(process)).runs).toMatchObject([{ status: 'error' }]);
  // The first row has two replies, the first of which deletes a card, so one deletion is expected;
  // the second row has one reply and expects none.
  expect(world.deleted.length).toBe(replies.length - 1);
});

it.each([false, true])('is not tried again when its owner has seen to it, by a run of their own: %s', async (isOwn) => {
  const acting = [calls('delete_card', { card: 'a' }), says('Done.')];
  // The acting replies are queued twice: once for what the owner sets off and once for a new try
  // that must not come.
  const process = await world.start({ replies: [unreachable, ...acting, ...acting] });
  const { botId } = await newBot(process);
  const { id } = await newRoutine(process, botId, { spec: { kind: 'once', at: world.clock.now() + HOUR } });
  await pass(HOUR);
  const [failed] = (await routineOf(process)).runs;
  expect(failed?.again).toBeGreaterThan(world.clock.now());
  if (isOwn) await process.ask('routines.runNow', { id });
  else await process.ask('chat.send', { chatId: failed!.chatId, text: 'Do it now' });
  await settle();
  await pass(6 * HOUR);
  // One deletion means the work was done once, and `next` at 0 means that no further time is
  // planned, so the new try was called off.
  expect([world.deleted.length, (await routineOf(process)).next]).toEqual([1, 0]);
});
