/*
 * Checks which command line a pointer action becomes, which errors mean that something covers the
 * element, and how a whole core clicks, drags and takes screenshots. For the latter, a shell
 * script plays the tool: it answers each command with the JSON file of that name, changes its
 * behaviour when certain marker files exist and logs every call. The tests steer it through these
 * files and count the lines of the log, so each of them works in a temporary directory of its own.
 */
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type AdError, DESKTOP_DEFAULTS, type DesktopPointerOpts } from '@lumivane/ai/desktop';
import { expect, it, vi } from 'vitest';
import { createDesktopCore } from './index.ts';
import { sharpImages } from './pictures.ts';
import { occluded, pointerArgs } from './pointer.ts';

const element = { app: 'Paint', label: 'e1', snap: 's1', ref: 'e1' };
/**
 * The fractions and the negative side show the rounding to whole points: 10.4 becomes 10 and -20.6
 * becomes -21.
 */
const place = { app: 'Paint', label: '', at: { x: 10.4, y: -20.6 } };
const end = { app: 'Paint', label: '', at: { x: 5, y: 6 } };

// Each row has the options, then the line expected for an element and the one for a place. A count
// of 9 ends at three clicks, and one that is no number means a single click. Scrolling without a
// distance goes down by 3; a positive dy goes up and a negative dx goes left.
it.each<[Partial<DesktopPointerOpts> & Pick<DesktopPointerOpts, 'action'>, string, string]>([
  [{ action: 'click' }, 'click @s1:e1', 'mouse-click --xy=10,-21'],
  [{ action: 'click', count: 9 }, 'triple-click @s1:e1', 'mouse-click --xy=10,-21 --count 3'],
  [{ action: 'click', count: 'two' as never }, 'click @s1:e1', 'mouse-click --xy=10,-21'],
  [{ action: 'double_click' }, 'double-click @s1:e1', 'mouse-click --xy=10,-21 --count 2'],
  [{ action: 'right_click' }, 'right-click @s1:e1', 'mouse-click --xy=10,-21 --button right'],
  [{ action: 'move' }, 'hover @s1:e1', 'mouse-move --xy=10,-21'],
  [{ action: 'scroll' }, 'scroll @s1:e1 --direction down --amount 3', 'mouse-wheel --x=10 --y=-21 --dx=0 --dy=-3'],
  [{ action: 'scroll', dy: 2 }, 'scroll @s1:e1 --direction up --amount 2', 'mouse-wheel --x=10 --y=-21 --dx=0 --dy=2'],
  [
    { action: 'scroll', dx: -4 },
    'scroll @s1:e1 --direction left --amount 4',
    'mouse-wheel --x=10 --y=-21 --dx=-4 --dy=0',
  ],
  [{ action: 'drag' }, 'drag --from @s1:e1 --to-xy=5,6', 'drag --from-xy=10,-21 --to-xy=5,6'],
])('%j', (options, byElement, byPlace) => {
  // Only a drag has an end, and it is a place in both cases, so the element's line mixes a ref
  // with coordinates.
  const line = (start: typeof element | typeof place) =>
    pointerArgs(start, options.action === 'drag' ? end : undefined, options).join(' ');
  expect([line(element), line(place)]).toEqual([byElement, byPlace]);
});

const report = { checks: [{ check: 'receives_events', status: 'fail' }] };
/**
 * Ties the two parts of the disposition together: safe means that the action was not delivered,
 * unsafe that this is uncertain.
 */
const error = (code: string, details: object, retry: 'safe' | 'unsafe' = 'safe'): AdError => ({
  ...{ code, message: '', details: details as NonNullable<AdError['details']> },
  disposition: { delivery: retry === 'safe' ? 'not_delivered' : 'delivery_uncertain', retry },
});

// A timeout counts only if it is about actionability, and its report may lie in last_report itself
// or one level deeper. The same report does not count under STALE_REF or after an uncertain
// delivery, nor does a failed check of another kind.
it.each<[AdError, boolean]>([
  [error('ACTION_FAILED', report), true],
  [error('ACTION_FAILED', { occluder_role: 'window' }), true],
  [error('TIMEOUT', { kind: 'actionability_timeout', last_report: report }), true],
  [error('TIMEOUT', { kind: 'actionability_timeout', last_report: { report } }), true],
  [error('TIMEOUT', { kind: 'wait_timeout', last_report: report }), false],
  [error('STALE_REF', report), false],
  [error('ACTION_FAILED', { checks: [{ check: 'enabled', status: 'fail' }] }), false],
  [error('ACTION_FAILED', report, 'unsafe'), false],
])('knows a covered element: %j', (given, expected) => {
  expect(occluded(given)).toBe(expected);
});

/** A core with a window of one button, over which the banner lies until it is moved. */
function covered(failure: AdError) {
  const dir = mkdtempSync(join(tmpdir(), 'pointer-'));
  const at = (name: string) => join(dir, name);
  // The script reads the file at each call, so a test can change an answer halfway.
  const answer = (name: string, data: object) =>
    writeFileSync(at(name), JSON.stringify({ version: '2.5', ok: true, command: 'x', data }));
  // The options before the command are shifted away, so each line of the log begins with the
  // command's name. A click fails until moved exists. With slow, listing windows takes 1.6 seconds
  // and mouse-up 3.5, with released logged only after that wait. With endless, a drag hangs; exec
  // puts sleep in place of the shell, so ending the process leaves no child behind. Commands
  // without a file get the answer in other.
  writeFileSync(
    at('agent-desktop'),
    `#!/bin/sh
while [ "$1" = --session ] || [ "$1" = --headed ]; do [ "$1" = --session ] && shift; shift; done
echo "$*" >>"${at('calls')}"
if [ "$1" = click ] && [ ! -f "${at('moved')}" ]; then cat "${at('covered')}"; exit 1; fi
if [ "$1" = list-windows ] && [ -f "${at('slow')}" ]; then sleep 1.6; fi
if [ "$1" = drag ] && [ -f "${at('endless')}" ]; then exec sleep 60; fi
if [ "$1" = mouse-up ] && [ -f "${at('dragging')}" ]; then echo noted >>"${at('calls')}"; fi
if [ "$1" = mouse-up ] && [ -f "${at('slow')}" ]; then sleep 3.5; echo released >>"${at('calls')}"; fi
cat "${at('$1')}" 2>/dev/null || cat "${at('other')}"
`,
    { mode: 0o755 },
  );
  writeFileSync(at('covered'), JSON.stringify({ version: '2.5', ok: false, command: 'click', error: failure }));
  answer('other', { session_id: 'n1' });
  answer('list-apps', { apps: [] });
  // The button lies at 100, 100 and is 20×10, so the banner below, which starts at 90, 90 and is
  // 330×64, covers it completely.
  answer('get', { value: { x: 100, y: 100, width: 20, height: 10 } });
  const bounds = { x: 100, y: 100, width: 100, height: 100 };
  answer('list-windows', [{ id: 'w-1', title: 'Paint', app_name: 'Paint', pid: 1, visible: true, bounds }] as object);
  const tree = { role: 'window', children: [{ role: 'button', name: 'Go', ref_id: 'e1' }] };
  answer('snapshot', { snapshot_id: 's1', app: 'Paint', window: { id: 'w-1' }, tree });
  const core = createDesktopCore({
    paths: () => ({ bin: at('agent-desktop'), helper: null, screen: null, pointer: null, dir, home: at('home') }),
    settings: DESKTOP_DEFAULTS,
    saveSettings() {},
    platform: 'linux',
    cursor: async () => null,
    // A banner without a window: being told to avoid something only writes moved, and from then on
    // the script lets clicks succeed.
    openBanner: async () => ({
      bounds: async () => ({ x: 90, y: 90, width: 330, height: 64 }),
      async avoid() {
        writeFileSync(at('moved'), '');
        return true;
      },
      close() {},
    }),
  });
  // Also creates the log, so that calls can read it before the tool has run at all.
  writeFileSync(at('calls'), '');
  const slowDown = () => writeFileSync(at('slow'), '');
  const hasNote = () => existsSync(at('dragging'));
  // Writes the note of a drag in progress into the core's directory, as if an earlier run had
  // ended before removing it.
  const crashInDrag = () => writeFileSync(at('dragging'), '');
  const calls = (name: string) =>
    readFileSync(at('calls'), 'utf8')
      .split('\n')
      .filter((line) => line.startsWith(name)).length;
  const dragOn = () => writeFileSync(at('endless'), '');
  return { core, answer, calls, hasNote, crashInDrag, slowDown, dragOn };
}

it.each([
  ['once more when nothing was pressed', 'safe', 2],
  ['never again when it may have been', 'unsafe', 1],
] as const)('moves the banner off an element and presses %s', async (_, retry, clicks) => {
  const { core, calls } = covered(error('ACTION_FAILED', report, retry));
  await core.observe('k', { app: 'Paint' });
  const press = () => core.pointer('k', { action: 'click', snapshot_id: 's1', ref: 'e1' });
  // Without a lease the press is refused before it reaches the tool, which the empty count below
  // confirms.
  await expect(press()).rejects.toThrow('desktop_pointer');
  expect(calls('click')).toBe(0);
  await core.lease.ensureLease('k', { who: 'Zarize', ask: () => true });
  // A failure is turned into its message, so both rows can be checked as text.
  const result = await press().catch(({ message }) => message);
  expect(result).toContain(clicks === 2 ? 'click e1 button' : 'ACTION_FAILED');
  // The safe row clicks twice with one get; the unsafe row stops after one click and has none.
  expect([calls('click'), calls('get')]).toEqual([clicks, clicks - 1]);
  core.lease.endLease();
});

it('lets go of the button at the start after a crash in the middle of a drag, however slowly', async () => {
  const { core, calls, hasNote, crashInDrag, slowDown } = covered(error('ACTION_FAILED', report));
  slowDown();
  await core.startup();
  // Without a note there is no button to let go of, so a normal start sends no mouse-up.
  expect(calls('mouse-up')).toBe(0);
  crashInDrag();
  await core.startup();
  await core.startup();
  // The second of the two starts finds no note and adds nothing. The released line shows that the
  // slow mouse-up was allowed to finish and was not cut off.
  expect([calls('mouse-up'), calls('released'), hasNote()]).toEqual([1, 1, false]);
});

it('keeps the note of a stopped drag until the button is up', async () => {
  const { core, calls, hasNote, dragOn } = covered(error('ACTION_FAILED', report));
  await core.lease.ensureLease('k', { who: 'Zarize', ask: () => true });
  dragOn();
  const stop = new AbortController();
  const drag = { action: 'drag', window_id: 'w-1', x: 5, y: 5, to_x: 50, to_y: 50 } as const;
  const result = core.pointer('k', drag, stop.signal).catch(() => 'stopped');
  // The abort must come while the drag is running, so this waits until the script has logged it.
  await vi.waitUntil(() => calls('drag') === 1);
  stop.abort();
  expect(await result).toBe('stopped');
  // The script logs noted only if the note still exists when mouse-up begins. One such line and no
  // note at the end prove the order: first the release, then the removal.
  expect([calls('mouse-up'), calls('noted'), hasNote()]).toEqual([1, 1, false]);
});

it('drags on a slow computer too, where a look at the windows outlasts what is known of a point', async () => {
  const { core, calls, slowDown } = covered(error('ACTION_FAILED', report));
  await core.lease.ensureLease('k', { who: 'Zarize', ask: () => true });
  // From here each listing of windows takes 1.6 seconds, and the drag must still go through,
  // exactly once.
  slowDown();
  const drag = { action: 'drag', window_id: 'w-1', x: 5, y: 5, to_x: 50, to_y: 50 } as const;
  expect(await core.pointer('k', drag)).toContain('drag');
  expect(calls('drag')).toBe(1);
  core.lease.endLease();
});

it('takes a screenshot that comes as text in place of a file', async () => {
  const { core, answer } = covered(error('ACTION_FAILED', report));
  // The picture is 100×100 like the window in points, so fitShot passes it on unchanged and the
  // result can be compared with the very same text.
  const { data } = await sharpImages.resize(Buffer.from('<svg width="1" height="1"/>'), 100, 100);
  const text = Buffer.from(data).toString('base64');
  answer('screenshot', { image: text });
  expect(await core.screenshot('k', { app: 'Paint' })).toMatchObject({ data: text, mime: 'image/png' });
  // Now there is neither a file nor a text, which must be an error and not an empty picture.
  answer('screenshot', {});
  await expect(core.screenshot('k', { app: 'Paint' })).rejects.toThrow('截图没有拿到图片');
});
