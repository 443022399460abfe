/*
 * Lets a conversation, a person at the settings page and the application's start and end work with
 * one work screen. Requests from a conversation pass through a table of actions and store their
 * key on the shared `place` when they open the screen or move a window in, while the settings page
 * reaches the screen directly and gets a fresh status back. Start-up removes old screenshots and
 * puts back windows left from an earlier run. Quitting first stops new work, then waits for the
 * lease to be restored, and then empties the screen.
 */
import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { type DesktopScreenOpts, quoted } from '@lumivane/ai/desktop';
import type { DesktopStatus } from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';
import type { ScreenOpenError } from '../ports.ts';
import { openReasonText } from '../windows-display/index.ts';
import type { Context } from './context.ts';
import { sigOf } from './keys.ts';
import { endedErr } from './sessions.ts';
import { allowed } from './snapshots.ts';
import type { Status } from './status.ts';

const LEFTOVER_AGE = 60_000;

/** What the model, the settings page and the application's start and end do with the work screen. */
export function createScreen(context: Context, { status }: Pick<Status, 'status'>) {
  const { paths, settings, keys, host, health, lookups, place, lease, log } = context;
  const { screen: work } = place;
  // Aborted once, on quitting: after that `open` throws at once, and a `moveIn` under way is told
  // to stop.
  const leaving = new AbortController();

  async function describe(): Promise<string> {
    const { supported, open, display, windows, driver } = await work.status();
    if (!supported && !open) {
      const missing = mt(
        '（没装虚拟屏驱动：请用户在 设置 › 电脑操作 里装）',
        ' (the virtual display driver is not installed: ask the user to install it in Settings › Computer Control)',
      );
      return (
        mt('这台电脑上开不了工作屏', 'A work screen is not available on this computer') +
        (driver === 'missing' ? missing : '')
      );
    }
    if (open && display) {
      const { x, y, width, height } = display.bounds;
      const list = windows
        .map(({ id, title, app }) => `${id} ${quoted(title || app)}${tx('（{text}）', { text: app })}`)
        .join(mt('、', ', '));
      return mt(
        `工作屏开着：${width}×${height}，左上角在 (${x}, ${y})。里面的窗口：${list || '没有'}`,
        `The work screen is open: ${width}×${height}, top-left corner at (${x}, ${y}). Windows in it: ${list || 'none'}`,
      );
    }
    const count = windows.length;
    const left = mt(`；还记着 ${count} 个没放回的窗口`, `; ${count} windows are still to be put back`);
    return mt('工作屏没开', 'The work screen is not open') + (count > 0 ? left : '');
  }

  async function moveIn(key: string, { app, window_id }: DesktopScreenOpts, signal?: AbortSignal): Promise<string> {
    const state = keys.state(key);
    await health.gate();
    // The window id wins over the name: the program that owns the window is the one checked, so a
    // harmless name beside it does not decide.
    if (window_id) {
      const window = (await lookups.windows()).find(({ id }) => id === window_id);
      if (window) await allowed(lookups, window.app_name, window.pid);
    } else if (app) await allowed(lookups, app);
    // Nobody would put it back.
    if (state.dead) throw endedErr();
    place.screenKey = key;
    return work.moveIn(key, { app, window_id }, AbortSignal.any([sigOf(state, signal), leaving.signal]));
  }

  const actions: Record<string, (key: string, options: DesktopScreenOpts, signal?: AbortSignal) => Promise<string>> = {
    status: describe,
    open(key) {
      leaving.signal.throwIfAborted();
      place.screenKey = key;
      return work.open('agent');
    },
    close: () => work.close(),
    move_in: moveIn,
    async move_back(key, { app, window_id }) {
      await health.gate();
      // With neither a name nor a window id, everything goes back.
      return work.moveBack(key, app || window_id ? { app, window_id } : 'all');
    },
  };

  return {
    async screen(key: string, options: DesktopScreenOpts, signal?: AbortSignal): Promise<string> {
      health.requireReady();
      // Only the table's own keys count, so an action such as `constructor` gets the error below
      // and not an inherited function.
      if (Object.hasOwn(actions, options.action)) return actions[options.action]!(key, options, signal);
      throw new Error(
        mt(
          'action 只能是 status / open / move_in / move_back / close',
          'action must be status / open / move_in / move_back / close',
        ),
      );
    },

    /** For a person at the settings page. */
    async screenUi(action: 'open' | 'close'): Promise<DesktopStatus> {
      // Closing comes before the tests for the setting and the component, so a screen that is
      // still open can be closed after either is gone.
      if (action === 'close') {
        await work.close();
        return status();
      }
      if (!settings().enabled) throw new Error(tx('电脑操作关着：先打开「让 Zarize 和 Bot 操作电脑」'));
      if (!paths().bin) throw new Error(tx('找不到电脑操作组件（agent-desktop）'));
      try {
        await work.open('user');
      } catch (error) {
        const { reason = '', detail, message } = error as ScreenOpenError;
        throw new Error(openReasonText(reason, detail || message));
      }
      return status();
    },

    /** Brings a window home, or all of them, whoever has moved it. */
    async moveBackUi(window: string | null): Promise<DesktopStatus> {
      if (work.windows().length > 0) await work.moveBack(null, window ? { window_id: window } : 'all');
      return status();
    },

    async bringHome(key: string): Promise<void> {
      // Nothing is sent unless this conversation has moved a window that is still away, so the end
      // of an ordinary conversation leaves the screen alone.
      if (work.windows().some((moved) => moved.key === key)) await work.moveBack(key, 'all');
    },

    async installDriver(): Promise<{ ok: boolean; error?: string }> {
      if (!work.install) return { ok: false, error: tx('这台电脑不用装虚拟屏驱动') };
      // The screen is probed again after a failed installation too, since that may have changed
      // what the computer supports.
      return work.install().finally(work.reprobe);
    },

    /** Tidies up after a run that crashed or was killed. */
    async startup(): Promise<void> {
      const shots = join(paths().dir, 'shots');
      for (const name of await readdir(shots).catch(() => [])) {
        const file = join(shots, name);
        // A file whose time can't be read gets age 0 and stays, and so does one younger than a
        // minute, which may belong to this run.
        const age = Date.now() - ((await stat(file).catch(() => undefined))?.mtimeMs ?? Date.now());
        if (age > LEFTOVER_AGE) await rm(file, { force: true, recursive: true }).catch(() => {});
      }
      // An agent may have moved windows since this start.
      const before = performance.timeOrigin;
      // The negated comparison also catches entries without a time. With a process start of 5000,
      // a window moved at 4000 or at an unknown time is left over, and one moved at 6000 is not.
      const hasLeftovers = work.windows().some(({ at }) => !(at > before));
      if (hasLeftovers && paths().bin) log('startup-restore', await work.restoreAll(before));
    },

    /** Whether something must be tidied up before the application ends. */
    busy: () => work.busy() || lease.busy(),

    // The order counts: new work is shut off before the lease ends, and windows are handled only
    // after the lease has been restored. An open screen is closed, and a failure there does not
    // hold up quitting; without a display only the remembered windows are put back.
    async quit(): Promise<void> {
      host.beginQuit();
      leaving.abort();
      lease.endLease();
      await lease.leaseRestored();
      if (!work.busy()) return;
      if (work.display()) await work.close().catch(() => {});
      else await work.restoreAll();
    },
  };
}
