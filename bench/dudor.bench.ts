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
import { median, timed } from './measuring.ts';

const ROUNDS = 7;
const PIECES = Array.from({ length: 10_000 }, (_, number) => `word${number} `);
const CLI = fileURLToPath(new URL('bundle/cli.js', import.meta.resolve('@earendil-works/pi-coding-agent')));

/** Sends a message, and gives the milliseconds until so many characters of the answer have come. */
type Ask = (characters: number) => Promise<number>;

function throughDudor({ page, sandbox }: Application, sid: string) {
  const ask: Ask = (characters) =>
    page.evaluate(
      async ({ sid, root, characters }) => {
        const { agent } = window.kq;
        let [received, time] = [0, Number.NaN];
        const stop = agent.on({
          event(_, event) {
            if (event.type !== 'delta' || received >= characters) return;
            received += event.text.length;
            if (received >= characters) time = performance.now() - began;
          },
          tool() {},
          approve() {},
        });
        const began = performance.now();
        await agent.configure(sid, { root, engine: 'pro' });
        await agent.prompt(sid, 'Hello');
        stop();
        return time;
      },
      { sid, root: sandbox.path('home/shop'), characters },
    );
  return { ask, close: () => page.evaluate((sid) => window.kq.agent.reset(sid), sid) };
}

/** Pi with the bridge alone: no other extension, none of our tools, no proxy. It starts with the first message. */
function directly({ sandbox }: Application, model: FakeModel, round: number) {
  const provider = { baseUrl: model.url, api: 'openai-completions', apiKey: 'made-up', models: [{ id: 'any' }] };
  sandbox.write({
    'plain/models.json': JSON.stringify({ providers: { fake: provider } }),
    'plain/extensions/bridge.ts': readFileSync(new URL('../native/pi/bridge.ts', import.meta.url), 'utf8'),
    'plain/tools.json': '[]',
  });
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
  const start = () => {
    const child = spawn(process.execPath, [CLI, ...args], { cwd: sandbox.path('home/shop'), env });
    return { child, lines: createInterface(child.stdout) };
  };
  let pi: ReturnType<typeof start> | undefined;
  const ask: Ask = (characters) =>
    new Promise((resolve) => {
      const began = performance.now();
      let [received, time] = [0, Number.NaN];
      pi ??= start();
      pi.lines.removeAllListeners('line').on('line', (line) => {
        const { type, assistantMessageEvent: piece } = JSON.parse(line);
        if (type === 'agent_settled') resolve(time);
        if (piece?.type !== 'text_delta' || received >= characters) return;
        received += piece.delta.length;
        if (received >= characters) time = performance.now() - began;
      });
      pi.child.stdin.write(`${JSON.stringify({ type: 'prompt', message: 'Hello' })}\n`);
    });
  return { ask, close: async () => pi?.child.kill() && once(pi.child, 'exit') };
}

async function* engine() {
  await using model = await startFakeModel();
  const app = await startApplication({ files: { 'home/shop/cart.js': '' }, env: model.env });
  async function measure({ ask, close }: { ask: Ask; close(): Promise<unknown> }) {
    model.reply('Hi', { text: PIECES });
    const times = { start: await ask(1), pieces: await ask(PIECES.join('').length) };
    await close();
    await sleep(300);
    return times;
  }
  const rounds: Record<'value' | 'baseline', { start: number; pieces: number }>[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const baseline = await measure(directly(app, model, round));
    rounds.push({ baseline, value: await measure(throughDudor(app, `.vibe::${round}`)) });
  }
  const figures = (what: 'start' | 'pieces') => ({
    value: median(rounds.map(({ value }) => value[what])),
    baseline: median(rounds.map(({ baseline }) => baseline[what])),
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
    plain.push(await timed(() => JSON.stringify(one)));
    ours.push(await timed(() => tieredView(other!, { window: 200_000 })));
  }
  const figures = { value: median(ours), baseline: median(plain), unit: 'ms' };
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
