/*
 * Turns a pointer request into arguments for the outside tool and sends them as real mouse input
 * while the conversation holds the lease. The main path waits for the health gate and the session,
 * finds the targets, brings a window to the front, checks what lies at each point and only then
 * presses, so that a position is used before it is older than `CLICK_MS`. A press that was cut off
 * is followed by a release of the button, and one that hit a covered element may be sent once more
 * after the banner has moved. A note on disk marks a running drag, so that a later start can
 * release the button.
 */
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  type AdError,
  type AdWindow,
  adErrorText,
  adFailure,
  type DesktopPointerOpts,
  deliveryText,
  isRetrySafe,
  NOT_DELIVERED,
  qualifyRef,
  quoted,
  sameApp,
} from '@lumivane/ai/desktop';
import type { Rect } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { mt } from '@lumivane/core/i18n';
import { leaseStoppedText } from '../lease/index.ts';
import { centreOf, type Point } from '../rects.ts';
import type { Context } from './context.ts';
import { CLICK_MS, type Clear, type Hits, spot, type Wins } from './hits.ts';
import { type KeyState, sigOf } from './keys.ts';
import { errOf } from './lookups.ts';
import type { Target, Targets } from './targets.ts';

/** There while the mouse drags: a crash ends the tool too, and leaves the button down. */
const dragNote = (dir: string): string => join(dir, 'dragging');

const recordOf = (value: unknown): Record<string, unknown> | undefined => (isRecord(value) ? value : undefined);

/** Whether something lay over the element, so that surely nothing was pressed. */
export function occluded(error: AdError | undefined): boolean {
  // Only an error that is safe to retry counts, whatever the report says: after any other one the
  // press may have landed, and a second would double it.
  if (!error || !isRetrySafe(error)) return false;
  const { code, details } = error;
  if (code !== 'ACTION_FAILED' && !(code === 'TIMEOUT' && details?.kind === 'actionability_timeout')) return false;
  // The report may be the details themselves, their `last_report`, or the `report` inside that
  // one. Values that are not records become undefined and are skipped, so a malformed answer means
  // "not covered" and does not throw.
  const last = recordOf(details?.last_report);
  return [details, last, recordOf(last?.report)].some((report) => {
    if (!report) return false;
    const checks = Array.isArray(report.checks) ? report.checks.map(recordOf) : [];
    // A failed check counts if it is `receives_events` or names an occluder. One that failed for
    // another reason and names none does not, because moving the banner would not help there.
    return (
      Boolean(report.occluder || report.occluder_role) ||
      checks.some((one) => one?.status === 'fail' && (one.check === 'receives_events' || Boolean(one.occluder)))
    );
  });
}

/** What is reported of a tool that was ended, or broke down, in the middle of its work. */
const CUT = ['ABORTED', 'TIMEOUT', 'BAD_OUTPUT'];

/**
 * A target with a ref must carry its snapshot as well. Without a ref the result is undefined, and
 * callers fall back on `at`, which must then be set.
 */
const refOf = ({ snap, ref }: Target): string | undefined => (ref ? qualifyRef(snap!, ref) : undefined);
/** Models write what they like. */
const whole = (value: unknown): number => Math.round(Number(value)) || 0;
const pair = ({ x, y }: Point): string => `${Math.round(x)},${Math.round(y)}`;

function scrollArgs(start: Target, { dx, dy }: DesktopPointerOpts): string[] {
  const ref = refOf(start);
  const DX = whole(dx);
  // Three steps down is the default, but only when nothing goes sideways: no values give dy -3,
  // while `dx: 2` alone gives dy 0 and stays a purely horizontal scroll.
  const usual = DX === 0 ? -3 : 0;
  const DY = dy == null ? usual : whole(dy);
  if (!ref) {
    const { x, y } = start.at!;
    return ['mouse-wheel', `--x=${Math.round(x)}`, `--y=${Math.round(y)}`, `--dx=${DX}`, `--dy=${DY}`];
  }
  if (DX !== 0 && DY !== 0)
    throw new Error(
      mt(
        '对着 ref 滚动一次只能一个方向：dx、dy 只给一个',
        'Scrolling a ref goes one way at a time: give dx or dy, not both',
      ),
    );
  const sideways = DX > 0 ? 'right' : 'left';
  const upwards = DY > 0 ? 'up' : 'down';
  // For a ref the sign becomes the direction and the size becomes the amount: `dy: -5` gives
  // `down` and 5, `dx: 4` gives `right` and 4.
  const direction = DY === 0 ? sideways : upwards;
  return ['scroll', ref, '--direction', direction, '--amount', String(Math.abs(DY || DX) || 1)];
}

/** The command for the outside tool. */
export function pointerArgs(start: Target, end: Target | undefined, options: DesktopPointerOpts): string[] {
  const { action } = options;
  const ref = refOf(start);
  const at = start.at && pair(start.at);
  // Keeps the count between 1 and 3, so that it can index the three commands below: a missing or
  // unreadable count becomes 0 and then 1, and 7 becomes 3.
  const times = Math.min(3, Math.max(1, whole(options.count)));
  switch (action) {
    case 'click':
    case 'double_click': {
      const count = action === 'double_click' ? 2 : times;
      if (ref) return [['click', 'double-click', 'triple-click'][count - 1]!, ref];
      return ['mouse-click', `--xy=${at}`, ...(count > 1 ? ['--count', String(count)] : [])];
    }
    case 'right_click':
      return ref ? ['right-click', ref] : ['mouse-click', `--xy=${at}`, '--button', 'right'];
    case 'move':
      return ref ? ['hover', ref] : ['mouse-move', `--xy=${at}`];
    case 'scroll':
      return scrollArgs(start, options);
    // Each end is chosen separately, so a drag may start at a ref and finish at a point, or the
    // other way round. `end` must be there for this action.
    case 'drag': {
      const to = refOf(end!);
      return [
        'drag',
        ...(ref ? ['--from', ref] : [`--from-xy=${at}`]),
        ...(to ? ['--to', to] : [`--to-xy=${pair(end!.at!)}`]),
      ];
    }
  }
}

/** Real mouse actions, for the conversation to which the mouse is lent. */
export function createPointer(
  context: Context,
  { hitIs, bannerClear }: Hits,
  { targetsOf }: Pick<Targets, 'targetsOf'>,
) {
  const { keys, health, host, lookups, sessions, lease } = context;

  /** Moves the banner away from where the elements are now; their snapshot seldom says it. */
  async function bannerOff(state: KeyState, targets: Target[], signal: AbortSignal, clear: Clear): Promise<boolean> {
    let hasMoved = false;
    for (const target of targets) {
      const ref = refOf(target);
      if (!ref) continue;
      const { data } = await sessions.runIn(state, ['get', ref, '--property', 'bounds'], { signal, timeoutMs: 8000 });
      const { value, bounds } = Object(data) as Record<'value' | 'bounds', unknown>;
      const place = Object(recordOf(value) ?? bounds) as Rect;
      const isWhole = [place.x, place.y, place.width, place.height].every(Number.isFinite);
      // Elements without complete, positive bounds are passed over. True means that the banner
      // really moved for at least one element, and without that the press is not repeated.
      if (isWhole && place.width > 0 && place.height > 0 && (await clear(spot(centreOf(place))))) hasMoved = true;
    }
    return hasMoved;
  }

  /** A tool that was ended between press and release leaves the button down, and what it dragged on the cursor. */
  async function releaseButton({ action }: DesktopPointerOpts, last: Point | undefined): Promise<void> {
    if (action === 'move' || action === 'scroll') return;
    // The cursor may have stopped anywhere along a drag, so its present place is better than the
    // planned end, which serves only when the cursor can't be read.
    const at = (await context.cursor().catch(() => null)) ?? last;
    if (!at) return;
    const button = action === 'right_click' ? ['--button', 'right'] : [];
    // No abort signal is passed on: a stop that cut the press must not cancel the release too.
    await host.run(['mouse-up', `--xy=${pair(at)}`, ...button], { headed: true, timeoutMs: 20_000 });
  }

  // The note is written before the drag and removed however the drag ends. Only a crash skips the
  // `finally`, so a note found later means a button that may still be down. If it can't be
  // written, the drag goes ahead without it.
  async function noted<T>(drag: () => Promise<T>): Promise<T> {
    const note = dragNote(context.paths().dir);
    try {
      writeFileSync(note, '');
    } catch (error) {
      context.log('dragging', String(error));
    }
    try {
      return await drag();
    } finally {
      rmSync(note, { force: true });
    }
  }

  async function pointer(
    key: string,
    options: DesktopPointerOpts,
    caller?: AbortSignal,
    expect?: readonly string[],
  ): Promise<string> {
    const state = keys.state(key);
    await health.gate();
    const held = lease.activeLease(key);
    if (!held) throw new Error(leaseStoppedText());
    // The end of the lease stops the work just as the caller or the conversation does.
    // `refuseStopped` then tells it apart, so that the user reads why the mouse was taken back.
    const signal = AbortSignal.any([sigOf(state, caller), held.signal]);
    const refuseStopped = () => {
      if (held.signal.aborted) throw new Error(leaseStoppedText());
    };

    // What takes long comes before the look at the point, which soon grows old.
    if ((await sessions.readyIn(state, { signal })) === null) {
      refuseStopped();
      throw errOf(adFailure(options.action, 'ABORTED', 'aborted before start', NOT_DELIVERED));
    }
    const clear = bannerClear();
    const [start, end] = await targetsOf(state, options, signal, clear);
    const targets = end ? [start, end] : [start];
    const earliest = Math.min(...targets.map(({ checked }) => checked ?? Number.POSITIVE_INFINITY));
    // The oldest check sets the deadline: ends checked at 1000 and 1400 give 1000 + `CLICK_MS`. If
    // no target says when it was checked, there is no deadline yet.
    let by = Number.isFinite(earliest) ? earliest + CLICK_MS : undefined;
    const isLate = () => by !== undefined && Date.now() > by;
    // A target must belong to one of the expected applications, otherwise nothing is sent. An
    // empty list therefore refuses every target, while a missing one skips the test.
    const changed = expect && targets.find(({ app }) => !expect.some((name) => sameApp(name, app)));
    if (changed)
      throw new Error(
        mt(
          `目标变了：${changed.label} 现在是「${changed.app}」的窗口。重新看一眼再决定`,
          `The target changed: ${changed.label} is now a window of ${quoted(changed.app)}. Look again before deciding`,
        ),
      );
    const args = pointerArgs(start, end, options);
    // An abort while our own signal is still quiet and the deadline has passed came from waiting
    // too long, not from a stop, so it gets a text that asks for a new look.
    const tooLate = (error: AdError | undefined) =>
      error?.code === 'ABORTED' && isLate() && !signal.aborted
        ? new Error(
            mt(
              '没有点：电脑操作组件正在换后台主进程，等得太久了，刚才核对过的位置可能已经变了（没送达，可以重来）：重新看一眼再点',
              'Nothing was clicked: the computer-use component is restarting its host and the wait took too long, so the position checked a moment ago may have changed (not delivered, safe to retry): look again, then click',
            ),
          )
        : undefined;

    if (start.window) {
      const front = ['focus-window', '--window-id', start.window];
      const { ok, error } = await host.run(front, { headed: true, timeoutMs: 8000, signal, by });
      refuseStopped();
      if (!ok) {
        const reason = error ? adErrorText(error) : '';
        throw (
          tooLate(error) ??
          new Error(
            mt(
              `没能把窗口 ${start.window} 拿到最前面，所以没有点：${reason}`,
              `Could not bring window ${start.window} to the front, so nothing was clicked: ${reason}`,
            ),
          )
        );
      }
    }
    const places = targets.flatMap((target) => (target.window ? { ...target, at: target.at! } : []));
    if (places.length > 0) {
      // The banner goes first: it must not move while the places are looked at.
      for (const { at } of places) await clear(spot(at));
      // Both ends of a drag at once: on a slow computer the first would grow old during a second look.
      let list: Promise<AdWindow[]> | undefined;
      // Both checks share one request for the windows: whichever asks first starts it with its own
      // limit, and the other awaits the same promise.
      const wins: Wins = (limit) => (list ??= lookups.everyWindow({ signal, by: limit }));
      await Promise.all(places.map((place) => hitIs(place, wins, clear)));
      // Targets that carried no time of checking have just been looked at, so their deadline
      // starts here. An earlier deadline stays as it is.
      by ??= Date.now() + CLICK_MS;
    }
    if (!lease.activeLease(key)) throw new Error(leaseStoppedText());

    /** Lets go as well, while the note of a drag still stands: the application may be quit before that is done. */
    async function press() {
      const sent = await sessions.runIn(state, args, { headed: true, timeoutMs: 20_000, signal, by });
      const { code = '', disposition: fate } = sent.error ?? {};
      // Without a disposition the press may have been delivered, so the button is released then
      // too. Only a clear `not_delivered` skips it.
      if (CUT.includes(code) && fate?.delivery !== 'not_delivered') await releaseButton(options, (end ?? start).at);
      return sent;
    }
    const send = options.action === 'drag' ? () => noted(press) : press;
    let answer = await send();
    const mayRetry = () => !signal.aborted && !isLate();
    const isCovered = !answer.ok && targets.some(({ ref }) => ref) && occluded(answer.error);
    // The order matters: the banner is moved only for a covered element while time is left.
    // Reading the bounds takes time, so lease and deadline are tested again before the second
    // press; if it is too late, the first answer is reported.
    if (isCovered && mayRetry() && (await lease.leaseBanner()) && (await bannerOff(state, targets, signal, clear))) {
      if (!lease.activeLease(key)) throw new Error(leaseStoppedText());
      if (mayRetry()) answer = await send();
    }
    refuseStopped();
    if (!answer.ok) throw tooLate(answer.error) ?? errOf(answer);

    const byElement = targets.some(({ ref }) => ref);
    const at = options.action === 'scroll' ? undefined : (end ?? start).at;
    // A bare move or scroll at a point, with no window brought forward, does not claim that the
    // application came to the front.
    const raises = byElement || start.window || (options.action !== 'move' && options.action !== 'scroll');
    await lease.leaseMoved(key, {
      ...(byElement ? { at: 'now' } : at && { at }),
      ...(raises && { front: { app: start.app, ...(start.pid !== undefined && { pid: start.pid }) } }),
    });
    const { disposition } = Object(answer.data) as { disposition?: AdError['disposition'] };
    const what = `${options.action} ${start.label}${end ? ` → ${end.label}` : ''}`;
    const delivery = deliveryText(disposition ?? { delivery: 'delivered_unverified', retry: 'unsafe' });
    return mt(
      `${what}：${delivery}。用 desktop_observe / desktop_screenshot 看界面确认结果`,
      `${what}: ${delivery}. Check the result with desktop_observe / desktop_screenshot`,
    );
  }

  return {
    pointer(...args: Parameters<typeof pointer>): Promise<string> {
      const result = pointer(...args);
      // The lease follows the very promise that the caller gets, so it also learns of calls that
      // fail.
      lease.track(result);
      return result;
    },

    /** Lets go of what was being dragged when the application crashed. */
    async endBrokenDrag(): Promise<void> {
      const note = dragNote(context.paths().dir);
      if (!existsSync(note)) return;
      // The corner (0, 0) is used only if the cursor can't be read. The note goes last: if the
      // release throws, it stays for another attempt.
      await releaseButton({ action: 'drag' }, { x: 0, y: 0 });
      rmSync(note, { force: true });
    },
  };
}
