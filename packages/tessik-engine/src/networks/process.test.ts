/*
 * Starts real child processes from a program written into a temporary folder, and checks when
 * `NetworkProcess` keeps, replaces and ends them. The `number` task answers with the id of its
 * process, which shows whether two tasks shared one and whether it still lives.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { ENDLESS, NetworkProcess } from './process.ts';

/**
 * The import is an absolute URL, since a relative one would be looked up from the temporary
 * folder.
 */
const PROGRAM = `
import { serveNetworks } from ${JSON.stringify(new URL('./serve.ts', import.meta.url))};
serveNetworks({
  number: async () => process.pid,
  hang: async () => { for (;;); },
  fail: async () => { throw new Error('broken'); },
});
`;

type Tasks = Record<'number' | 'fail' | 'hang', (task: object) => Promise<number>>;

const lives = (pid: number) => {
  try {
    // Signal 0 is not delivered: it only looks whether the process is there, and throws when it
    // isn't.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

test('one process does task after task, until one fails, never ends or none comes', async () => {
  const file = pathToFileURL(join(folderWith({ 'program.mts': PROGRAM }), 'program.mts'));
  const told = { failed: (message: string) => new Error(message), died: (reason: string) => new Error(reason) };
  const networks = new NetworkProcess<Tasks>({ file, title: 'Test', code: 'test.failed', ...told }, 500);
  onTestFinished(() => networks.stop());
  const { signal } = new AbortController();
  const ask = (name: keyof Tasks, limitMs?: number) => networks.ask(name, {}, { signal, ...(limitMs && { limitMs }) });
  const first = await ask('number');
  expect(await ask('number')).toBe(first);
  await expect(ask('fail')).rejects.toThrow('broken');
  // No waiting is needed here: after a failed task `ask` rejects only when `stop` has seen the
  // process end.
  expect(lives(first)).toBe(false);
  await expect(ask('hang', 1000)).rejects.toBe(ENDLESS);
  const second = await ask('number');
  expect(lives(second)).toBe(true);
  await vi.waitFor(() => expect(lives(second)).toBe(false), 5000);
});

test('a network that never ends goes with the engine that started it', async () => {
  const engine = `
import { fork } from 'node:child_process';
const child = fork(process.argv[2], { serialization: 'advanced' });
child.once('message', ({ outcome }) => {
  child.send({ name: 'hang', task: {} }, () => console.log(outcome));
});
child.send({ name: 'number', task: {} });
`;
  const folder = folderWith({ 'program.mts': PROGRAM, 'engine.mts': engine });
  const parent = spawn(process.execPath, [join(folder, 'engine.mts'), join(folder, 'program.mts')]);
  const [line] = await once(parent.stdout, 'data');
  // SIGKILL lets no exit handler run, and the endless loop keeps the program from noticing the
  // disconnect. Its guard thread, which compares the parent's id each second, has to end it.
  parent.kill('SIGKILL');
  await vi.waitFor(() => expect(lives(Number(line))).toBe(false), 10_000);
});
