import { DESKTOP_DEFAULTS } from '@lumivane/ai/desktop';
import { createDesktopCore } from '../src/main/desktop/core/index.ts';
import { closeAll, createSandbox } from '../tests/harness/index.ts';
import { startPrograms } from '../tests/harness/programs/index.ts';
import { median, orSkip, timed } from './measuring.ts';

const ROUNDS = 15;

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
      latest = (await core.observe('bench', { app })).snapshotId;
      const times: [number[], number[]] = [[], []];
      for (let round = 0; round < ROUNDS; round++) {
        times[0].push(await timed(ours));
        times[1].push(await timed(plain));
      }
      yield { name, value: median(times[0]), baseline: median(times[1]), unit: 'ms', aim: 1.2 };
    }
  } finally {
    await closeAll();
  }
}
