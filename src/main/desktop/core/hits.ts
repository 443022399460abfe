// Whose window a press at a point would reach.

import { dirname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type AdDisplay, type AdWindow, appKey, quoted, sameApp } from '@lumivane/ai/desktop';
import type { Rect } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import type { Leases } from '../lease/index.ts';
import type { WorkScreen } from '../ports.ts';
import { contains, type Point } from '../rects.ts';
import type { Context } from './context.ts';
import { isTiny, type Lookups, OWN_NAME } from './lookups.ts';

/** What was found out about a point holds only for so long. */
export const CLICK_MS = 1500;
/** The window server takes a moment to notice that the banner has moved. */
const BANNER_SETTLE = 60;

/**
 * A missing `pid` or `accessible` means that it isn't known; `hitIs` then has to fall back on the
 * name.
 */
export interface Hit {
  app: string;
  pid?: number;
  accessible?: boolean;
}

/** Moves the lease's banner away from a place and from all that it was given before; answers whether it moved. */
export type Clear = (place: Rect) => Promise<boolean>;
/** The windows as they are now, ours under our own name; it must not ask for them after `by`. */
export type Wins = (by?: number) => Promise<AdWindow[]>;

export const spot = ({ x, y }: Point): Rect => ({ x, y, width: 1, height: 1 });

/**
 * Shared edges count as covered. A window at -8,-8 of 1936x1096 covers a screen at 0,0 of
 * 1920x1080, since it ends at 1928 and 1088; one of 1920x1040 at 0,0 does not.
 */
const covers = (area: Rect, screen: Rect): boolean =>
  area.x <= screen.x &&
  area.y <= screen.y &&
  area.x + area.width >= screen.x + screen.width &&
  area.y + area.height >= screen.y + screen.height;

const EXPLORERS = ['explorer', 'windows explorer', 'file explorer'];

/** Knows the windows of which the desktop of Windows itself consists: they lie below all others. */
function shellOf(windows: readonly AdWindow[], screens: readonly Rect[]): (window: AdWindow) => boolean {
  const isManager = ({ title = '' }: AdWindow) => title.trim().toLowerCase() === 'program manager';
  // Windows without a pid add nothing here, so `undefined` can't make unrelated windows look like
  // the manager's.
  const managers = new Set(windows.filter(isManager).flatMap(({ pid }) => pid ?? []));
  return (window) => {
    if (isManager(window)) return true;
    const { title = '', pid, app_name: app, bounds } = window;
    const isExplorer = (pid !== undefined && managers.has(pid)) || EXPLORERS.includes(appKey(app));
    // An ordinary folder window has a title or leaves part of the screen free, so all three
    // conditions must hold. With no screens given, only the title test above can recognise the
    // desktop.
    return !title.trim() && isExplorer && bounds !== undefined && screens.some((screen) => covers(bounds, screen));
  };
}

const noWindow = (label: string) =>
  new Error(
    mt(
      `${label} 这里没有窗口：先 desktop_screenshot 要点的那个窗口，再用 window_id + 窗口上的坐标`,
      `There is no window at ${label}: take a desktop_screenshot of the window you want, then use window_id with coordinates in that window`,
    ),
  );

/**
 * The front window as far as the list tells, which has no order from front to back. `strict` trusts the focus only
 * where a single program has windows: another one’s may always lie on top.
 */
export function guessTop(
  windows: readonly AdWindow[],
  point: Point,
  label: string,
  strict: boolean,
  screens: readonly Rect[],
): AdWindow {
  const isShell = shellOf(windows, screens);
  // Desktop windows have to go before the programs are counted: one lies under every point and
  // would make a single program look like two.
  const found = windows.filter(
    (window) =>
      window.visible !== false &&
      !isTiny(window) &&
      window.bounds !== undefined &&
      contains(window.bounds, point) &&
      !isShell(window),
  );
  const [first] = found;
  if (!first) throw noWindow(label);
  const apps = [...new Set(found.map(({ app_name }) => app_name))];
  // Compared by key, so two spellings with the same key count as one program; the message above
  // keeps the names as listed.
  const isSingle = new Set(apps.map(appKey)).size === 1;
  const focused = found.find(({ is_focused }) => is_focused);
  // With an editor focused and a browser window at the same point, a strict caller gets the error
  // below and a lenient one gets the editor.
  if (focused && (isSingle || !strict)) return focused;
  if (isSingle) return first;
  throw new Error(
    mt(
      `${label} 这里有好几个应用的窗口（${apps.join('、')}），这台电脑上分不清哪个在最前面，所以没有点：读得到界面的用 desktop_act（或者 desktop_pointer 给 snapshot_id + ref），不然先 desktop_screen move_in 把要点的那个窗口移进工作屏（那里只有它），再按它的坐标点`,
      `Windows of several apps (${apps.join(', ')}) are at ${label}, and on this computer it cannot be told which one is in front, so nothing was clicked: if the UI can be read, use desktop_act (or desktop_pointer with snapshot_id + ref); otherwise first move the window you want onto the work screen with desktop_screen move_in (it is alone there), then click by its coordinates`,
    ),
  );
}

const hitOf = ({ app_name: app, pid, accessible }: AdWindow): Hit => ({
  app,
  ...(pid !== undefined && { pid }),
  ...(accessible !== undefined && { accessible }),
});

interface HitParts extends Pick<Context, 'platform' | 'log' | 'driver' | 'paths'> {
  lookups: Pick<Lookups, 'displays' | 'appList' | 'isOwn'>;
  lease: Pick<Leases, 'leaseBanner' | 'moveLeaseBanner'>;
  place: { screen: Pick<WorkScreen, 'display'> };
}

export function createHits({ lookups, platform, log, driver, lease, paths, place }: HitParts) {
  const { displays, appList, isOwn } = lookups;

  // The way without an answer from the driver. It is strict, so overlapping programs end in an
  // error and not in a click on the wrong one.
  async function guess(point: Point, label: string, wins: Wins): Promise<Hit> {
    // Screens matter for telling the Windows desktop apart. If they can't be listed, the guess
    // goes on with none.
    const screens: AdDisplay[] = platform === 'win32' ? await displays().catch(() => []) : [];
    const areas = screens.map(({ bounds }) => bounds);
    return hitOf(guessTop(await wins(), point, label, true, areas));
  }

  // `undefined` means that there is no answer and `hitAt` may guess. Outside Windows a failed
  // question throws instead, so that a guess never stands in for it there.
  async function ask(point: Point, label: string) {
    if (!driver?.windowAt) return undefined;
    const { bin } = paths();
    try {
      return await driver.windowAt(point.x, point.y, bin ? dirname(bin) : undefined);
    } catch (error) {
      const reason = (error as Error).message;
      if (platform !== 'win32')
        throw new Error(
          mt(
            `查不到 ${label} 这里是谁的窗口（${reason}），所以没有点`,
            `Could not tell whose window is at ${label} (${reason}), so nothing was clicked`,
          ),
        );
      log('window-at', reason.slice(0, 120));
      return undefined;
    }
  }

  // Goes from the surest evidence to the weakest: the window itself, another window of the same
  // process, then the list of running programs. Whatever can't be attributed ends in an error, so
  // no caller presses blindly.
  async function hitAt(point: Point, label: string, wins: Wins, clear?: Clear): Promise<Hit> {
    // Must come before the question, or the banner itself could be reported as the window at the
    // point.
    await clear?.(spot(point));
    const answer = await ask(point, label);
    if (!answer) return guess(point, label, wins);
    const { top, topOwner, hits } = answer;
    // What lies at the front of the list may let clicks through.
    if (top === 0) throw noWindow(label);
    // The time counts from the driver's answer: one that came at 10,000 allows further questions
    // until 11,500. Later ones would describe a place that may have changed.
    const by = Date.now() + CLICK_MS;
    // The top window may be absent from `hits`, so pid and owner come from `topOwner` first and
    // from here second.
    const hit = hits.find(({ id }) => id === top);
    const pid = topOwner?.pid ?? hit?.pid;
    const owner = topOwner?.owner ?? hit?.owner ?? '';
    const slow = () =>
      new Error(
        mt(
          `${label} 这里是谁的窗口没能及时查完（电脑操作组件正在换后台主进程），所以没有点：再试一次`,
          `Could not finish checking whose window is at ${label} in time (the computer-use component is restarting its host), so nothing was clicked: try again`,
        ),
      );
    // After the deadline a missing match says nothing about the window, so the advice is to try
    // again and not that the program is unknown.
    const unknown = () => {
      if (Date.now() > by) return slow();
      const name = owner || `pid ${pid ?? '?'}`;
      return new Error(
        mt(
          `${label} 这里盖着一个认不出是哪个应用的窗口（${name}），所以没有点：先 desktop_screenshot 看看`,
          `A window that cannot be attributed to an app (${name}) covers ${label}, so nothing was clicked: take a desktop_screenshot first`,
        ),
      );
    };
    if (hit?.ours || topOwner?.ours) throw unknown();
    if (await isOwn(pid)) {
      const banner = await lease.leaseBanner();
      // A missing layer counts as 0, an ordinary window. Anything of ours on another layer, or a
      // point within the banner, is refused here; our ordinary windows are reported under our own
      // name for the caller to judge.
      if ((topOwner?.layer ?? hit?.layer ?? 0) !== 0 || (banner && contains(banner, point)))
        throw new Error(
          mt(
            `${label} 这里盖着 Lumivane 自己的小窗（借用鼠标时的提示条这类），所以没有点：再试一次（提示条会挪开）；还是这样就先 desktop_screenshot 看看`,
            `A small window of Lumivane itself (such as the banner shown while the mouse is lent) covers ${label}, so nothing was clicked: try again (the banner moves out of the way); if it happens again, take a desktop_screenshot first`,
          ),
        );
      return { app: OWN_NAME, pid };
    }
    const windows = await wins(by).catch((error) => {
      throw Date.now() > by ? slow() : error;
    });
    // The driver gives a bare number and the list a prefixed id: 42 is found as `w-42`.
    const exact = windows.find(({ id }) => id === `w-${top}`);
    if (exact) return hitOf(exact);
    // Any window of the process names the program, but `accessible` is left out because it was
    // told of that other window.
    const related = pid === undefined ? undefined : windows.find((window) => window.pid === pid);
    if (related) return { app: related.app_name, pid };
    if (pid === undefined) throw unknown();
    // The first call may use the remembered list; a program that started since then is found by
    // the second, which asks anew. Both keep to the deadline.
    const named = async (isFresh: boolean) => (await appList(isFresh, by)).find((app) => app.pid === pid);
    const app = (await named(false)) ?? (await named(true));
    if (!app) throw unknown();
    return { app: app.name, pid };
  }

  return {
    hitAt,

    /** Throws unless a point still reaches the program whose window was brought to the front for it. */
    async hitIs(
      target: { app: string; pid?: number; at: Point; label: string },
      wins: Wins,
      clear: Clear,
    ): Promise<void> {
      const hit = await hitAt(target.at, target.label, wins, clear);
      // Pids decide when both are known: 501 and 502 differ even if both programs have the same
      // name.
      const knowsBoth = hit.pid !== undefined && target.pid !== undefined;
      if (knowsBoth ? hit.pid === target.pid : sameApp(hit.app, target.app)) return;
      throw new Error(
        mt(
          `${target.label} 那里现在盖着「${hit.app}」的窗口，所以没有点：先 desktop_screenshot 看看`,
          `A window of ${quoted(hit.app)} now covers ${target.label}, so nothing was clicked: take a desktop_screenshot first`,
        ),
      );
    },

    /** For one action, which may press at several places. */
    bannerClear(): Clear {
      // Grows with each call, so take one `Clear` per action. For a drag from A to B the second
      // call passes both places, which keeps A among those to avoid.
      const avoided: Rect[] = [];
      return async (rect) => {
        avoided.push(rect);
        const work = place.screen.display()?.bounds;
        const hasMoved = await lease.moveLeaseBanner(avoided, work ? [work] : []);
        // Without this wait the next question about the point could still find the banner at its
        // old place. If nothing moved, no time is lost.
        if (hasMoved) await sleep(BANNER_SETTLE);
        return hasMoved;
      };
    },
  };
}

export type Hits = ReturnType<typeof createHits>;
