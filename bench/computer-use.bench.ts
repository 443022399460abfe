/*
 * Runs a desktop tool on a calculator, through the core and as bare commands, and yields the times
 * of reading a window, of clicking and of stopping a drag. The two sides alternate within each
 * round. For the last figure a drag is started, the mouse button is awaited, and the clock runs
 * from the stop until the tool's process has ended.
 */
import { spawn } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { type AdWindow, DESKTOP_DEFAULTS } from '@lumivane/ai/desktop';
import { createDesktopCore } from '../src/main/desktop/core/index.ts';
import { closeAll, createSandbox } from '../tests/harness/index.ts';
import { startPrograms } from '../tests/harness/programs/index.ts';
import { byTurns, orSkip, timed } from './measuring.ts';

const ROUNDS = 15;

/** The tool's process that holds the mouse button down. */
function dragging(): number {
  const found = readdirSync('/proc').find((pid) => {
    try {
      // A process can vanish between the listing and this reading, and /proc has entries without a
      // `cmdline`; both count as no match. Null characters separate the arguments, so `\0drag\0`
      // finds the whole argument and no part of a longer one.
      const line = readFileSync(`/proc/${pid}/cmdline`, 'utf8');
      return /^\d+$/.test(pid) && line.includes('agent-desktop.py') && line.includes('\0drag\0');
    } catch {
      return false;
    }
  });
  return Number(found);
}

/** Also of a process that its parent hasn't looked after yet. */
function hasEnded(pid: number): boolean {
  try {
    // The name in brackets may hold spaces, so the state is taken after the last ") ": "812
    // (python3) Z 1" leaves "Z 1", a process that has ended but hasn't been collected.
    return readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.startsWith('Z');
  } catch {
    return true;
  }
}

export default async function* measure() {
  try {
    const programs = await startPrograms(orSkip);
    for (const name of ['DISPLAY', 'DBUS_SESSION_BUS_ADDRESS'] as const) process.env[name] = programs.env[name];
    await programs.open('galculator');
    const dir = createSandbox().path('desktop');
    const core = createDesktopCore({
      paths: () => ({ bin: programs.tool, helper: null, screen: null, pointer: null, dir, home: `${dir}/ad-home` }),
      settings: DESKTOP_DEFAULTS,
      saveSettings() {},
      openBanner: () => Promise.reject(new Error('No application runs here.')),
      platform: 'darwin',
    });
    const app = 'galculator';
    const { text } = await core.observe('bench', { app });
    const ref = /^(e\d+) button 「7」/m.exec(text)![1]!;
    const steps = [{ action: 'click', ref }];
    let latest = '';
    const bareRead = () => programs.ask('snapshot', '--app', app, '--compact');
    const { data } = await bareRead();
    const batch = JSON.stringify([{ command: 'click', args: { ref_id: `@${data.snapshot_id}:${ref}` } }]);

    const rows: [string, () => Promise<unknown>, () => Promise<unknown>][] = [
      ['reading a window, against the bare command', () => core.observe('bench', { app }), bareRead],
      [
        'a click with the fresh reading, against the two bare commands',
        () => core.act('bench', { app, snapshot_id: latest, steps }),
        async () => {
          await programs.ask('batch', batch, '--stop-on-error');
          await bareRead();
        },
      ],
    ];
    for (const [name, ours, plain] of rows) {
      // Read outside the timing. The click's function looks up `latest` when it runs, and so gets
      // this id.
      latest = (await core.observe('bench', { app })).snapshotId;
      const times: [number[], number[]] = [[], []];
      for (let round = 0; round < ROUNDS; round++) {
        times[0].push(await timed(ours));
        times[1].push(await timed(plain));
      }
      yield { name, ...byTurns(...times), unit: 'ms', aim: 1.2 };
    }

    const { id, bounds } = ((await programs.ask('list-windows')).data as AdWindow[])[0]!;
    // Our drag takes places within the window, the bare one places on the screen. In a window 400
    // high at 300, 200, the start 20, 380 becomes 320, 580 and the end 420, 580.
    const [x, y] = [20, bounds!.height - 20];
    const drag = { action: 'drag', window_id: id, x, y, to_x: x + 100, to_y: y } as const;
    const bareDrag = [bounds!.x + x, bounds!.x + x + 100].map((at) => `${at},${bounds!.y + y}`);
    // Each way starts a drag and gives back the function that stops it. Ours takes the lease first
    // and doesn't await the drag, which should still be going on; the empty `catch` keeps its
    // failure from becoming an unhandled rejection.
    const ways = [
      async () => {
        await core.lease.ensureLease('bench', { who: 'Zarize', ask: () => true });
        core.pointer('bench', drag).catch(() => {});
        return core.lease.stopLease;
      },
      async () => {
        const args = ['--headed', 'drag', `--from-xy=${bareDrag[0]}`, `--to-xy=${bareDrag[1]}`];
        const child = spawn(programs.tool, args, { env: programs.toolEnv, stdio: 'ignore' });
        return () => void child.kill();
      },
    ];
    const ends: [number[], number[]] = [[], []];
    for (let round = 0; round < ROUNDS; round++)
      for (const [index, begin] of ways.entries()) {
        const stop = await begin();
        while (!(await programs.mouse()).isPressed) await sleep(5);
        const pid = dragging();
        // The loop blocks this process, so `stop` has to do its work at once to count. Node can't
        // collect an ended child meanwhile either, which is why `hasEnded` accepts one that still
        // waits for its parent.
        ends[index]!.push(
          await timed(() => {
            stop();
            // Without a pause, in which the next command would start and count too.
            const latest = performance.now() + 1000;
            while (!hasEnded(pid) && performance.now() < latest);
          }),
        );
        // Releases the button in case the stopped tool left it down, or the next round's wait for
        // a press could end before its drag began.
        await programs.ask('--headed', 'mouse-up');
        core.lease.clearLeaseStop('bench');
      }
    const name = 'from Stop to the end of the tool, against a plain signal to it';
    yield { name, ...byTurns(...ends), unit: 'ms', aim: 1.5 };
  } finally {
    await closeAll();
  }
}
