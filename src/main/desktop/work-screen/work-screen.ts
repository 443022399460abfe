import { setTimeout as sleep } from 'node:timers/promises';
import { type AdWindow, appKey, quoted } from '@lumivane/ai/desktop';
import type { ScreenDisplay, WorkScreenStatus } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { createQueue } from '@lumivane/core/queue';
import type { Moved, ScreenSel, WorkScreen, WorkScreenOptions } from '../ports.ts';
import { isMinimised, isTiny, liesIn } from '../rects.ts';
import { createRecord, isSameWindow } from './record.ts';
import { createWindows, mainOf } from './windows.ts';

const IDLE = 300_000;
const PRUNE = 60_000;
const PROBE_AGAIN = 10_000;
/** Displays wake one after the other. */
const LOST_LOOKS = 3;
const LOST_PAUSE = 500;
/** Windows that could not be put back are tried again, each time after twice as long. */
const RETRY = 10_000;
const MOST_RETRIES = 6;
const MOST_WINDOWS = 8;

type Probe = Pick<WorkScreenStatus, 'supported' | 'driver' | 'error'>;
interface Open extends ScreenDisplay {
  byUser: boolean;
  /** The outside tool has named it since it was opened. */
  isListed?: boolean;
}

const label = ({ id, title }: { id: string; title?: string }) => `${id} ${quoted(title ?? '')}`;
const named = ({ id, title, app }: Moved) => `${id} ${quoted(title || app)}`;
const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

function checkStopped(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new Error(mt('已停止', 'Stopped'));
}

const unsupported = () => mt('这台电脑上开不了工作屏', 'A work screen cannot be opened on this computer');

function screenLine({ id, bounds: { x, y, width, height } }: ScreenDisplay): string {
  return mt(
    `工作屏 ${id}：${width}×${height}，左上角在 (${x}, ${y})`,
    `Work screen ${id}: ${width}×${height}, top-left corner at (${x}, ${y})`,
  );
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

export function createWorkScreen(options: WorkScreenOptions): WorkScreen {
  const { run, driver, file, settings, changed = () => {}, log = () => {}, ownProcesses = async () => [] } = options;
  const { idleMs = IDLE, pruneMs = PRUNE, retryMs = RETRY, platform = process.platform } = options;
  const { windows, displays, move, moveTo, bringHome } = createWindows(run, platform);
  const record = createRecord(file, log);
  let screen: Open | undefined;
  let probe: { result: Probe; at: number } | undefined;
  let vanished = 0;
  let idle: NodeJS.Timeout | undefined;
  let retries = 0;
  /** Conversations share the screen, so one thing happens after the other. */
  const queued = createQueue();

  const windowsOrNone = () => windows().catch((): AdWindow[] => []);
  const topology = async () => {
    try {
      await options.topology?.();
    } catch {
      // The next command finds out.
    }
  };

  function report(): void {
    closeWhenIdle();
    changed();
  }

  /** A screen that an agent opened closes once nothing has been on it for a while. */
  function closeWhenIdle(): void {
    clearTimeout(idle);
    const isEmpty = record.all().length === 0;
    if (isEmpty || screen) retries = 0;
    if (!screen && !isEmpty) retryLater();
    if (!screen || screen.byUser) return;
    idle = setTimeout(
      () => {
        if (!isEmpty) void queued(pruneGone);
        else
          void queued(async () => {
            if (screen && !screen.byUser && record.all().length === 0) await doClose();
          }).catch((error) => log('idle-close', messageOf(error)));
      },
      isEmpty ? idleMs : pruneMs,
    ).unref();
  }

  /** Without the screen nothing keeps its windows from home, unless the outside tool has failed. */
  function retryLater(): void {
    if (retries >= MOST_RETRIES) return;
    idle = setTimeout(
      () => {
        retries += 1;
        void queued(async () => {
          if (!screen) await restore();
        });
      },
      retryMs * 2 ** retries,
    ).unref();
  }

  /** Brings home what was moved before a time. */
  async function restore(before?: number): Promise<number> {
    try {
      return (await back(null, 'all', before)).done.length;
    } catch (error) {
      log('restore', messageOf(error));
      report();
      return 0;
    }
  }

  /** Forgets windows that their user has closed. */
  async function pruneGone(): Promise<void> {
    const live = await windows().catch(() => undefined);
    const left = record.all().filter((moved) => !live || live.some((window) => isSameWindow(moved, window)));
    const gone = record.all().length - left.length;
    if (gone === 0) return closeWhenIdle();
    log('pruned', gone);
    record.set(left);
    report();
  }

  /** macOS takes the screen for a monitor that it knows, and puts back there what was once used on it. */
  async function pullBack(before: AdWindow[], { bounds }: ScreenDisplay): Promise<void> {
    for (const window of await windowsOrNone()) {
      const old = before.find(({ id }) => id === window.id)?.bounds;
      const isPulled = liesIn(bounds, window.bounds) && old && !liesIn(bounds, old);
      if (!isPulled || record.all().some(({ id }) => id === window.id)) continue;
      const result = await move(window.id, old.x, old.y).then(() => 'ok', messageOf);
      log('pulled-back', window.id, result);
    }
  }

  async function doOpen(byUser = false): Promise<Open> {
    if (screen) {
      if (byUser && !screen.byUser) {
        screen.byUser = true;
        report();
      }
      return screen;
    }
    if (!driver) throw new Error(unsupported());
    const before = await windowsOrNone();
    const vanishedBefore = vanished;
    try {
      const display = await driver.open(settings(), displays);
      if (vanished !== vanishedBefore) throw new Error(mt('开不了工作屏', 'The work screen could not be opened'));
      screen = { ...display, byUser };
    } catch (error) {
      probe = undefined;
      changed();
      throw error;
    }
    log('screen-open', screen.id, screen.bounds);
    const opened = screen;
    await topology();
    await pullBack(before, opened);
    report();
    return opened;
  }

  async function back(key: string | null, sel: ScreenSel | 'all', before = Number.POSITIVE_INFINITY) {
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
          await bringHome(window, moved, areas, screen?.id);
          done.push(moved);
        }
        settled.add(moved);
      } catch (error) {
        failed.push(named(moved) + mt('：', ': ') + messageOf(error));
      }
    }
    record.set(record.all().filter((moved) => !settled.has(moved)));
    report();
    return { done, failed };
  }

  async function doClose(): Promise<string> {
    if (!screen) return mt('工作屏没开', 'The work screen is not open');
    const { done, failed } = await back(null, 'all').catch((error) => ({ done: [], failed: [messageOf(error)] }));
    try {
      await driver?.close(screen.id);
    } finally {
      screen = undefined;
      await topology();
      report();
    }
    if (failed.length > 0) {
      // The system has moved them to another display by now.
      await restore();
      return mt(
        `工作屏关了；${failed.length} 个窗口没放回原位：\n${failed.join('\n')}`,
        `The work screen is closed; ${failed.length} windows were not put back:\n${failed.join('\n')}`,
      );
    }
    const count = done.length;
    const more = count > 0 ? mt(`，${count} 个窗口放回了原位`, `; ${count} windows were put back`) : '';
    return mt('工作屏关了', 'The work screen is closed') + more;
  }

  /** Whoever arranges the displays anew moves this one too, or switches it off. */
  async function followDisplays(): Promise<void> {
    for (let look = 0; look < LOST_LOOKS; look += 1) {
      if (look > 0) await sleep(LOST_PAUSE);
      if (!screen) return;
      const { id, bounds, isListed } = screen;
      const all = await displays();
      const now = all.find((display) => display.id === id);
      // While the computer sleeps it has no displays at all.
      if (!now && (!isListed || all.length === 0)) return;
      const { width, height } = bounds;
      if (now && !now.is_primary && now.bounds.width === width && now.bounds.height === height) {
        screen = { ...screen, bounds: now.bounds, isListed: true };
        if (now.bounds.x !== bounds.x || now.bounds.y !== bounds.y) report();
        return;
      }
    }
    log('screen-lost', screen?.id);
    await doClose();
  }

  async function targetsOf({ window_id, app }: ScreenSel): Promise<AdWindow[]> {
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
  async function note(key: string, window: AdWindow, areas: Awaited<ReturnType<typeof displays>>): Promise<void> {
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

  /** Moves one window and tells how that went. */
  async function moveOne(
    key: string,
    window: AdWindow,
    { bounds }: ScreenDisplay,
    areas: Awaited<ReturnType<typeof displays>>,
  ): Promise<string> {
    try {
      // Before it is moved, so that the next start can put it back after a crash.
      await note(key, window, areas);
      await moveTo(bounds, window);
      return mt(`${label(window)} 移进了工作屏`, `${label(window)} moved into the work screen`);
    } catch (error) {
      await back(key, { window_id: window.id }).catch(() => {});
      const live = await windows().catch(() => undefined);
      const isHome = live && !liesIn(bounds, live.find(({ id }) => id === window.id)?.bounds);
      const isNoted = () => record.all().some(({ id }) => id === window.id);
      if (isHome && isNoted()) record.set(record.all().filter(({ id }) => id !== window.id));
      if (isNoted())
        return mt(
          `${label(window)} 没移好，也还没能放回：${messageOf(error)}`,
          `${label(window)} was not moved in properly and could not be put back yet: ${messageOf(error)}`,
        );
      return mt(
        `${label(window)} 没移进去，已放回：${messageOf(error)}`,
        `${label(window)} was not moved in and has been put back: ${messageOf(error)}`,
      );
    }
  }

  async function doMoveIn(key: string, sel: ScreenSel, signal?: AbortSignal): Promise<string> {
    checkStopped(signal);
    if (!sel.app && !sel.window_id)
      throw new Error(mt('move_in 要 app 或 window_id', 'move_in needs app or window_id'));
    const opened = await doOpen();
    const noted: string[] = [];
    try {
      checkStopped(signal);
      const targets = await targetsOf(sel);
      const areas = await displays();
      const lines: string[] = [];
      for (const window of targets) {
        checkStopped(signal);
        if (liesIn(opened.bounds, window.bounds)) {
          lines.push(mt(`${label(window)} 已经在工作屏上`, `${label(window)} is already on the work screen`));
          continue;
        }
        noted.push(window.id);
        lines.push(await moveOne(key, window, opened, areas));
      }
      checkStopped(signal);
      return [screenLine(opened), ...lines].join('\n');
    } finally {
      // Nobody else would put them back: who asked has gone.
      if (signal?.aborted) for (const id of noted) await back(key, { window_id: id }).catch(() => {});
      report();
    }
  }

  driver?.onGone?.(() => {
    vanished += 1;
    if (!screen) return;
    log('screen-gone', screen.id);
    screen = undefined;
    report();
    void queued(async () => {
      await topology();
      await restore();
    });
  });

  async function ask(): Promise<Probe> {
    const isOld = probe && !probe.result.supported && Date.now() - probe.at > PROBE_AGAIN;
    if (driver && (!probe || isOld)) {
      const result = await driver.probe().catch((error) => ({ supported: false, error: messageOf(error) }));
      probe = { result, at: Date.now() };
    }
    return probe?.result ?? { supported: false };
  }

  return {
    async status() {
      const { supported, driver: state, error } = await ask();
      return {
        supported,
        open: screen !== undefined,
        ...(screen && { display: displayOf(screen) }),
        windows: record.all().map(({ id, app, title }) => ({ id, app, title })),
        ...(state && { driver: state }),
        ...(error && { error }),
      };
    },
    display: () => (screen ? displayOf(screen) : null),
    open: (by = 'agent') => queued(async () => screenLine(await doOpen(by === 'user'))),
    close: () => queued(doClose),
    moveIn: (key, sel, signal) => queued(() => doMoveIn(key, sel, signal)),
    moveBack: (key, sel) =>
      queued(async () => {
        const { done, failed } = await back(key, sel);
        const list = done.map(named).join(mt('、', ', '));
        const parts = [
          ...(done.length > 0 ? [mt(`放回了原位：${list}`, `Put back: ${list}`)] : []),
          ...(failed.length > 0 ? [[mt('没放成：', 'Not put back:'), ...failed].join('\n')] : []),
        ];
        return parts.join('\n') || mt('没有要放回的窗口', 'There are no windows to put back');
      }),
    restoreAll: (before) => queued(() => restore(before)),
    windows: record.all,
    busy: () => screen !== undefined || record.all().length > 0,
    displaysChanged: () => queued(followDisplays).catch((error) => log('displays', messageOf(error))),
    reprobe() {
      probe = undefined;
    },
    ...(driver?.install && { install: () => driver.install!() }),
  };
}

const displayOf = ({ id, bounds, scale }: Open): ScreenDisplay => ({ id, bounds, scale });
