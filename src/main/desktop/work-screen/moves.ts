// Which windows go to the work screen and come home again, with a note of each that outlives a crash.
import { type AdDisplay, type AdWindow, appKey, quoted } from '@lumivane/ai/desktop';
import type { Rect, ScreenDisplay } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import type { Moved, ScreenSel } from '../ports.ts';
import { isMinimised, isTiny, liesIn } from '../rects.ts';
import { isSameWindow, type MovedRecord } from './record.ts';
import { messageOf, movedText, windowText } from './texts.ts';
import { mainOf, type Windows } from './windows.ts';

const MOST_WINDOWS = 8;

export interface MovePorts extends Windows {
  record: MovedRecord;
  /** The work screen's id, while there is one. */
  screen(): string | undefined;
  /** Processes whose windows are our own. */
  ownProcesses(): Promise<number[]>;
  /** What is noted has changed. */
  report(): void;
  log(...values: unknown[]): void;
}

/** Which records an operation means. Without a key those of everybody. */
function isMeant(key: string | null, sel: ScreenSel | 'all'): (record: Moved) => boolean {
  return (record) => {
    if (key !== null && record.key !== key) return false;
    if (sel === 'all') return true;
    if (sel.window_id) return record.id === sel.window_id;
    return !sel.app || appKey(record.app) === appKey(sel.app);
  };
}

/** Brings windows home. `before` spares what was moved since. */
export async function bringBack(
  { record, windows, displays, bringHome, screen, report }: MovePorts,
  key: string | null,
  sel: ScreenSel | 'all',
  before = Number.POSITIVE_INFINITY,
): Promise<{ done: Moved[]; failed: string[] }> {
  const done: Moved[] = [];
  const failed: string[] = [];
  const meant = record.all().filter((moved) => !(moved.at > before) && isMeant(key, sel)(moved));
  if (meant.length === 0) return { done, failed };
  const [live, areas] = await Promise.all([windows(), displays()]);
  const settled = new Set<Moved>();
  for (const moved of meant) {
    const window = live.find((one) => isSameWindow(moved, one));
    try {
      if (window) {
        await bringHome(window, moved, areas, screen());
        done.push(moved);
      }
      settled.add(moved);
    } catch (error) {
      failed.push(movedText(moved) + mt('：', ': ') + messageOf(error));
    }
  }
  record.set(record.all().filter((moved) => !settled.has(moved)));
  report();
  return { done, failed };
}

/** Forgets windows that their user has closed. Answers whether there were any. */
export async function forgetClosed({ record, windows, log }: MovePorts): Promise<boolean> {
  const live = await windows().catch(() => undefined);
  const left = record.all().filter((moved) => !live || live.some((window) => isSameWindow(moved, window)));
  const gone = record.all().length - left.length;
  if (gone === 0) return false;
  log('pruned', gone);
  record.set(left);
  return true;
}

/** macOS takes the screen for a monitor that it knows, and puts back there what was once used on it. */
export async function pullBack({ record, windows, move, log }: MovePorts, before: AdWindow[], bounds: Rect) {
  for (const window of await windows().catch((): AdWindow[] => [])) {
    const old = before.find(({ id }) => id === window.id)?.bounds;
    const isPulled = liesIn(bounds, window.bounds) && old && !liesIn(bounds, old);
    if (!isPulled || record.all().some(({ id }) => id === window.id)) continue;
    const result = await move(window.id, old.x, old.y).then(() => 'ok', messageOf);
    log('pulled-back', window.id, result);
  }
}

/** The windows that are meant, without our own. Fails when none can be moved. */
export async function targetsOf(
  { windows, ownProcesses }: MovePorts,
  { window_id, app }: ScreenSel,
): Promise<AdWindow[]> {
  const [all, own] = await Promise.all([windows(), ownProcesses()]);
  const others = all.filter(({ pid }) => !pid || !own.includes(pid));
  const meant = window_id
    ? others.filter(({ id }) => id === window_id)
    : others
        .filter(
          (window) =>
            appKey(window.app_name) === appKey(app) &&
            window.visible !== false &&
            window.accessible !== false &&
            !isTiny(window),
        )
        .slice(0, MOST_WINDOWS);
  // The place and size of a minimised one say nothing of where it belongs.
  const found = meant.filter((window) => !isMinimised(window));
  if (found.length > 0) return found;
  const name = quoted(app ?? meant[0]?.app_name ?? '');
  throw new Error(
    window_id && meant.length === 0
      ? mt(`没找到窗口 ${window_id}：用 desktop_apps 看看`, `Window ${window_id} not found: check with desktop_apps`)
      : mt(
          `${name} 没有能挪的窗口（没开窗口，或者最小化了）`,
          `${name} has no window that can be moved (no window open, or minimized)`,
        ),
  );
}

/** Notes where a window stands. An earlier note of it stays: that was its real place. */
function note(record: MovedRecord, key: string, window: AdWindow, areas: AdDisplay[]): void {
  if (record.all().some((moved) => isSameWindow(moved, window))) return;
  const { id, app_name: app, title = '', pid, process_instance: instance } = window;
  const { x, y, width, height } = window.bounds ?? { x: 0, y: 0, width: 0, height: 0 };
  const home = areas.find(({ bounds }) => liesIn(bounds, window.bounds)) ?? mainOf(areas);
  const moved: Moved = {
    ...{ key, id, app, title },
    ...(pid && { pid }),
    ...(instance && { instance }),
    from: {
      display: home?.id ?? '',
      x: x - (home?.bounds.x ?? 0),
      y: y - (home?.bounds.y ?? 0),
      ...{ width, height },
    },
    at: Date.now(),
  };
  const before = record.all();
  if (record.set([...before.filter((other) => other.id !== id), moved])) return;
  record.set(before);
  throw new Error(
    mt('记不下它原来的位置（磁盘可能满了）', 'the place where it stood could not be saved (the disk may be full)'),
  );
}

/** Moves one window to the work screen and tells how that went. */
export async function moveIn(
  ports: MovePorts,
  key: string,
  window: AdWindow,
  { bounds }: ScreenDisplay,
  areas: AdDisplay[],
): Promise<string> {
  const { record, windows, moveTo } = ports;
  try {
    // Before it is moved, so that the next start can put it back after a crash.
    note(record, key, window, areas);
    await moveTo(bounds, window);
    return mt(`${windowText(window)} 移进了工作屏`, `${windowText(window)} moved into the work screen`);
  } catch (error) {
    await bringBack(ports, key, { window_id: window.id }).catch(() => {});
    const live = await windows().catch(() => undefined);
    const isHome = live && !liesIn(bounds, live.find(({ id }) => id === window.id)?.bounds);
    const isNoted = () => record.all().some(({ id }) => id === window.id);
    if (isHome && isNoted()) record.set(record.all().filter(({ id }) => id !== window.id));
    if (isNoted())
      return mt(
        `${windowText(window)} 没移好，也还没能放回：${messageOf(error)}`,
        `${windowText(window)} was not moved in properly and could not be put back yet: ${messageOf(error)}`,
      );
    return mt(
      `${windowText(window)} 没移进去，已放回：${messageOf(error)}`,
      `${windowText(window)} was not moved in and has been put back: ${messageOf(error)}`,
    );
  }
}
