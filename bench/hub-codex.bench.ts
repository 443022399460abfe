import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { createLineSplitter, createRpc } from '../src/main/corvash/streams/index.ts';
import { startFakeModel } from '../tests/harness/fake-model.ts';
import { connectCodex } from '../tests/harness/fake-responses.ts';
import {
  type Application,
  closeAll,
  createSandbox,
  needShells,
  realShells,
  startApplication,
} from '../tests/harness/index.ts';
import { gitProject, processesIn } from '../tests/hub/through-bridge.ts';
import { byTurns, orSkip } from './measuring.ts';

const ROUNDS = 10;

/** Milliseconds to the first text of each of a new chat's first two turns. */
const throughHub = ({ page }: Application, sid: string, root: string) =>
  page.evaluate(
    async ({ sid, root }) => {
      const { agent } = window.kq;
      const harness = { shell: 'codex', session: undefined as string | undefined };
      const times: number[] = [];
      for (const turn of [0, 1]) {
        const stop = agent.on({
          event(of, event) {
            const { type, id } = Object(event);
            if (of === sid && type === 'delta') times[turn] ??= performance.now() - began;
            if (of === sid && type === 'harness_session') harness.session = id;
          },
          tool() {},
          approve() {},
        });
        await agent.corvash.subscribe(sid);
        const began = performance.now();
        await agent.configure(sid, { root, engine: 'harness', harness });
        await agent.prompt(sid, 'Hello');
        stop();
        if (!times[turn] || !harness.session) throw new Error('The turn had no text, or no session');
      }
      return times;
    },
    { sid, root },
  );

/** The same from the app server alone: on a new process, and then once more on that process. */
async function bareProgram(cwd: string, env: NodeJS.ProcessEnv) {
  let began = performance.now();
  const child = spawn(realShells.codex, ['app-server'], { cwd, env, stdio: ['pipe', 'pipe', 'ignore'] });
  const rpc = createRpc((line) => child.stdin.write(line));
  child.stdout.setEncoding('utf8').on('data', createLineSplitter(rpc.feed).push);
  await rpc.request('initialize', { clientInfo: { name: 'bare', version: '1' } });
  rpc.notify('initialized');
  const opening = { cwd, approvalPolicy: 'untrusted', sandbox: 'workspace-write' };
  const { thread } = await rpc.request<{ thread: { id: string } }>('thread/start', opening);
  const times: number[] = [];
  for (const turn of [0, 1]) {
    const { promise: completed, resolve } = Promise.withResolvers<void>();
    rpc.onNotification(({ method }) => {
      if (method === 'item/agentMessage/delta') times[turn] ??= performance.now() - began;
      if (method === 'turn/completed') resolve();
    });
    await rpc.request('turn/start', { threadId: thread.id, input: [{ type: 'text', text: 'Hello' }] });
    await completed;
    began = performance.now();
  }
  child.kill('SIGKILL');
  await once(child, 'exit');
  return times;
}

async function* rows() {
  await using model = await startFakeModel('Hi');
  const sandbox = createSandbox();
  const root = gitProject(sandbox, Object.fromEntries(Array.from({ length: 200 }, (_, n) => [`src/${n}.js`, `${n}`])));
  const env = needShells(orSkip);
  connectCodex(model, sandbox.path('home'));
  const app = await startApplication({ sandbox, env });

  const [ours, plain]: [number[][], number[][]] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    plain.push(await bareProgram(root, { ...sandbox.env, ...env }));
    ours.push(await throughHub(app, `.vibe::${round}`, root));
  }
  const of = (rounds: number[][], turn: number) => rounds.map((times) => times[turn]!);
  const row = (name: string, turn: number, bare: number) => ({
    name,
    ...byTurns(of(ours, turn), of(plain, bare)),
    unit: 'ms',
  });
  yield { ...row('from sending to the first text, first turn, against the bare program', 0, 0), aim: 1.3 };
  yield { ...row('the second turn, against the bare program, which is still running', 1, 1), aim: 1.3 };

  await app.quit();
  for (let wait = 0; wait < 50 && processesIn(root).length > 0; wait++) await sleep(100);
  yield { name: 'processes left after 20 turns and a quit', value: processesIn(root).length, unit: '', aim: 0 };
}

export default async function* codexBench() {
  try {
    yield* rows();
  } finally {
    await closeAll();
  }
}
