/*
 * Runs scripts in the real sandbox thread, with the test playing the application at the other end
 * of the port. The helper posts the script, answers each agent request and collects the messages
 * until `done` or `error`. The tests then look at the last message for the outcome and at earlier
 * ones for phases, problems and volume.
 */
import type { FromSandbox } from '@lumivane/ai/sandbox';
import { expect, it } from 'vitest';
import { spawnScript } from './spawn.ts';

/** Runs a script whose agents answer with their prompt in capitals, or fail when that is `fail`. */
function run(script: string, saved = {}): Promise<FromSandbox[]> {
  const port = spawnScript();
  const heard: FromSandbox[] = [];
  port.post({ t: 'run', script, saved, args: { n: 2 } });
  return new Promise((resolve) =>
    port.on((message) => {
      heard.push(message);
      if (message.t === 'agent') {
        const { id, prompt } = message;
        port.post({ t: 'answer', id, ...(prompt === 'fail' ? { error: 'no' } : { value: prompt.toUpperCase() }) });
      } else if (message.t === 'done' || message.t === 'error') {
        // Killing first marks the port as killed, so the thread's exit is not reported as one more
        // error.
        port.kill();
        resolve(heard);
      }
    }),
  );
}

it('runs agents side by side, in stages and through saved scripts', async () => {
  const heard = await run(
    `phase('one');
     const a = await parallel([() => agent('a'), () => agent('fail'), () => missing()]);
     const b = await pipeline(['b', 'fail'], (x) => agent(x), (x, item, i) => agent(x + item + i));
     return [a, b, await workflow('inner', args.n)].flat().join();`,
    { inner: 'return agent("c" + args)' },
  );
  // A failed agent or a missing function leaves an empty place. `b` becomes `B`, then the prompt
  // `Bb0` and the answer `BB0`; the inner script gets 2 and asks for `c2`.
  expect(heard.at(-1)).toEqual({ t: 'done', result: 'A,,,BB0,,C2' });
  expect(heard[1]).toMatchObject({ t: 'agent', options: { phase: 'one' } });
  // The array must match in length too, so the failed agents may not be reported as problems.
  expect(heard.filter(({ t }) => t === 'problem')).toMatchObject([{ text: expect.stringContaining('missing') }]);
});

it('gives a script nothing of the host', async () => {
  const names = 'process require fetch setTimeout WebAssembly std os'.split(' ');
  // The constructor of a function's constructor is Function, whose code runs in the global scope
  // and so returns the sandbox's real global object.
  const heard = await run(`const host = agent.constructor.constructor('return globalThis')();
    return [${JSON.stringify(names)}.filter((name) => name in host), await import('node:fs').then(() => 'loaded', () => 'refused')].join()`);
  // The filter finds no name, and an empty array joins to nothing before the comma.
  expect(heard.at(-1)).toEqual({ t: 'done', result: ',refused' });
});

// The two memory cases differ in kind: a few large buffers, and many small objects.
it.each([
  ['const = 1', { message: expect.stringContaining('SyntaxError') }],
  ['await agent("fail")', { message: 'AgentError: no' }],
  ['await workflow("un" + "saved")', { message: expect.stringContaining('unsaved') }],
  ['const f = () => f() + 1; f()', { message: expect.stringContaining('stack overflow') }],
  ['await new Promise(() => {})', { limit: 'stuck' }],
  ['for (;;) agent("more")', { limit: 'agents' }],
  ['const all = []; for (;;) all.push(new Uint8Array(1e7))', { limit: 'memory' }],
  ['const all = []; for (;;) all.push({ a: [1, 2, 3] })', { limit: 'memory' }],
])('ends with an error: %s', async (script, error) => {
  expect((await run(script)).at(-1)).toMatchObject({ t: 'error', ...error });
});

it('does not let a script flood the main process', async () => {
  // Far fewer messages than the 20000 calls may arrive, the final one included.
  expect((await run('for (let i = 0; i < 20000; i++) log(i)')).length).toBeLessThan(2100);
});
