/*
 * Connects the scheduler and the chat timers with windows, tray and background duties. A due task
 * is dispatched through `runs` to a page, which reports back over `schedules:begin` and
 * `schedules:done`; timers belong to one library window at a time and pass to another when it is
 * lost. On a new copy of the data folder both are held until `settle` has decided whether they run
 * here. Tasks are stored with their library, and `seenFrom` fits them to the library of whoever
 * looks.
 */
import { join } from 'node:path';
import { createScheduler } from '@lumivane/ai/schedules';
import type { ScheduledTask } from '@lumivane/core/channels';
import { type AppWindow, getFolder } from '@lumivane/runtime';
import { turnOf } from '../agent/index.ts';
import { provideDuties, trayRowsChanged } from '../background/index.ts';
import { broadcast, handle, sendTo } from '../channels/index.ts';
import { dataHome, pathNow, settleIn } from '../device/index.ts';
import { missingLibrary, onLibraryChosen, resolvedVaultRoot, resolveInVault } from '../library/index.ts';
import { openWindows, realWindows } from '../window-list/index.ts';
import { libraryAt, runsIn, seenFrom } from './libraries.ts';
import { createRuns } from './runs.ts';
import { taskFile } from './task-file.ts';
import { createChatTimers } from './timers.ts';

const HAND_OVER_DELAY_MS = 500;
const ZONE_CHECK_MS = 30_000;

const isReal = (window: AppWindow | null): window is AppWindow => window?.role === 'library';

/** Node asks the system for its time zone once, and again when the variable for it is touched. */
function readTimeZone(): void {
  // Deleting a variable that isn't set changes nothing but still touches it. One that is set
  // stays, as it was chosen on purpose.
  if (process.env.TZ === undefined) delete process.env.TZ;
}

export function registerSchedules(): void {
  const folder = getFolder('userData');
  const runs = createRuns(
    () => [...realWindows(), ...openWindows().filter(({ role }) => role === 'phone')],
    // A reminder leaves nothing in a library.
    (task, page) => task.remind || runsIn(resolveInVault('', page), task),
  );
  const timers = createChatTimers(join(folder, 'timers.json'));
  const file = taskFile(join(folder, 'schedules.json'));
  /** On a copy of the data folder, while the first may go on with the same tasks and timers. */
  const areHeld = async () => (await dataHome()).isNew === true;
  // Asks for the library at each call, so the tasks fit the one that is open by then.
  const shown = (tasks: ScheduledTask[]) => tasks.map((task) => seenFrom(resolvedVaultRoot(), task));
  const scheduler = createScheduler({
    ...file,
    /** Tasks of former versions belong to the library that was open last. */
    async load() {
      const stored = file.load();
      if (stored.every(({ library }) => library)) return stored;
      const library = libraryAt(missingLibrary() ?? resolvedVaultRoot());
      // The task is spread last, so one that names its own library keeps it.
      const tasks = stored.map((task) => ({ library, ...task }));
      // A failed save is only a warning: the tasks are usable now, and the next load adds the
      // library again.
      await file.save(tasks).catch(console.warn);
      return tasks;
    },
    areHeld,
    dispatch: (task) => runs.dispatch(seenFrom(resolvedVaultRoot(), task)),
    changed(tasks) {
      broadcast('schedules:changed', shown(tasks));
      trayRowsChanged();
    },
  });
  async function settle(runHere: boolean): Promise<void> {
    const home = await dataHome();
    // A second answer, perhaps from another window, finds nothing left to settle.
    if (!home.isNew) return;
    const libraryNow = (path: string) => pathNow(home, path);
    await timers.settle(runHere ? libraryNow : undefined);
    // A task that was switched off stays off even with `runHere`. The library is looked up anew
    // only if its path has changed.
    await scheduler.changeAll(({ library, ...task }) => ({
      ...task,
      ...(library && {
        library: libraryNow(library.path) === library.path ? library : libraryAt(libraryNow(library.path)),
      }),
      enabled: task.enabled && runHere,
    }));
    // Has to come before `handOverTimers`, which does nothing while tasks and timers are held.
    await settleIn();
    broadcast('schedules:changed', shown(await scheduler.list()));
    trayRowsChanged();
    await handOverTimers();
    await scheduler.tick();
  }
  /** Nobody is asked about nothing. */
  async function settleIfIdle(): Promise<void> {
    if ((await areHeld()) && !timers.areThere() && !(await scheduler.list()).some(({ enabled }) => enabled))
      await settle(true);
  }

  /** Chats that have had a timer: it is gone when it fires, but the turn that it starts is still work. */
  const timedChats = new Set<string>();
  const timerCount = () => timers.count(resolvedVaultRoot());
  // Several channels call `watch` for the same window; this keeps its listeners from being added
  // twice, without keeping the window in memory.
  const watched = new WeakSet<AppWindow>();

  async function handOverTimers(): Promise<void> {
    if (await areHeld()) return;
    // Only a window that is ready can inherit. Without one the timers stay unclaimed until a
    // window asks for them over `schedules:timers`.
    const heir = realWindows().find(runs.isReady);
    const claimed = heir ? timers.claim(heir, resolvedVaultRoot()) : {};
    if (heir && Object.keys(claimed).length > 0) sendTo(heir, 'schedules:timers', claimed);
  }

  function watch(window: AppWindow): void {
    if (watched.has(window)) return;
    watched.add(window);
    const lose = () => {
      runs.lost(window.id);
      if (timers.release(window.id)) setTimeout(handOverTimers, HAND_OVER_DELAY_MS);
    };
    window.on('closed', lose);
    window.on('crashed', lose);
  }

  handle('schedules:list', async () => shown(await scheduler.list()));
  // `here` is taken out and not stored. It decides whether the task is given the sender's library;
  // that library is passed along separately in either case.
  handle('schedules:save', async (sender, { here, ...task }) => {
    const library = libraryAt(resolveInVault('', sender));
    const saved = await scheduler.upsert({ ...task, ...(here && { library }) }, { library });
    return seenFrom(library.path, saved);
  });
  handle('schedules:remove', (_, id) => scheduler.remove(id));
  handle('schedules:runNow', (_, id) => scheduler.runNow(id));
  handle('schedules:begin', async ({ page }, id, chat) => {
    runs.begin(id, page, chat);
    // Tasks lie in the data folder, so their projects were chosen here.
    const project = (await scheduler.list()).find((task) => task.id === id)?.project;
    if (project) (await import('../guard/index.ts')).rememberFolder(project);
  });
  handle('schedules:done', ({ page }, id, outcome) =>
    scheduler.done(id, outcome).finally(() => runs.end(id, page, outcome.chat)),
  );
  handle('schedules:ready', async ({ window, page, load }) => {
    if (!window) return;
    watch(window);
    // Before the tick, so that a task already due can find this page.
    runs.ready(page, load);
    await scheduler.tick();
  });
  handle('schedules:areHeld', areHeld);
  handle('schedules:settle', (_, runHere) => settle(runHere));
  handle('schedules:timers', async (sender) => {
    const { window } = sender;
    // Phones get no timers, and neither does anyone while they are held.
    if (!isReal(window) || (await areHeld())) return {};
    watch(window);
    return timers.claim(window, resolveInVault('', sender));
  });
  handle('schedules:setTimer', async (sender, key, timer) => {
    const { window, page } = sender;
    if (!isReal(window)) return;
    watch(window);
    // Chats are not taken out again, so `scheduleDuties` asks `turnOf` about each of them to see
    // whether a turn is still going.
    timedChats.add(key);
    await timers.set(page, resolveInVault('', sender), key, timer);
    trayRowsChanged();
  });
  handle('schedules:reveal', async ({ window }) => {
    // Restored first, as showing alone may leave a minimised window where it is.
    if (window?.isMinimised()) await window.restore();
    await window?.show({ focus: true });
  });

  provideDuties({
    // Enabled tasks count only when not held, while runs, timers and turns under way count in any
    // case.
    scheduleDuties: async () =>
      (!(await areHeld()) && (await scheduler.list()).some(({ enabled }) => enabled)) ||
      runs.count() + timerCount() > 0 ||
      [...timedChats].some(turnOf),
    // A list that can't be read counts as empty. Tasks that are off, have no next time or belong
    // elsewhere drop out, and the soonest comes first.
    upcomingTasks: async () =>
      shown((await areHeld()) ? [] : await scheduler.list().catch(() => []))
        .flatMap(({ enabled, name, next, elsewhere }) => (enabled && next && !elsewhere ? { name, next } : []))
        .sort((a, b) => a.next - b.next),
    timerCount,
  });
  onLibraryChosen(trayRowsChanged);
  // Repeated because the zone can change while the program runs; `unref` keeps this from holding
  // the process open.
  setInterval(readTimeZone, ZONE_CHECK_MS).unref();
  settleIfIdle().catch(console.warn);
  scheduler.start();
}
