/*
 * Tests how a point on the screen is matched to the program that a click would reach, with
 * invented windows and no real desktop. A fake driver plays the system's answer about the topmost
 * window; without a driver, the list of windows has to do. The cases cover finding a target,
 * refusing the application's own windows, noticing that a target has been covered, and guessing
 * from the list alone.
 */
import type { AdWindow, WindowHits } from '@lumivane/ai/desktop';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import { createHits, guessTop } from './hits.ts';

const at = { x: 50, y: 50 };
/**
 * By default a window reaches from the origin to 400 by 300, so the point at 50, 50 lies in each
 * one that keeps these bounds, and the bounds alone can't decide between them.
 */
const window = (id: number, app: string, pid: number, more: Partial<AdWindow> = {}): AdWindow => ({
  ...{ id: `w-${id}`, app_name: app, pid, bounds: { x: 0, y: 0, width: 400, height: 300 }, accessible: true },
  ...more,
});
const OWN = 9;
const calculator = window(1, 'Calculator', 1);
const notes = window(2, 'Notes', 2);
const ours = window(3, 'Lumivane', OWN);

/**
 * An answer is what the driver reports, an Error makes its query fail, and undefined leaves out
 * the driver. The default banner is one point in size at x 500, away from the tested point.
 */
function hitsWith(
  answer: WindowHits | Error | undefined,
  banner = { x: 500, y: 0, width: 1, height: 1 },
  platform = 'darwin',
) {
  const windowAt = async () => {
    if (answer instanceof Error) throw answer;
    return answer!;
  };
  return createHits({
    platform,
    log() {},
    driver: answer
      ? { probe: async () => ({ supported: true }), open: () => Promise.reject(), close: async () => {}, windowAt }
      : null,
    paths: () => ({ bin: '/tools/agent-desktop', helper: null, screen: null, pointer: null, dir: '', home: '' }),
    lookups: {
      displays: async () => [{ id: '1', bounds: { x: 0, y: 0, width: 1000, height: 800 } }],
      // Finder is known as a running program but has no window in the lists, which is what the
      // case of the desktop relies on.
      appList: async () => [{ name: 'Finder', pid: 5 }],
      isOwn: async (pid) => pid === OWN,
    },
    lease: { leaseBanner: async () => banner, moveLeaseBanner: async () => false },
    place: { screen: { display: () => null } },
  });
}

/**
 * The system's answer names a top window by number and its owner by pid. The numbers 77 to 81
 * match no window in the list, so those cases have to be settled by the owner.
 */
const owned = (top: number, pid: number, owner: string, more: object = {}): WindowHits => ({
  ...{ top, topOwner: { pid, owner, layer: 0, ...more }, hits: [] },
});

// The expected messages are the English ones.
beforeEach(() => setLang('en'));

it.each<[string, WindowHits | Error, string]>([
  ['the window that the system names, not the first in its list', owned(1, 1, 'Calculator'), 'Calculator'],
  ['a panel of a program that has other windows', owned(77, 2, 'Notes'), 'Notes'],
  ['the desktop, which no list of windows holds', owned(78, 5, 'Finder'), 'Finder'],
  ['nothing', { top: 0, hits: [] }, 'no window at'],
  ['what belongs to nobody known', owned(79, 80, 'Window Server'), '(Window Server) covers'],
  ['only our own drawn pointer', owned(81, 3, 'agent-desktop', { ours: true }), 'cannot be attributed'],
  ['a window of Lumivane', owned(3, OWN, 'chromium'), 'Lumivane'],
  ['a small window of Lumivane', owned(3, OWN, 'chromium', { layer: 3 }), 'small window of Lumivane'],
  ['nobody can tell', new Error('no answer'), '(no answer), so nothing was clicked'],
])('finds at a point: %s', async (_, answer, expected) => {
  // Success gives the app's name and refusal gives the error's message, so one table can hold
  // both. The list puts Notes first, so finding Calculator shows that the system's answer outranks
  // the order of the list.
  const found = hitsWith(answer)
    .hitAt(at, 'here', async () => [notes, calculator, ours])
    .then(({ app }) => app)
    .catch((error) => error.message);
  expect(await found).toContain(expected);
});

it('never presses on the banner, also where that counts as an ordinary window', async () => {
  // Covers x 0 to 330 and y 0 to 102, and so the point. The owner's layer is 0 as for an ordinary
  // window, which leaves the banner's bounds to tell them apart.
  const banner = { x: 0, y: 0, width: 330, height: 102 };
  const hit = hitsWith(owned(3, OWN, 'chromium'), banner).hitAt(at, 'here', async () => [ours, calculator]);
  await expect(hit).rejects.toThrow('small window of Lumivane');
});

it('presses no window that another program’s has covered since', async () => {
  const target = { app: 'Calculator', pid: 1, at, label: 'here' };
  const clear = async () => false;
  // Must pass without an error, as the target is still on top; the second call differs in the
  // window that now covers it.
  await hitsWith(owned(1, 1, 'Calculator')).hitIs(target, async () => [calculator], clear);
  const covered = hitsWith(owned(2, 2, 'Notes')).hitIs(target, async () => [notes, calculator], clear);
  await expect(covered).rejects.toThrow('A window of "Notes" now covers here');
});

it('takes our own windows for a program of its own where only the list tells', async () => {
  const ask = (...windows: AdWindow[]) => hitsWith(undefined).hitAt(at, 'here', async () => windows);
  // Both windows hold the point and belong to different pids, so without a driver the answer is a
  // refusal that names both. Alone, the first one is found.
  await expect(ask(window(4, 'chromium', 4), ours)).rejects.toThrow('(chromium, Lumivane)');
  expect(await ask(window(4, 'chromium', 4))).toMatchObject({ app: 'chromium', pid: 4 });
});

/**
 * Exactly the size of the default window, so the desktop windows below fill the whole screen,
 * while the folder, from 40 to 100 each way, holds the point but covers a small part.
 */
const screen = { x: 0, y: 0, width: 400, height: 300 };
const manager = window(10, 'explorer', 7, { title: 'Program Manager' });
const wallpaper = window(11, 'Explorer.exe', 7, { title: '' });
const folder = window(12, 'explorer', 7, { title: 'Documents', bounds: { x: 40, y: 40, width: 60, height: 60 } });

// The flag is strictness. The same two windows are refused when strict, but give the focused Notes
// when not, although Calculator comes first in the list.
it.each<[string, AdWindow[], boolean, string]>([
  ['one program before the desktop of Windows', [manager, wallpaper, calculator], true, 'Calculator'],
  ['a folder there', [manager, wallpaper, folder], true, 'explorer'],
  ['the desktop alone', [manager, wallpaper], true, 'no window'],
  ['two programs', [calculator, { ...notes, is_focused: true }], true, 'several apps'],
  ['two programs, for a card only', [calculator, { ...notes, is_focused: true }], false, 'Notes'],
  [
    'what is hidden or tiny',
    [{ ...notes, visible: false }, window(5, 'Bar', 5, { bounds: { ...screen, height: 30 } })],
    true,
    'no window',
  ],
])('guesses from the list: %s', (_, windows, strict, expected) => {
  const guess = () => guessTop(windows, at, 'here', strict, [screen]).app_name;
  // A space in the expected text marks a refusal, which works because none of the app names
  // expected here has one.
  if (expected.includes(' ')) expect(guess).toThrow(expected === 'several apps' ? 'Windows of several apps' : expected);
  else expect(guess()).toBe(expected);
});
