/*
 * Drives `createResident` with a real Node process that speaks JSON lines, and checks numbering,
 * failures, restarts and the ways a process ends. `resident` supplies short-lived defaults and
 * spies, which a test may override.
 */
import { spawn } from 'node:child_process';
import { expect, it, vi } from 'vitest';
import { createResident, type ResidentOptions } from './resident.ts';

/**
 * Every command but `die`, `refuse` and `hang` gets three lines: noise that is no JSON, an event
 * without an id, then the answer with its id and the process number.
 */
const PROGRAM = `
setTimeout(() => console.log('{"ready":true}'), 50);
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, cmd } = JSON.parse(line);
  if (cmd === 'die') { process.stderr.write('no more'); process.exit(3); }
  if (cmd === 'refuse') console.log(JSON.stringify({ id, ok: false, error: { code: 'NO', message: 'not so' } }));
  else if (cmd !== 'hang') console.log('noise\\n{"event":"seen"}\\n' + JSON.stringify({ id, ok: true, data: [id, process.pid] }));
});`;

function resident(changes: Partial<ResidentOptions> = {}) {
  const launch = vi.fn(() => spawn(process.execPath, ['-e', PROGRAM]));
  const [onEvent, onExit] = [vi.fn(), vi.fn()];
  const made = createResident({
    ...{ launch, onEvent, onExit, idleMs: 5000 },
    force: [{ afterMs: 1000, end: (child) => void child.kill('SIGKILL') }],
    errors: {
      refused: (error) => new Error(`refused ${error?.code}`),
      exited: ({ code, said, failure }) => new Error(`exited ${failure ? 'unborn' : code} ${said}`),
      unready: () => new Error('unready'),
    },
    ...changes,
  });
  // The error names the command, so a test can tell whose time ran out.
  const ask = (cmd: string, ms = 5000) => made.ask({ cmd }, ms, () => new Error(`late ${cmd}`));
  return { ...made, ask, launch, onEvent, onExit };
}

it('answers each request by its number, and starts anew after its end', async () => {
  const { ask, stop, running, launch, onEvent, onExit } = resident();
  const [[one, pid], [two, same]] = (await Promise.all([ask('a'), ask('b')])) as [number, number][];
  expect([one, two, same]).toEqual([1, 2, pid]);
  expect(onEvent).toHaveBeenCalledWith({ event: 'seen' });
  await expect(ask('refuse')).rejects.toThrow('refused NO');
  await expect(ask('hang', 50)).rejects.toThrow('late hang');
  const waiting = ask('hang');
  // The dying process fails both its own request and the one that hangs on it.
  await expect(Promise.all([ask('die'), expect(waiting).rejects.toThrow('exited 3 no more')])).rejects.toThrow(
    'exited',
  );
  expect([running(), onExit.mock.calls[0]![1]]).toEqual([false, false]);
  // Six requests came before. The count belongs to the resident and not to the process, so the new
  // process starts with number 7.
  expect(await ask('a')).toEqual([7, expect.any(Number)]);
  await stop();
  expect([running(), onExit.mock.calls[1]![1], launch.mock.calls.length]).toEqual([false, true, 2]);
});

it('ends when idle, unless it is needed, and is ended when it hangs', async () => {
  let isNeeded = true;
  const idle = resident({ idleMs: 100, isNeeded: () => isNeeded, startMs: 5000 });
  await idle.ask('a');
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(idle.running()).toBe(true);
  isNeeded = false;
  // The idle timer fires once and isn't set again while the process is needed. Only another answer
  // arms it anew.
  await idle.ask('a');
  await vi.waitFor(() => expect(idle.onExit).toHaveBeenCalledOnce());

  const strict = resident({ endsWhenLate: true });
  // The expectation is attached before the other request runs late, or its rejection would go
  // unhandled.
  const other = expect(strict.ask('hang')).rejects.toThrow('late first');
  await expect(strict.ask('first', 0.5)).rejects.toThrow('late first');
  await other;
  expect(strict.running()).toBe(false);
  // Ready is said after 50 ms at the earliest, far beyond the 1 ms allowed.
  await expect(resident({ startMs: 1 }).ask('a')).rejects.toThrow('unready');
  await expect(resident({ launch: () => spawn('/nowhere/program') }).ask('a')).rejects.toThrow('exited unborn');
});
