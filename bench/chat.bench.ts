/*
 * Times the chat while it answers, streams, opens, saves and lists, by driving the application
 * against a model that answers on command. Conversations are written as JSON into a sandbox before
 * the application starts, in sizes that suit each question. Three generators run one after another
 * on one shared model, each with an application of its own, and yield figures as they are
 * reckoned. Gates hold answers back, so that preparing the page and finishing a turn stay outside
 * the measured time.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { type FakeModel, gate, startFakeModel } from '../tests/harness/fake-model.ts';
import { closeAll, createSandbox, type Files, startApplication } from '../tests/harness/index.ts';
import { answered, composer, openZarize, say } from '../tests/zarize/steps.ts';
import { bareRequest, byTurns, median, middlePair, timed, timeToText } from './measuring.ts';

const CHATS = 'data/Library/.vibe/.ai/chats';
/**
 * Together they make a stream of about six seconds: piece 200 is due after 1000 ms and the last,
 * number 1199, after 5995 ms.
 */
const PIECES = 1200;
const PIECES_A_SECOND = 200;

const section = (number: number): string => `### Step ${number}

The function \`total\` in src/cart.js adds the **prices** and forgets the quantities. 这里再补一句中文的说明。

- read the cart
- multiply by the quantity

\`\`\`js
const sum${number} = items.reduce((all, item) => all + item.price * item.quantity, 0);
\`\`\`

`;

/** A saved conversation. Each answer has read a file of `fileSize` characters, which the model's history holds too. */
function chatFile(id: string, project: string, turns: number, fileSize = 0): string {
  // The line has 40 characters, so 36,400 gives 910 lines and 0 gives an empty text. Over 250
  // turns, with a copy in both lists, that is 18.2 million characters before JSON escapes the
  // quotes and line breaks.
  const out = 'export const value = compute(1, "two");\n'.repeat(fileSize / 40);
  const [messages, transcript]: [object[], object[]] = [[], []];
  const usage = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, totalTokens: 0, cost: { total: 0 } };
  const reply = (content: object, stopReason: string) => ({ role: 'assistant', content: [content], usage, stopReason });
  for (let turn = 1; turn <= turns; turn++) {
    // The closing words name the chat and the turn, so a caller can wait for the last answer, such
    // as "End of huge1 250."
    const [question, text, call] = [`Question ${turn}`, `${section(turn)}End of ${id} ${turn}.`, `call${turn}`];
    const tools = [{ id: call, name: 'read_file', status: 'ok', at: 0, detail: 'src/cart.js', kvr: { out } }];
    messages.push({ role: 'user', text: question, tools: [], cp: `turn${turn}` }, { role: 'assistant', text, tools });
    // Four entries for a turn, where `messages` gets two: question, call, its result under the
    // same id, and final text. So 250 turns make 500 messages and 1000 entries here.
    transcript.push(
      { role: 'user', content: [{ type: 'text', text: question }] },
      reply({ type: 'toolCall', id: call, name: 'read_file', arguments: { path: 'src/cart.js' } }, 'toolUse'),
      { role: 'toolResult', toolCallId: call, toolName: 'read_file', content: [{ type: 'text', text: out }] },
      reply({ type: 'text', text }, 'stop'),
    );
  }
  const time = '2026-01-01T00:00:00.000Z';
  return JSON.stringify({ id, title: id, project, created: time, updated: time, messages, transcript });
}

/**
 * The chats come from a function because they name a project path inside the sandbox, which has to
 * be created first.
 */
async function start(model: FakeModel, chats: (project: string) => Files) {
  const sandbox = createSandbox();
  sandbox.write({ 'home/shop/src/cart.js': '', ...chats(sandbox.path('home/shop')) });
  return startApplication({ sandbox, env: model.env, language: 'en' });
}

/**
 * `hasText` matches any part of a row's text, and a click fails when several rows match, so no
 * title opened this way may be contained in another.
 */
const row = (page: Page, title: string) => page.locator('.vibe-row-open', { hasText: title });

async function openChat(page: Page, title: string): Promise<void> {
  await row(page, title).click();
  await page.locator('.vibe-row.on', { hasText: title }).waitFor();
  await sleep(1000);
}

/** Has every message drawn, as after a day in this chat. */
const drawAll = (page: Page) =>
  page.locator('.chat-scroll').evaluate(async (view) => {
    // Takes the first remaining place, scrolls to it, gives it 30 ms and looks again. The loop
    // ends when none is left, so a place that stayed would keep it going.
    for (let place = view.querySelector('.chat-place'); place; place = view.querySelector('.chat-place')) {
      place.scrollIntoView();
      await new Promise((drawn) => setTimeout(drawn, 30));
    }
  });

/** Streams an answer into the open chat, and gives its longest frame and the page's working time for each piece. */
async function stream(page: Page, model: FakeModel) {
  // `begin` holds the answer after its first words until the measuring is set up. `end` keeps it
  // open after the last piece, so that the work of finishing an answer counts in neither figure.
  const [begin, end] = [gate(), gate()];
  const answer = `${Array.from({ length: 30 }, (_, number) => section(number)).join('')}All streamed.`;
  const size = answer.length / PIECES;
  // Has to be set before `begin` opens: with 0, the due times would lie in the past and the pieces
  // would come without pauses. All are reckoned from this one start, so a late piece doesn't push
  // back the rest.
  let began = 0;
  const due = (piece: number): PromiseLike<unknown> => ({
    // biome-ignore lint/suspicious/noThenProperty: the wait is reckoned only when the server comes to it
    then: (go) => sleep(Math.max(0, began + (piece * 1000) / PIECES_A_SECOND - performance.now())).then(go),
  });
  // `slice` drops fractions: with a size of 7.5, pieces would take turns at 7 and 8 characters.
  // The tiny addition keeps rounding from putting the last end just under the answer's length,
  // which would lose the final full stop and leave the wait for "All streamed." without an end.
  const pieces = Array.from({ length: PIECES }, (_, at) => [due(at), answer.slice(at * size, (at + 1) * size + 1e-6)]);
  model.reply({ text: ['Beginning.\n\n', begin, ...pieces.flat(), end] });
  await say(page, 'Explain');
  await page.locator('.answer[aria-busy=true]', { hasText: 'Beginning.' }).waitFor();
  await sleep(500);

  const devtools = await page.context().newCDPSession(page);
  // In this time domain the counter holds the time the thread really ran, so pauses between pieces
  // don't count. It is in seconds, hence the factor 1000 below.
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' });
  const worked = async () =>
    (await devtools.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000;
  const before = await worked();
  // Not awaited here, since it has to watch the page while the pieces come. It keeps the widest
  // gap between two neighbouring frames until the last paragraph is complete.
  const longest = page.evaluate(async () => {
    const frame = () => new Promise<number>(requestAnimationFrame);
    const text = document.querySelector('.answer[aria-busy=true] .md')!;
    let [last, most] = [await frame(), 0];
    while (text.lastElementChild?.textContent !== 'All streamed.') {
      const now = await frame();
      [last, most] = [now, Math.max(most, now - last)];
    }
    return most;
  });
  began = performance.now();
  begin.open();
  // `frame` is awaited first, so the work is read again only after the last piece is on the page.
  // An increase of 600 ms over the 1200 pieces would give 0.5 ms for each.
  const result = { frame: await longest, perPiece: ((await worked()) - before) / PIECES };
  await devtools.detach();
  end.open();
  await answered(page, 'All streamed.');
  return result;
}

async function* answering(model: FakeModel) {
  const { page, close } = await start(model, (project) => ({
    [`${CHATS}/short.json`]: chatFile('short', project, 0),
    [`${CHATS}/warm.json`]: chatFile('warm', project, 0),
    [`${CHATS}/empty.json`]: chatFile('empty', project, 0),
    [`${CHATS}/later.json`]: chatFile('later', project, 0),
    [`${CHATS}/last.json`]: chatFile('last', project, 0),
    [`${CHATS}/long.json`]: chatFile('long', project, 250, 400),
  }));
  await openZarize(page);
  await openChat(page, 'short');
  const [ours, bare]: [number[], number[]] = [[], []];
  for (let turn = 0; turn < 12; turn++) {
    bare.push(await timed(() => bareRequest(model)));
    // Keeps the answer unfinished until its first text has been timed. The number differs each
    // turn, so an earlier answer can't end the wait.
    const rest = gate();
    model.reply({ text: [`No. ${turn}`, rest] });
    await composer(page).fill('Hello');
    await sleep(300);
    ours.push(await timeToText(page, () => page.keyboard.press('Enter'), '.answer', `No. ${turn}`));
    rest.open();
    await answered(page, `No. ${turn}`);
  }
  const plain = median(bare);
  yield { name: 'sending to first text, more than a bare request', value: median(ours) - plain, unit: 'ms', aim: 50 };
  // A single sample, which the median of twelve turns would hide.
  yield { name: 'the same for the first turn after a start', value: ours[0]! - plain, unit: 'ms' };

  await openChat(page, 'warm');
  // The result is dropped, so that code running for the first time weighs on none of the rounds
  // below.
  await stream(page, model);
  const streams: Record<'empty' | 'long', Awaited<ReturnType<typeof stream>>>[] = [];
  // Each round needs a fresh empty chat, since a stream leaves its question and answer behind. The
  // long one is used again and grows by one turn a round.
  for (const id of ['empty', 'later', 'last']) {
    await openChat(page, id);
    const empty = await stream(page, model);
    await openChat(page, 'long');
    await drawAll(page);
    streams.push({ empty, long: await stream(page, model) });
  }
  // A hiccup of the machine drops a frame in about every fifth stream, in an empty chat as in a long one.
  const frame = (chat: 'empty' | 'long') => median(streams.map((round) => round[chat].frame));
  yield { name: '200 pieces a second into an empty chat, longest frame', value: frame('empty'), unit: 'ms', aim: 33 };
  yield { name: 'into a chat of 500 messages, longest frame', value: frame('long'), unit: 'ms', aim: 33 };
  const work = middlePair(streams.map(({ empty, long }) => [long.perPiece, empty.perPiece]));
  yield { name: 'work per piece, against the empty chat', ...work, unit: 'ms', aim: 1.2 };
  await close();
}

/** The longest frame from the choice in the conversation's menu until its file has been written. */
async function saveFrame(page: Page, title: string, file: string): Promise<number> {
  // Read before the click, or a quick write could slip by and the loop below would wait for a
  // change that has already happened.
  const before = statSync(file).mtimeMs;
  await row(page, title).click({ button: 'right' });
  const pin = page.getByRole('menuitem', { name: 'Pin' });
  await pin.waitFor();
  // A handle to the live object instead of a copy: the frame loop goes on raising `longest` while
  // this process polls the file, and the number is fetched at the end.
  const frames = await page.evaluateHandle(() => {
    const seen = { longest: 0 };
    let last = performance.now();
    requestAnimationFrame(function next(now) {
      seen.longest = Math.max(seen.longest, now - last);
      last = now;
      requestAnimationFrame(next);
    });
    return seen;
  });
  await pin.click();
  while (statSync(file).mtimeMs === before) await sleep(20);
  return frames.evaluate(({ longest }) => longest);
}

const readAndParse = (files: string[]) => timed(() => files.map((file) => JSON.parse(readFileSync(file, 'utf8'))));

async function* opening(model: FakeModel) {
  const ids = ['huge1', 'huge2', 'huge3'];
  const { page, sandbox, close } = await start(model, (project) => ({
    [`${CHATS}/small.json`]: chatFile('small', project, 3),
    ...Object.fromEntries(ids.map((id) => [`${CHATS}/${id}.json`, chatFile(id, project, 250, 36_400)])),
  }));
  await openZarize(page);
  const [ours, writable, plain, saving]: [number[], number[], number[], number[]] = [[], [], [], []];
  for (const id of ids) {
    await openChat(page, 'small');
    plain.push(await readAndParse([sandbox.path(CHATS, `${id}.json`)]));
    // Started before the click and awaited after the text has come, so both waits run side by side
    // from nearly the same moment.
    const open = timed(() => page.locator('.vibe-row.on', { hasText: id }).waitFor());
    ours.push(await timeToText(page, () => row(page, id).click(), '.answer', `End of ${id} 250.`));
    writable.push(await open);
    // Lets the work of opening die down, which could otherwise lengthen the frames ascribed to
    // saving.
    await sleep(2000);
    saving.push(await saveFrame(page, id, sandbox.path(CHATS, `${id}.json`)));
  }
  yield { name: 'opening a conversation of 20 MB', ...byTurns(ours, plain), unit: 'ms', aim: 2 };
  yield { name: 'until one can write in it', value: median(writable), unit: 'ms' };
  yield { name: 'longest frame while it is saved', value: median(saving), unit: 'ms', aim: 33 };
  await close();
}

async function* listing(model: FakeModel) {
  const ids = Array.from({ length: 1000 }, (_, number) => `chat${number}`);
  const { page, sandbox, close } = await start(model, (project) =>
    Object.fromEntries(ids.map((id) => [`${CHATS}/${id}.json`, chatFile(id, project, 8, 2400)])),
  );
  const files = readdirSync(sandbox.path(CHATS)).map((name) => join(sandbox.path(CHATS), name));
  const mode = (name: string) => page.locator('.mode-switch').getByRole('button', { name });
  const list = async (remembered: boolean) => {
    await mode('Reading').click();
    // `localStorage` outlives the reload, unlike what the page holds in memory. Without the
    // removal, a "first" listing would find the index that an earlier round left.
    if (!remembered) await page.evaluate(() => localStorage.removeItem('kq:zarize-chat-index'));
    await page.reload();
    await mode('Zarize').waitFor();
    await sleep(1500);
    // Among the titles chat0 to chat999, "990" occurs in just one.
    const time = await timeToText(page, () => mode('Zarize').click(), '.chat-group .vibe-row.quiet', '990');
    await sleep(500);
    return time;
  };
  const [first, later, plain]: [number[], number[], number[]] = [[], [], []];
  for (let round = 0; round < 3; round++) {
    plain.push(await readAndParse(files));
    first.push(await list(false));
    later.push(await list(true));
  }
  const row = (name: string, times: number[]) => ({ name, ...byTurns(times, plain), unit: 'ms', aim: 2 });
  yield row('listing 1,000 conversations for the first time', first);
  yield row('listing them after a later start', later);
  await close();
}

export default async function* chatBench() {
  // Declared outside the `try`, so it is disposed of after the applications have been closed, also
  // when a measurement fails.
  await using model = await startFakeModel();
  try {
    yield* answering(model);
    yield* opening(model);
    yield* listing(model);
  } finally {
    await closeAll();
  }
}
