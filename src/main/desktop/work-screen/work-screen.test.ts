import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type AdRun, type AdWindow, adFailure, DESKTOP_DEFAULTS } from '@lumivane/ai/desktop';
import type { Rect } from '@lumivane/core/channels';
import { expect, it, vi } from 'vitest';
import type { Moved, ScreenDriver, WorkScreenOptions } from '../ports.ts';
import { createWorkScreen } from './index.ts';

const rect = (x: number, y: number, width: number, height: number): Rect => ({ x, y, width, height });
const SCREEN = rect(1440, 0, 1920, 1080);

/**
 * Process 7 and instance 'i7' are also what movedFrom notes, so the two match unless a test
 * changes one of them.
 */
function window(id: string, bounds: Rect, more: Partial<AdWindow> = {}): AdWindow {
  return { id, app_name: '计算器', title: '计算器', pid: 7, process_instance: 'i7', bounds, ...more };
}

/**
 * The place is relative to the display it names. Noted at time 1, it is older than any real start
 * of the program.
 */
const movedFrom = (id: string, from: Partial<Moved['from']>, more: Partial<Moved> = {}): Moved => ({
  ...{ key: 'k', id, app: '计算器', title: '计算器', pid: 7, instance: 'i7', at: 1 },
  from: { display: '1', x: 50, y: 60, width: 480, height: 320, ...from },
  ...more,
});

interface World extends Partial<WorkScreenOptions> {
  moved?: Moved[];
  main?: Rect;
}

/** A desktop in memory. `onMove` may refuse a move, or do something in the middle of it. */
function desktop(windows: AdWindow[], { moved = [], main = rect(0, 0, 1440, 900), ...options }: World = {}) {
  // Written before the screen is created, because a record reads its file once, when it is made.
  const file = join(mkdtempSync(join(tmpdir(), 'screen-')), 'moved.json');
  writeFileSync(file, JSON.stringify({ moved }));
  const saved = (): Moved[] => JSON.parse(readFileSync(file, 'utf8')).moved;
  const displays = [{ id: '1', bounds: main, is_primary: true }];
  const commands: string[][] = [];
  const onMove = vi.fn((_: string): boolean | undefined => true);
  // Reads both spellings of an option: --x=5, as moves are sent, and --width 5, as sizes are sent.
  const number = (args: string[], name: string) =>
    Number(args.find((arg) => arg.startsWith(`--${name}=`))?.split('=')[1] ?? args[args.indexOf(`--${name}`) + 1]);
  const tool = { isBroken: false };
  const run: AdRun = async (args) => {
    const [command = ''] = args;
    if (tool.isBroken) return adFailure(command, 'TIMEOUT', 'it hangs');
    // A copy, so that a list which was read earlier keeps its old bounds when a window moves
    // afterwards.
    const answer = (data: unknown) => structuredClone({ ok: true, command, data });
    if (command === 'list-windows') return answer(windows);
    if (command === 'list-displays') return answer(displays);
    // The listings have returned by now, so this holds only moves and resizes, refused ones
    // included.
    commands.push(args);
    const { id, bounds } = windows.find((one) => one.id === args[2])!;
    // Only false refuses. A mock that returns undefined lets the command through, and it runs
    // before the bounds change.
    if (onMove(id) === false) return adFailure(command, 'ACTION_FAILED', 'it refuses');
    if (command === 'move-window') Object.assign(bounds!, { x: number(args, 'x'), y: number(args, 'y') });
    else Object.assign(bounds!, { width: number(args, 'width'), height: number(args, 'height') });
    return answer({});
  };
  let gone = () => {};
  const driver = {
    probe: vi.fn(async () => ({ supported: true })),
    open: vi.fn(async () => {
      displays.push({ id: '2', bounds: SCREEN, is_primary: false });
      return { id: '2', bounds: SCREEN, scale: 1 };
    }),
    close: vi.fn(async () => void displays.pop()),
    onGone: (told: () => void) => {
      // The display leaves the list before the driver's listener is told, so whoever lists the
      // displays in answer no longer finds it.
      gone = () => {
        displays.pop();
        told();
      };
    },
  } satisfies ScreenDriver;
  const settings = () => DESKTOP_DEFAULTS().screen;
  const given: WorkScreenOptions = { run, driver, file, settings, platform: 'darwin', ...options };
  // In the order x, y, width, height, which later assignments to the same keys do not change.
  const boundsOf = (id: string) => Object.values(windows.find((one) => one.id === id)!.bounds!);
  const screen = createWorkScreen(given);
  // Looks gone up when it is called, since onGone replaces the variable.
  return { screen, driver, commands, onMove, saved, boundsOf, windows, displays, tool, vanish: () => gone() };
}

// Each row has the window now, its note, and where it should end. Display 5 does not exist, so
// that window is centred on the main one: (1440 - 480) / 2 = 480 and (900 - 320) / 2 = 290. For
// 'in sight' the main display is 1280 by 800: x 1500 is cut to 1280 - 80 = 1200, and y -70 is
// raised to 0. In the last three rows no live window matches the note, so nothing may be moved.
it.each<[what: string, now: AdWindow, record: Moved, home: number[] | 'untouched', main?: Rect]>([
  ['where it stood', window('w-1', rect(1500, 90, 480, 320)), movedFrom('w-1', {}), [50, 60, 480, 320]],
  ['in its old size', window('w-1', rect(1500, 90, 200, 200)), movedFrom('w-1', { x: -9 }), [-9, 60, 480, 320]],
  ['centred', window('w-1', rect(9, 9, 480, 320)), movedFrom('w-1', { display: '5' }), [480, 290, 480, 320]],
  [
    'in sight',
    window('w-1', rect(9, 9, 480, 320)),
    movedFrom('w-1', { x: 1500, y: -70 }),
    [1200, 0, 480, 320],
    rect(0, 0, 1280, 800),
  ],
  ['other program', window('w-1', rect(9, 9, 99, 99), { app_name: '备忘录' }), movedFrom('w-1', {}), 'untouched'],
  ['other run', window('w-1', rect(9, 9, 99, 99), { process_instance: 'i8' }), movedFrom('w-1', {}), 'untouched'],
  ['has gone', window('w-2', rect(9, 9, 99, 99)), movedFrom('w-1', {}), 'untouched'],
])('puts back after a crash: %s', async (_, now, record, home, main) => {
  const { screen, commands, saved, boundsOf } = desktop([now], { moved: [record], main });
  expect(screen.busy()).toBe(true);
  // A note without a matching window is dropped but not counted, hence 0 with an empty record
  // afterwards.
  expect(await screen.restoreAll()).toBe(home === 'untouched' ? 0 : 1);
  expect(home === 'untouched' ? commands : boundsOf('w-1')).toEqual(home === 'untouched' ? [] : home);
  expect([saved(), screen.busy()]).toEqual([[], false]);
});

it('notes a window before it is moved, fits it in, and brings it back in its size', async () => {
  const { screen, onMove, saved, boundsOf } = desktop([
    window('w-1', rect(-200, 0, 2400, 1600)),
    window('w-2', rect(0, 0, 900, 30)),
    window('w-3', rect(0, 0, 900, 900), { accessible: false }),
  ]);
  // Collects how many notes the file holds at the moment of each command.
  const noted: number[] = [];
  onMove.mockImplementation(() => void noted.push(saved().length));
  expect(await screen.moveIn('k', { app: ' 计算器 ' })).toBe(
    '工作屏 2：1920×1080，左上角在 (1440, 0)\nw-1 「计算器」 移进了工作屏',
  );
  // The work area is the screen less a margin of 24 on each side and 32 for the menu bar: 1440 +
  // 24 = 1464, 24 + 32 = 56, 1920 - 48 = 1872 and 1080 - 48 - 32 = 1000. The window is larger both
  // ways, so it fills the area. That takes a resize and a move, and the note was on disk before
  // both.
  expect([boundsOf('w-1'), noted]).toEqual([
    [1464, 56, 1872, 1000],
    [1, 1],
  ]);
  expect(await screen.moveIn('other', { window_id: 'w-1' })).toContain('w-1 「计算器」 已经在工作屏上');
  // The window was noted under 'k', so another key has nothing to bring back, even with 'all'.
  expect(await screen.moveBack('other', 'all')).toBe('没有要放回的窗口');
  // Tidying up after the last run, which comes a while after the start, leaves it there.
  expect(await screen.restoreAll(performance.timeOrigin)).toBe(0);
  // Closing brings home the windows of every key.
  expect(await screen.close()).toBe('工作屏关了，1 个窗口放回了原位');
  expect([boundsOf('w-1'), screen.display(), saved()]).toEqual([[-200, 0, 2400, 1600], null, []]);
});

it('leaves nothing behind of a window that refuses, of a stopped call, or of our own windows', async () => {
  const place = [10, 20, 480, 320] as const;
  const { screen, onMove, saved, boundsOf } = desktop(
    [window('w-1', rect(...place)), window('w-2', rect(...place)), window('w-9', rect(...place), { pid: 99 })],
    { ownProcesses: async () => [99] },
  );
  // The window fits without a resize, so the one refusal hits the move in. The move back goes
  // through.
  onMove.mockReturnValueOnce(false);
  expect(await screen.moveIn('k', { window_id: 'w-1' })).toContain('w-1 「计算器」 没移进去，已放回：ACTION_FAILED');
  expect([saved(), screen.windows()]).toEqual([[], []]);

  const stopping = new AbortController();
  // The stop comes in the middle of the first window's move, which still succeeds. The call must
  // reject and leave both windows where they stood.
  onMove.mockImplementationOnce(() => void stopping.abort());
  await expect(screen.moveIn('k', { app: '计算器' }, stopping.signal)).rejects.toThrow('已停止');
  expect([boundsOf('w-1'), boundsOf('w-2'), saved()]).toEqual([place, place, []]);

  // Process 99 is our own, so its window is answered as not found even when it is named by its id.
  await expect(screen.moveIn('k', { window_id: 'w-9' })).rejects.toThrow('没找到窗口 w-9');
  await screen.moveIn('k', { app: '计算器' });
  expect(boundsOf('w-9')).toEqual(place);
  await expect(screen.moveIn('k', { app: '没有' })).rejects.toThrow('没有能挪的窗口');
});

it('never forgets where a window belongs', async () => {
  const place = [10, 20, 480, 320] as const;
  // No file can be made below /dev/null, so the note cannot be saved and the window is not moved
  // at all.
  const full = desktop([window('w-1', rect(...place))], { file: '/dev/null/moved.json' });
  expect(await full.screen.moveIn('k', { window_id: 'w-1' })).toContain('没移进去，已放回：记不下它原来的位置');
  expect([full.boundsOf('w-1'), full.screen.windows()]).toEqual([place, []]);

  const { screen, tool, onMove, saved, boundsOf } = desktop([window('w-1', rect(...place))], { retryMs: 20 });
  // The move itself succeeds, but every later command fails. It can neither be confirmed nor
  // undone, so the note has to stay.
  onMove.mockImplementationOnce(() => {
    tool.isBroken = true;
    return true;
  });
  expect(await screen.moveIn('k', { window_id: 'w-1' })).toContain('没移好，也还没能放回：TIMEOUT');
  expect(saved()).toHaveLength(1);
  // The tool is still broken while this closes, so the window comes home only through a later
  // retry.
  await screen.close();
  tool.isBroken = false;
  await vi.waitFor(() => expect([boundsOf('w-1'), saved()]).toEqual([place, []]));
});

it('closes when nobody uses it, unless a person has opened it', async () => {
  const { screen, driver, windows, saved } = desktop([window('w-1', rect(0, 0, 480, 320))], {
    idleMs: 40,
    pruneMs: 40,
  });
  await screen.moveIn('k', { window_id: 'w-1' });
  // Three times the idle time. The window on it keeps the screen open.
  await sleep(120);
  expect(screen.display()).not.toBeNull();
  // As if its user had closed the window: the note is pruned, and then the unused screen closes.
  windows.pop();
  await vi.waitFor(() => expect(driver.close).toHaveBeenCalledOnce());
  expect(saved()).toEqual([]);
  await screen.open();
  // The second call finds the screen open already and claims it for a person, after which the idle
  // time no longer closes it.
  await screen.open('user');
  await sleep(120);
  expect(screen.display()).not.toBeNull();
});

it('sends home what the system has taken there, and everything when the screen vanishes', async () => {
  const { screen, driver, boundsOf, windows, vanish } = desktop([
    window('w-1', rect(30, 40, 480, 320)),
    window('w-2', rect(60, 70, 480, 320)),
  ]);
  const open = driver.open.getMockImplementation()!;
  // While the screen opens, the first window jumps to x 1500, which lies within 1440 to 3360, as
  // if the system had put it there. It has no note, so it is the comparison with its earlier
  // bounds that sends it back to 30. The second is centred: 1464 + (1872 - 480) / 2 = 2160.
  driver.open.mockImplementationOnce(async () => {
    Object.assign(windows[0]!.bounds!, { x: 1500 });
    return open();
  });
  await screen.moveIn('k', { window_id: 'w-2' });
  expect([boundsOf('w-1')[0], boundsOf('w-2')[0]]).toEqual([30, 2160]);
  vanish();
  // The display is gone at once, while the windows come home afterwards, hence the wait below.
  expect(screen.display()).toBeNull();
  await vi.waitFor(() => expect(boundsOf('w-2')).toEqual([60, 70, 480, 320]));
});

it('follows when displays are arranged anew, and closes when its own is switched off', async () => {
  const { screen, driver, displays, boundsOf } = desktop([window('w-1', rect(30, 40, 480, 320))]);
  await screen.moveIn('k', { window_id: 'w-1' });
  // Index 1 is the work screen, which open has added after the main display.
  displays[1]!.bounds = rect(2560, 0, 1920, 1080);
  await screen.displaysChanged();
  expect([screen.display()!.bounds.x, driver.close.mock.calls]).toEqual([2560, []]);
  displays.splice(1, 1);
  await screen.displaysChanged();
  expect([screen.display(), boundsOf('w-1')]).toEqual([null, [30, 40, 480, 320]]);
});

it('asks the driver again after it has failed', async () => {
  const { screen, driver } = desktop([]);
  expect(await screen.status()).toEqual({ supported: true, open: false, windows: [] });
  driver.open.mockRejectedValueOnce(Object.assign(new Error('没有'), { reason: 'off' }));
  // Set only after the first status, which would otherwise have used up this answer.
  driver.probe.mockResolvedValueOnce({ supported: false });
  await expect(screen.open()).rejects.toMatchObject({ reason: 'off' });
  expect(await screen.status()).toMatchObject({ supported: false });
  const none = desktop([], { driver: null });
  await expect(none.screen.moveIn('k', { app: 'x' })).rejects.toThrow('这台电脑上开不了工作屏');
});

it('leaves a minimised window of Windows alone, whose place and size say nothing', async () => {
  // Windows parks minimised windows at -32000. Noting that as the place to return to would send
  // the window out of sight.
  const { screen, saved } = desktop([window('w-1', rect(-32_000, -32_000, 320, 56))], { platform: 'win32' });
  for (const wanted of [{ window_id: 'w-1' }, { app: '计算器' }])
    await expect(screen.moveIn('k', wanted)).rejects.toThrow('「计算器」 没有能挪的窗口');
  expect(saved()).toEqual([]);
});
