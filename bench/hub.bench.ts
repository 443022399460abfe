import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { type FakeModel, gate, startFakeModel } from '../tests/harness/fake-model.ts';
import {
  type Application,
  closeAll,
  createSandbox,
  needShells,
  realShells,
  startApplication,
} from '../tests/harness/index.ts';
import { gitProject, listenTo, processesIn } from '../tests/hub/through-bridge.ts';
import { byTurns, orSkip, probe } from './measuring.ts';

const ROUNDS = 7;
const PIECES = Array.from({ length: 20_000 }, (_, number) => `word${number} `);

/** Milliseconds to the first text of a new chat. */
const throughHub = ({ page }: Application, sid: string, root: string) =>
  page.evaluate(
    async ({ sid, root }) => {
      const { agent } = window.kq;
      const times: Record<string, number> = {};
      const stop = agent.on({
        event(of, event) {
          const isUsable = !('ok' in event) || event.ok;
          if (of === sid && isUsable) times[event.type] ??= performance.now() - began;
        },
        tool() {},
        approve() {},
      });
      await agent.corvash.subscribe(sid);
      const began = performance.now();
      await agent.configure(sid, { root, engine: 'harness', harness: { shell: 'claude' } });
      await agent.prompt(sid, 'Hello');
      stop();
      if (!times.checkpoint || !times.delta) throw new Error('The turn had no checkpoint, or no text');
      return times.delta;
    },
    { sid, root },
  );

/** Copies the launch of a turn, and keeps that turn waiting, so that its files and tokens stay good. */
async function bareProgram(app: Application, model: FakeModel) {
  const elsewhere = app.sandbox.path('home/elsewhere');
  const hold = gate();
  const asked = model.request(model.requests.length);
  model.reply({ after: hold, text: 'Hi' });
  const waiting = throughHub(app, '.vibe::template', elsewhere);
  await asked;
  const { pid } = processesIn(elsewhere).find(({ program }) => program === realShells.claude)!;
  const listOf = (name: string) => readFileSync(`/proc/${pid}/${name}`, 'utf8').split('\0').slice(0, -1);
  const args = listOf('cmdline').slice(1);
  const env = Object.fromEntries(listOf('environ').map((pair) => pair.split(/=(.*)/s, 2)));

  async function firstText(cwd: string): Promise<number> {
    const began = performance.now();
    let time: number | undefined;
    const child = spawn(realShells.claude, args, { cwd, env, stdio: ['pipe', 'pipe', 'inherit'] });
    const exit = once(child, 'exit');
    child.stdin.end(`${JSON.stringify({ type: 'user', message: { role: 'user', content: 'Hello' } })}\n`);
    for await (const line of createInterface(child.stdout))
      if (line.includes('text_delta')) time ??= performance.now() - began;
    await exit;
    return time ?? Number.NaN;
  }

  async function close(): Promise<void> {
    hold.open();
    await waiting;
  }
  return { firstText, close };
}

async function* rows() {
  await using model = await startFakeModel('Hi');
  const sandbox = createSandbox();
  const files = Array.from({ length: 5000 }, (_, n) => [`src/${n % 100}/${n}.js`, `export const n = ${n};\n`]);
  const root = gitProject(sandbox, Object.fromEntries(files));
  const shells = needShells(orSkip);
  const app = await startApplication({
    sandbox,
    files: { 'home/elsewhere/a.txt': '' },
    main: fileURLToPath(new URL('probed-main.ts', import.meta.url)),
    env: { ...shells, ...model.claudeEnv },
  });

  const bare = await bareProgram(app, model);
  const [ours, plain]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    sandbox.write({ 'home/shop/src/0/0.js': `// round ${round}\n` });
    plain.push(await bare.firstText(root));
    ours.push(await throughHub(app, `.vibe::${round}`, root));
  }
  await bare.close();
  const name = 'from sending to the first text in 5,000 files, checkpoint included, against the bare program';
  yield { name, ...byTurns(ours, plain), unit: 'ms', aim: 1.3 };

  const chat = await listenTo(app.page, '.vibe::long', root);
  await chat.send('Hello');
  const first = await probe(app);
  for (let turn = 1; turn < 20; turn++) await chat.send('Hello');
  const { memory } = await probe(app);
  yield {
    name: 'memory after 20 turns, against after the first',
    value: memory,
    baseline: first.memory,
    unit: 'MB',
    aim: 1.05,
  };

  model.reply({ text: PIECES });
  await probe(app);
  const text = (await chat.send('Say much')).map((event) => (event.type === 'delta' ? event.text : '')).join('');
  if (text !== PIECES.join('')) throw new Error('The pieces did not arrive whole');
  const { stall } = await probe(app);
  yield { name: "the main process's longest stall during 20,000 pieces", value: stall, unit: 'ms', aim: 50 };
}

export default async function* hubBench() {
  try {
    yield* rows();
  } finally {
    await closeAll();
  }
}
