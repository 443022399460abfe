/*
 * Measures how long the application takes from its command to the shelf, and what it costs when
 * nobody touches it. Both are compared with an empty browser window opened in the same sandbox, so
 * the figures show what the application adds. The idle part reads processor times from /proc and
 * therefore ends early on other systems.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { startDesktop } from '../tests/harness/desktop.ts';
import type { Environment } from '../tests/harness/environment.ts';
import { launch, type Sandbox } from '../tests/harness/index.ts';
import { sandboxWithSets } from './libraries.ts';
import { median, openEmptyWindow, orSkip, starter, timeToShelf } from './measuring.ts';

const SETTLING = 30_000;
const MINUTE = 60_000;

/** Milliseconds of processor time that a process and all below it have used, as Linux counts them. */
function processorTime(top: number): number {
  const processes = readdirSync('/proc').flatMap((pid) => {
    try {
      // The name of a program stands in brackets and may itself hold spaces or brackets, so
      // everything up to the last bracket goes first. After that, field 1 is the parent, and 11 to
      // 14 are user and system time, of the process and of its ended children it has waited for.
      const fields = readFileSync(`/proc/${pid}/stat`, 'utf8')
        .replace(/^.*\) /s, '')
        .split(' ')
        .map(Number);
      return { pid: Number(pid), parent: fields[1], ticks: fields.slice(11, 15).reduce((sum, part) => sum + part) };
    } catch {
      // Entries that aren't processes land here, and so do processes that ended since the folder
      // was listed.
      return [];
    }
  });
  const family = processes.filter(({ pid }) => pid === top);
  // The list grows while the loop walks it, so grandchildren and all further generations are found
  // too.
  for (const { pid } of family) family.push(...processes.filter(({ parent }) => parent === pid));
  // A tick is 10 ms at the usual hundred per second.
  return family.reduce((sum, { ticks }) => sum + ticks * 10, 0);
}

/** The first start installs the application in its browser, so that all later ones have windows of its own. */
async function startOnce(sandbox: Sandbox, env: Environment): Promise<void> {
  const program = launch(sandbox, { main: starter, env });
  while (!existsSync(sandbox.path('data/browser/installed'))) await sleep(100);
  await program.quit();
}

export default async function* measure() {
  const sandbox = sandboxWithSets(3);
  // Where people see their windows; other systems have no desktop for tests.
  const env = process.platform === 'linux' ? (await startDesktop(orSkip)).env : undefined;
  if (env) await startOnce(sandbox, env);
  const times = { shelf: [] as number[], empty: [] as number[] };
  // The first round makes both profiles.
  for (let round = 0; round < 10; round++) {
    const window = await openEmptyWindow(sandbox, env);
    times.empty.push(window.time);
    await window.close();
    times.shelf.push(await timeToShelf(sandbox, 'Set 0', env));
  }
  const [shelf, empty] = [median(times.shelf.slice(1)), median(times.empty.slice(1))];
  yield { name: 'from the command to the shelf', value: shelf, baseline: empty, unit: 'ms' };
  // Subtracted within each round, so that a slow spell of the machine weighs on both sides.
  const beyond = times.shelf.map((time, round) => time - times.empty[round]!);
  yield { name: 'which is more than an empty window by', value: median(beyond.slice(1)), unit: 'ms', aim: 400 };

  if (process.platform !== 'linux') return;
  const [program, window] = [launch(sandbox, { main: starter }), await openEmptyWindow(sandbox)];
  const difference = () => processorTime(program.process.pid!) - processorTime(window.pid);
  await sleep(SETTLING);
  const before = difference();
  await sleep(MINUTE);
  // 600 ms more processor time in the minute would be 1 % of a core.
  const more = ((difference() - before) / MINUTE) * 100;
  await Promise.all([program.quit(), window.close()]);
  yield { name: 'a minute without input, more than an empty window by', value: more, unit: '% of a core', aim: 1 };
}
