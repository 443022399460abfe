/*
 * Syncs a sandbox library of 1,000 sets once in full, then edits one card and syncs only its set,
 * five times over, and at last syncs the whole library again. All runs go through the same `run`
 * and the same state file, so each starts from what the one before it left. `sync` measures a run
 * from outside, by the processor time of the process and by its longest stall.
 */
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { Dav } from '@lumivane/core/sync';
import { runsInThread } from '../src/main/sync/run-in-thread.ts';
import { stateFile } from '../src/main/sync/state-file.ts';
import { webRequest } from '../src/main/sync/web-request.ts';
import { startDav } from '../tests/harness/webdav.ts';
import { sandboxWithSets } from './libraries.ts';
import { median, orSkip } from './measuring.ts';
import { watchStalls } from './stalls.ts';

const SET = 'Set 5';

/** What a run costs after one card of 100,000 was edited, and how long it holds up the process that all windows ask. */
export default async function* measure() {
  await using server = await startDav(orSkip);
  const sandbox = sandboxWithSets(1000);
  const run = runsInThread(sandbox.data);
  const stall = watchStalls();

  async function sync(only?: string[]) {
    // This counts all threads of the process, so work that `run` moves off the main thread is
    // still in the sum.
    const before = process.cpuUsage();
    stall();
    await run({
      states: stateFile(sandbox.path('states.json')),
      ...{ root: sandbox.library, key: 'key', remoteName: 'Server', only },
      remote: async () => new Dav(webRequest, server.settings),
      isDisconnected: () => false,
      stopReason: () => undefined,
      onProgress() {},
      tellWindows() {},
      sourceMoved() {},
    });
    const { user, system } = process.cpuUsage(before);
    // Processor time comes in microseconds: 1,200,000 of user and 300,000 of system time give 1500
    // ms.
    return { stall: stall(), time: (user + system) / 1000 };
  }

  // Not measured: it carries the whole library over, which the first edit would otherwise have to
  // pay for.
  await sync();
  const edits: Awaited<ReturnType<typeof sync>>[] = [];
  for (let edit = 0; edit < 5; edit++) {
    // Appending makes the file longer each time, so all five runs find a real change in the same
    // card.
    appendFileSync(join(sandbox.library, SET, 'cards/card7.md'), 'One more thought.\n');
    edits.push(await sync([SET]));
  }
  const time = median(edits.map((edit) => edit.time));
  yield { name: 'processor time after one card of 100,000 was edited', value: time, unit: 'ms', aim: 1500 };
  const longest = Math.max(...edits.map((edit) => edit.stall));
  yield { name: 'the longest stall of the main process meanwhile', value: longest, unit: 'ms', aim: 50 };
  const whole = await sync();
  yield { name: 'of a run over the whole library', value: whole.time, unit: 'ms' };
  yield { name: 'its longest stall', value: whole.stall, unit: 'ms', aim: 50 };
  await sandbox.remove();
}
