/*
 * Tests the desktop core directly, without the application around it, on real programs. An
 * observation gives a text and a snapshot id, references are picked out of the text, and act takes
 * both. Results are checked in the returned text and, where possible, in the program's own output.
 * All calls share the key k, whose snapshots last until end is called.
 */
import { readdirSync } from 'node:fs';
import { DESKTOP_DEFAULTS } from '@lumivane/ai/desktop';
import { expect, it, vi } from 'vitest';
import { createDesktopCore } from '../../src/main/desktop/core/index.ts';
import { createSandbox } from '../harness/index.ts';
import { type Programs, startPrograms } from '../harness/programs/index.ts';

/** The core on real programs, as on a Mac. */
function coreFor(programs: Programs) {
  const sandbox = createSandbox();
  const dir = sandbox.path('desktop');
  const settings = DESKTOP_DEFAULTS();
  // The core reads the display and the bus from the process environment, so both must point to the
  // started programs before it is created.
  for (const name of ['DISPLAY', 'DBUS_SESSION_BUS_ADDRESS'] as const) vi.stubEnv(name, programs.env[name]);
  const core = createDesktopCore({
    paths: () => ({ bin: programs.tool, helper: null, screen: null, pointer: null, dir, home: `${dir}/ad-home` }),
    settings: () => settings,
    // Changes go into the same object that settings returns, so the core sees them at its next
    // look.
    saveSettings: (changed) => void Object.assign(settings, changed),
    platform: 'darwin',
    staleApps: async () => [],
  });
  return { core, dir, calls: () => programs.calls(`${dir}/ad-home`) };
}

/**
 * The pattern is regular expression source, which is why the plus button is passed as \\+. Without
 * a match the result is empty text, not an error.
 */
const refIn = (text: string, pattern: string) => new RegExp(`^(e\\d+) ${pattern}`, 'm').exec(text)?.[1] ?? '';

it('reads, presses and types in real programs, and leaves passwords to their user', {
  timeout: 120_000,
}, async (test) => {
  const programs = await startPrograms(test);
  await programs.open('galculator');
  const { core, dir, calls } = coreFor(programs);
  expect(await core.apps('k')).toMatch(/- galculator\n {2}w-\d+ 「galculator」 · 主屏 0 · \d+×\d+/);

  // The capital letter is deliberate: the name is matched without regard to case.
  const { text, snapshotId } = await core.observe('k', { app: 'Galculator' });
  expect(text).toMatch(/^快照 s\w+ · galculator · 窗口 w-\d+ 「galculator」\n/);
  const steps = ['7', '\\+', '8', '='].map((name) => ({ action: 'click', ref: refIn(text, `button 「${name}」`) }));
  const done = await core.act('k', { app: 'galculator', snapshot_id: snapshotId, steps });
  expect(done.ok).toBe(true);
  expect(done.text).toMatch(/1\. click e\d+ button 「7」 → 已送达[\s\S]*现在有：.*15[\s\S]*做完以后的界面：[\s\S]*15/);
  // The four clicks 7, +, 8 and = are sent as four batches, one for each step, and the display
  // ends at 15.
  expect(calls().filter(([command]) => command === 'batch')).toHaveLength(steps.length);
  // act looks again when it is done, so the next snapshot id comes from its text. A wait of 1 ms
  // changes nothing, and the text has to say so.
  const nothing = {
    app: 'galculator',
    snapshot_id: /快照 (s\w+)/.exec(done.text)![1]!,
    steps: [{ action: 'wait', ms: 1 }],
  };
  expect((await core.act('k', nothing)).text).toContain('界面上什么都没变');

  const form = await programs.open('yad', [
    ...['--form', '--title=登录', '--field=名字', '--field=密码:H', '--button=发送:0', '--text=填写'],
  ]);
  const shown = await core.observe('k', { app: 'yad' });
  const [name, password] = [refIn(shown.text, 'textfield 「名字」'), refIn(shown.text, 'textfield 「密码」')];
  const act = (given: object[]) =>
    core.act('k', { app: 'yad', snapshot_id: shown.snapshotId, steps: given, observe_after: false });
  // Two ways to the password: typing at its reference, and clicking it before pressing a key. The
  // second list names no password in its key step, so the core has to follow where the focus went.
  for (const refused of [
    [{ action: 'type', ref: password, text: 'x' }],
    [
      { action: 'click', ref: password },
      { action: 'press', keys: 'a' },
    ],
  ])
    await expect(act(refused)).rejects.toThrow('你不能替用户填');
  expect((await act([{ action: 'set_value', ref: name, value: '安娜 “x”' }])).ok).toBe(true);
  // This check has to come before the click, because sending closes the form.
  await core.sameStill('k', shown.snapshotId, [{ action: 'click', ref: refIn(shown.text, 'button 「发送」') }]);
  expect((await act([{ action: 'click', ref: refIn(shown.text, 'button 「发送」') }])).ok).toBe(true);
  await expect.poll(form.output).toBe('安娜 “x”||\n');

  const picture = await core.screenshot('k', { app: 'galculator' });
  expect(picture.text).toMatch(/^窗口 w-\d+ 「galculator」（galculator）· \d+×\d+ pt。图上 1 个像素就是 1 pt/);
  // The picture is returned without leaving a file behind.
  expect(readdirSync(`${dir}/shots`)).toEqual([]);

  await programs.open('l3afpad');
  const editor = await core.observe('k', { app: 'l3afpad' });
  // Saving a text without a name opens a second window, and the wait gives it time to appear. That
  // window must be reported, even though the observed one may look the same.
  const saving = [
    { action: 'press', keys: 'ctrl+s' },
    { action: 'wait', ms: 1000 },
  ];
  const asked = await core.act('k', { app: 'l3afpad', snapshot_id: editor.snapshotId, steps: saving });
  expect(asked.text).toMatch(/它的另一个窗口 w-\d+ 「Save As」/);
  expect(asked.text).not.toContain('什么都没变');

  await core.end('k');
  // After end, the snapshot id from earlier is turned down.
  await expect(core.act('k', { app: 'yad', snapshot_id: shown.snapshotId, steps })).rejects.toThrow('已经不在了');
});
