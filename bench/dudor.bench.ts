/*
 * Sets two things against plain counterparts: the tiered view of a long history against one
 * `JSON.stringify`, and the agent in the application's window against Pi started directly. Both
 * ways to the agent have the type `Ask`, so one function can measure either with the same fake
 * model and the same two answers. Each round pairs the two, and the figures are drawn from those
 * pairs.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import type { Message } from '@lumivane/ai/messages';
import { tieredView } from '@lumivane/ai/tiered';
import { type FakeModel, startFakeModel } from '../tests/harness/fake-model.ts';
import { type Application, closeAll, startApplication } from '../tests/harness/index.ts';
import { byTurns, inWindowAlone, middlePair, timed, watchAgain } from './measuring.ts';

const ROUNDS = 15;
/**
 * Joined, the words have 88,890 characters: 10 of 6, 90 of 7, 900 of 8 and 9000 of 9.
 */
const PIECES = Array.from({ length: 10_000 }, (_, number) => `word${number} `);
const CLI = fileURLToPath(new URL('bundle/cli.js', import.meta.resolve('@earendil-works/pi-coding-agent')));

/** Sends a message for each of these numbers, and gives the milliseconds until so many characters of its answer have come. */
type Ask = (lengths: number[]) => Promise<number[]>;

async function askInWindow({ sid, root, lengths }: { sid: string; root: string; lengths: number[] }) {
  // This function is turned into source text and run in the window, so it may use nothing from
  // this module, just its argument and what the window offers.
  const { agent } = window.kq;
  const times: number[] = [];
  for (const length of lengths) {
    let time = Number.NaN;
    // Listens before the message is sent, so that no change is missed.
    const stop = agent.sync.on({
      changed(_, { messages }) {
        // A change brings whole messages in `rest` or additions in `edits`. An addition tells
        // where it begins, so its end is the length so far: "word7 " at 1200 gives 1206. Edits
        // without added text count as 0.
        const answers = (messages?.pieces ?? []).flatMap(({ rest, edits = {} }) => [
          ...rest.map((message) => String(Object(message).text).length),
          ...Object.values(edits).map((edit) => {
            const text = 'in' in edit && edit.in.text;
            return text && 'more' in text ? text.at + text.more.length : 0;
          }),
        ]);
        // Keeps the first moment at which the last length is enough. If that doesn't happen, the
        // time stays NaN.
        if (Number.isNaN(time) && answers.at(-1)! >= length) time = performance.now() - began;
      },
    });
    // Starts before `configure`, so that whatever this sets up counts, as the start of the process
    // does in `directly`.
    const began = performance.now();
    await agent.configure(sid, { root, engine: 'pro' });
    await agent.prompt(sid, 'Hello');
    stop();
    times.push(time);
  }
  await agent.reset(sid);
  return times;
}

function throughDudor(app: Application, sid: string): Ask {
  return async (lengths) => {
    const asked = JSON.stringify({ sid, root: app.sandbox.path('home/shop'), lengths });
    const times = await inWindowAlone<number[]>(app, 'Shop', `(${askInWindow})(${asked})`);
    // The page is replaced after each measurement, so one taken from `app` earlier shouldn't be
    // kept.
    app.page = await watchAgain(app);
    return times;
  };
}

/** Pi with the bridge alone: no other extension, none of our tools, no proxy. It starts with the first message. */
function directly({ sandbox }: Application, model: FakeModel, round: number): Ask {
  const provider = { baseUrl: model.url, api: 'openai-completions', apiKey: 'made-up', models: [{ id: 'any' }] };
  sandbox.write({
    'plain/models.json': JSON.stringify({ providers: { fake: provider } }),
    'plain/extensions/bridge.ts': readFileSync(new URL('../native/pi/bridge.ts', import.meta.url), 'utf8'),
    'plain/tools.json': '[]',
  });
  // Each round has a session folder of its own, so none begins with the conversation of another.
  const args = [
    '--mode',
    'rpc',
    '--session-dir',
    sandbox.path(`plain/${round}`),
    '--provider',
    'fake',
    '--model',
    'any',
  ];
  const env = {
    ...{ PATH: sandbox.env.PATH, HOME: sandbox.path('home'), PI_CODING_AGENT_DIR: sandbox.path('plain') },
    ...{ PI_OFFLINE: '1', PI_TELEMETRY: '0', PI_SKIP_VERSION_CHECK: '1' },
    LUMIVANE_TOOLS: sandbox.path('plain/tools.json'),
  };
  return async (lengths) => {
    const times: number[] = [];
    // Taken before the process is started, so the first time includes its start. Later messages
    // are timed from the end of the turn before.
    let began = performance.now();
    const child = spawn(process.execPath, [CLI, ...args], { cwd: sandbox.path('home/shop'), env });
    const lines = createInterface(child.stdout);
    for (const length of lengths) {
      let [received, time] = [0, Number.NaN];
      const settled = Promise.withResolvers<void>();
      // The listener of the message before has to go, since it holds that message's own count,
      // time and promise.
      lines.removeAllListeners('line').on('line', (line) => {
        const { type, assistantMessageEvent: piece } = JSON.parse(line);
        if (type === 'agent_settled') settled.resolve();
        if (piece?.type !== 'text_delta' || received >= length) return;
        received += piece.delta.length;
        if (received >= length) time = performance.now() - began;
      });
      child.stdin.write(`${JSON.stringify({ type: 'prompt', message: 'Hello' })}\n`);
      // Waits for the end of the whole turn and not just for enough text, so the next message
      // doesn't fall into a running one.
      await settled.promise;
      times.push(time);
      began = performance.now();
    }
    // Waits until the process is gone, so that it takes no time from the measurement that follows.
    child.kill();
    await once(child, 'exit');
    return times;
  };
}

async function* engine() {
  await using model = await startFakeModel();
  const files = { 'home/shop/cart.js': '', 'data/Library/Shop/.set.json': '{"name":"Shop"}' };
  const app = await startApplication({ files, env: model.env });
  async function measure(ask: Ask) {
    // Two answers for two messages. The first character of "Hi" marks the start, and the last of
    // the 88,890 characters in the second marks the end of the pieces.
    model.reply('Hi', { text: PIECES });
    const [start, pieces] = await ask([1, PIECES.join('').length]);
    await sleep(300);
    return { start: start!, pieces: pieces! };
  }
  const rounds: Record<'value' | 'baseline', { start: number; pieces: number }>[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const baseline = await measure(directly(app, model, round));
    // A new session id each round, so that ours begins afresh just as the direct way does.
    rounds.push({ baseline, value: await measure(throughDudor(app, `.vibe::${round}`)) });
  }
  const figures = (what: 'start' | 'pieces') => ({
    ...middlePair(rounds.map(({ value, baseline }) => [value[what], baseline[what]])),
    unit: 'ms',
  });
  yield { name: 'start to first reply, against Pi started directly', ...figures('start'), aim: 1.2 };
  yield { name: '10,000 text pieces', ...figures('pieces'), aim: 1.3 };
}

/** 500 turns that each read a file. Every fifth file has Chinese in it, and the first 400 turns are folded by tens. */
function longHistory(): string {
  const text = (words: string) => [{ type: 'text', text: words }];
  const messages = Array.from({ length: 500 }, (_, turn) => [
    { role: 'user', content: text(`Question ${turn}: 这个函数算得对吗？`) },
    { role: 'assistant', content: [{ type: 'toolCall', id: `c${turn}`, name: 'read', arguments: { path: 'a.js' } }] },
    { role: 'toolResult', content: text(`const sum = add(1, "two"); // ${turn % 5 ? 'total' : '合计'}\n`.repeat(100)) },
    { role: 'assistant', content: text('It adds the prices and forgets the quantities. '.repeat(8)) },
  ]).flat();
  // Four messages a turn, so 40 of them are ten turns, and 1600 are the first 400, folded into 40
  // blocks. Each block is kept on a message 80 places after its beginning: the one for 0 to 39 on
  // message 80, the question of turn 20, and the last, for 1560 to 1599, on message 1680.
  for (let from = 0; from < 1600; from += 40) {
    const block = { id: `b${from}`, from, to: from + 39, tier: 1, summary: 'Ten files. '.repeat(60), tokens: 11_000 };
    Object.assign(messages[from + 80]!, { lumivane: { tiered: [block] } });
  }
  return JSON.stringify(messages.map((message, timestamp) => ({ ...message, timestamp })));
}

async function* view() {
  const saved = longHistory();
  const [ours, plain]: [number[], number[]] = [[], []];
  for (let round = 0; round < 21; round++) {
    // Fresh messages, which no cache knows.
    const [one, other]: Message[][] = [JSON.parse(saved), JSON.parse(saved)];
    // Parsing both copies is done before either clock starts.
    plain.push(await timed(() => JSON.stringify(one)));
    ours.push(await timed(() => tieredView(other!, { window: 200_000 })));
  }
  const figures = { ...byTurns(ours, plain), unit: 'ms' };
  yield { name: 'tiered view of 2,000 messages, against one JSON.stringify', ...figures, aim: 3 };
}

export default async function* dudorBench() {
  try {
    yield* view();
    yield* engine();
  } finally {
    await closeAll();
  }
}
