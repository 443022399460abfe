/*
 * Keeps one extra display open through a driver and lends it to conversations, whose windows are
 * moved onto it, noted in a record and brought back later. Commands that open, close or move wait
 * their turn in one queue, while the questions about the state read the shared `screen` directly.
 * The driver's news that the display has gone also bypasses the queue: it clears `screen` at once
 * and queues the bringing back. After a change `report` calls the idle watch and tells the owner
 * through `changed`.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { AdWindow } from '@lumivane/ai/desktop';
import type { ScreenDisplay, WorkScreenStatus } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { createQueue } from '@lumivane/core/queue';
import type { ScreenSel, WorkScreen, WorkScreenOptions } from '../ports.ts';
import { liesIn } from '../rects.ts';
import { createIdleWatch } from './idle.ts';
import { bringBack, forgetClosed, type MovePorts, moveIn, pullBack, targetsOf } from './moves.ts';
import { createRecord } from './record.ts';
import { backText, closedText, messageOf, screenLine, unsupported, windowText } from './texts.ts';
import { createWindows } from './windows.ts';

const IDLE = 300_000;
const PRUNE = 60_000;
const RETRY = 10_000;
const PROBE_AGAIN = 10_000;
/** Displays wake one after the other. */
const LOST_LOOKS = 3;
const LOST_PAUSE = 500;

type Probe = Pick<WorkScreenStatus, 'supported' | 'driver' | 'error'>;
interface Open extends ScreenDisplay {
  byUser: boolean;
  /** The outside tool has named it since it was opened. */
  isListed?: boolean;
}

const displayOf = ({ id, bounds, scale }: Open): ScreenDisplay => ({ id, bounds, scale });

function checkStopped(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new Error(mt('已停止', 'Stopped'));
}

export function createWorkScreen(options: WorkScreenOptions): WorkScreen {
  const { run, driver, file, settings, changed = () => {}, log = () => {}, ownProcesses = async () => [] } = options;
  const { idleMs = IDLE, pruneMs = PRUNE, retryMs = RETRY, platform = process.platform } = options;
  const record = createRecord(file, log);
  let screen: Open | undefined;
  let probe: { result: Probe; at: number } | undefined;
  let vanished = 0;

  /** Conversations share the screen, so one thing happens after the other. */
  const queued = createQueue();

  // `report` is hoisted, but the `lookAfter` it calls is assigned further down, so nothing may
  // report while these objects are still being built.
  const ports: MovePorts = {
    ...createWindows(run, platform),
    record,
    screen: () => screen?.id,
    ownProcesses,
    report,
    log,
  };
  const { windows, displays } = ports;
  const lookAfter = createIdleWatch(
    {
      queued,
      screen: () => screen,
      hasMoved: () => record.all().length > 0,
      async prune() {
        if (await forgetClosed(ports)) report();
        else lookAfter();
      },
      close: doClose,
      restore,
      log,
    },
    { idleMs, pruneMs, retryMs },
  );

  function report(): void {
    lookAfter();
    changed();
  }

  async function topology(): Promise<void> {
    try {
      await options.topology?.();
    } catch {
      // The next command finds out.
    }
  }

  /** Brings home what was moved before a time. */
  async function restore(before?: number): Promise<number> {
    // A failure is logged and counts as none brought back, so that closing can go on; the report
    // calls the idle watch, which holds `restore` too.
    try {
      return (await bringBack(ports, null, 'all', before)).done.length;
    } catch (error) {
      log('restore', messageOf(error));
      report();
      return 0;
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
    // Listed before the new display exists, as `pullBack` is given what was there until then.
    // Without the list the screen still opens.
    const before = await windows().catch((): AdWindow[] => []);
    const vanishedBefore = vanished;
    try {
      const display = await driver.open(settings(), displays);
      // The display may go while the driver is still opening it. `onGone` then finds no `screen`
      // to clear, so the raised count is the sign of it; without this check a dead display would
      // be kept as open.
      if (vanished !== vanishedBefore) throw new Error(mt('开不了工作屏', 'The work screen could not be opened'));
      screen = { ...display, byUser };
    } catch (error) {
      probe = undefined;
      changed();
      throw error;
    }
    log('screen-open', screen.id, screen.bounds);
    // `onGone` may clear `screen` during the awaits below; this one stays.
    const opened = screen;
    await topology();
    await pullBack(ports, before, opened.bounds);
    report();
    return opened;
  }

  async function doClose(): Promise<string> {
    if (!screen) return mt('工作屏没开', 'The work screen is not open');
    // Windows go home while the display still exists. If that fails as a whole, it becomes one
    // failed entry, and the display is closed all the same.
    const { done, failed } = await bringBack(ports, null, 'all').catch((error) => ({
      done: [],
      failed: [messageOf(error)],
    }));
    try {
      await driver?.close(screen.id);
    } finally {
      screen = undefined;
      await topology();
      report();
    }
    // The system has moved them to another display by now.
    if (failed.length > 0) await restore();
    return closedText(done.length, failed);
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
      // Same id and size and not the main one: it is still there. Moved from x 1920 to 2560, it
      // gets new bounds and is reported; unmoved, it is not. Another size, or missing after it was
      // listed, takes further looks and then closes it.
      if (now && !now.is_primary && now.bounds.width === width && now.bounds.height === height) {
        screen = { ...screen, bounds: now.bounds, isListed: true };
        if (now.bounds.x !== bounds.x || now.bounds.y !== bounds.y) report();
        return;
      }
    }
    log('screen-lost', screen?.id);
    await doClose();
  }

  async function doMoveIn(key: string, sel: ScreenSel, signal?: AbortSignal): Promise<string> {
    checkStopped(signal);
    if (!sel.app && !sel.window_id)
      throw new Error(mt('move_in 要 app 或 window_id', 'move_in needs app or window_id'));
    // Called directly, as this already has its turn in the queue; queueing it from here would wait
    // for itself.
    const opened = await doOpen();
    const noted: string[] = [];
    try {
      checkStopped(signal);
      const targets = await targetsOf(ports, sel);
      const areas = await displays();
      const lines: string[] = [];
      for (const window of targets) {
        checkStopped(signal);
        if (liesIn(opened.bounds, window.bounds)) {
          lines.push(mt(`${windowText(window)} 已经在工作屏上`, `${windowText(window)} is already on the work screen`));
          continue;
        }
        // Noted before the move, so that one broken off halfway is brought back too. Windows that
        // were already there are not noted and stay.
        noted.push(window.id);
        lines.push(await moveIn(ports, key, window, opened, areas));
      }
      checkStopped(signal);
      return [screenLine(opened), ...lines].join('\n');
    } finally {
      // Nobody else would put them back: who asked has gone.
      if (signal?.aborted) for (const id of noted) await bringBack(ports, key, { window_id: id }).catch(() => {});
      report();
    }
  }

  driver?.onGone?.(() => {
    vanished += 1;
    if (!screen) return;
    log('screen-gone', screen.id);
    // Cleared outside the queue, so that jobs still waiting see no display; the windows wait,
    // since another job may be moving them.
    screen = undefined;
    report();
    void queued(async () => {
      await topology();
      await restore();
    });
  });

  async function ask(): Promise<Probe> {
    // A supported answer is kept until `reprobe` or a failed opening; an unsupported one from 0 ms
    // is reused at 10,000 and asked anew at 10,001.
    const isOld = probe && !probe.result.supported && Date.now() - probe.at > PROBE_AGAIN;
    if (driver && (!probe || isOld)) {
      const result = await driver.probe().catch((error) => ({ supported: false, error: messageOf(error) }));
      probe = { result, at: Date.now() };
    }
    return probe?.result ?? { supported: false };
  }

  return {
    async status() {
      // Waits first and reads `screen` afterwards in one go, so `open` and `display` agree.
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
        const { done, failed } = await bringBack(ports, key, sel);
        return backText(done, failed);
      }),
    restoreAll: (before) => queued(() => restore(before)),
    windows: record.all,
    // Windows left over in the record keep it busy even when the screen is closed.
    busy: () => screen !== undefined || record.all().length > 0,
    displaysChanged: () => queued(followDisplays).catch((error) => log('displays', messageOf(error))),
    reprobe() {
      probe = undefined;
    },
    ...(driver?.install && { install: () => driver.install!() }),
  };
}
