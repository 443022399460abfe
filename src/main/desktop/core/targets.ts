// What a real mouse action would hit, found out just as the click will land.
import {
  type AdWindow,
  type DesktopPointAt,
  type DesktopPointerOpts,
  elementLabel,
  POINTER_ACTIONS,
  type PointerTarget,
  parseRef,
  quoted,
  sameApp,
} from '@lumivane/ai/desktop';
import { mt } from '@lumivane/core/i18n';
import { centreOf, type Point } from '../rects.ts';
import type { Context } from './context.ts';
import { type Clear, guessTop, type Hits, spot, type Wins } from './hits.ts';
import { type KeyState, type Shot, sigOf } from './keys.ts';
import { OWN_NAME, snapIdOf } from './lookups.ts';
import { allowed, ownedSnap } from './snapshots.ts';

export interface Target extends PointerTarget {
  pid?: number;
  /** The window to bring to the front before its point is pressed. */
  window?: string;
  snap?: string;
  /** In the coordinates of the outside tool; absent for elements, whose place that finds itself. */
  at?: Point;
  /** When the owner of a bare point was found out. */
  checked?: number;
}

type Wanted = Omit<DesktopPointerOpts, 'action'>;

const isPoint = ({ x, y }: Wanted): boolean => Number.isFinite(x) && Number.isFinite(y);

const onScreen = ({ origin, f }: Shot, x: number, y: number): Point => ({ x: origin.x + x / f, y: origin.y + y / f });

const noWindow = (id: string) => new Error(mt(`没找到窗口 ${id}`, `Window ${id} not found`));

export function createTargets({ keys, health, lookups, driver }: Context, { hitAt, bannerClear }: Hits) {
  async function elementTarget(state: KeyState, wanted: Wanted, wins: Wins, clear: Clear): Promise<Target> {
    const ref = parseRef(wanted.ref);
    if (!ref) throw new Error(mt('ref 要写成快照里的编号，比如 e7', 'ref must be a ref from a snapshot, e.g. e7'));
    const given = snapIdOf(wanted.snapshot_id);
    if (given && ref.snapshot && given !== ref.snapshot)
      throw new Error(
        mt(
          `ref ${wanted.ref} 是另一个快照（${ref.snapshot}）的，snapshot_id 是 ${given}：编号只在那次快照里有效`,
          `ref ${wanted.ref} belongs to another snapshot (${ref.snapshot}), but snapshot_id is ${given}: refs are only valid in their own snapshot`,
        ),
      );
    const id = given || ref.snapshot;
    if (!id)
      throw new Error(
        mt('用 ref 时要给 snapshot_id 和 ref（比如 e7）', 'With ref, give snapshot_id and ref (e.g. e7)'),
      );
    const { app, elements, bounds } = ownedSnap(state, id);
    await allowed(lookups, app);
    if (wanted.window_id) {
      const window = (await wins()).find((one) => one.id === wanted.window_id);
      if (!window) throw noWindow(wanted.window_id);
      if (!sameApp(window.app_name, app))
        throw new Error(
          mt(
            `窗口 ${window.id} 是「${window.app_name}」的，快照 ${id} 是「${app}」的：ref 点的是快照那个应用`,
            `Window ${window.id} belongs to "${window.app_name}", but snapshot ${id} is of "${app}": a ref clicks in the snapshot's app`,
          ),
        );
    }
    const place = bounds?.get(ref.ref);
    // A canvas may cover all corners, and the banner must be somewhere.
    if (place) await clear(spot(centreOf(place)));
    const element = elements.get(ref.ref);
    return { app, snap: id, ref: ref.ref, ...(element && { element }), label: elementLabel(ref.ref, element) };
  }

  async function windowTarget(state: KeyState, { window_id, x, y }: Wanted, wins: Wins): Promise<Target> {
    const id = window_id!;
    const window = (await wins()).find((one) => one.id === id);
    if (!window) throw noWindow(id);
    const { app_name: app, pid, accessible, bounds } = window;
    await allowed(lookups, app, pid);
    const f = state.shots.get(id)?.f ?? 1;
    const [left, top] = [x! / f, y! / f];
    const { width, height, ...corner } = bounds ?? { x: 0, y: 0, width: 0, height: 0 };
    if (left < 0 || top < 0 || left > width || top > height) {
      const size = `${Math.round(width)}×${Math.round(height)}`;
      throw new Error(
        mt(
          `(${x}, ${y}) 在窗口外面（窗口 ${size} pt）：先 desktop_screenshot 这个窗口再量`,
          `(${x}, ${y}) is outside the window (${size} pt): take a desktop_screenshot of this window first`,
        ),
      );
    }
    return {
      app,
      ...(pid !== undefined && { pid }),
      window: id,
      ...(accessible !== undefined && { accessible }),
      at: { x: corner.x + left, y: corner.y + top },
      label: mt(`窗口 ${id} 的 (${x}, ${y})`, `(${x}, ${y}) in window ${id}`),
    };
  }

  async function pointTarget(state: KeyState, { x, y }: Wanted, wins: Wins, clear: Clear): Promise<Target> {
    const shot = state.lastScreen && state.shots.get(state.lastScreen);
    if (!shot)
      throw new Error(
        mt(
          'x / y 要同时给 window_id（截图的那个窗口）；整屏截图之后才能只给 x / y',
          'x / y need window_id as well (the window in the screenshot); x / y alone only work after a whole-screen screenshot',
        ),
      );
    const at = onScreen(shot, x!, y!);
    const place = mt(`屏幕截图上的 (${x}, ${y})`, `(${x}, ${y}) in the screen screenshot`);
    const hit = await hitAt(at, place, wins, clear);
    const checked = Date.now();
    await allowed(lookups, hit.app, hit.pid);
    return { ...hit, at, checked, label: mt(`${place}（${hit.app} 的窗口）`, `${place} (a window of ${hit.app})`) };
  }

  function targetOf(state: KeyState, wanted: Wanted, wins: Wins, clear: Clear): Promise<Target> {
    if (wanted.ref != null && wanted.ref !== '') return elementTarget(state, wanted, wins, clear);
    if (!isPoint(wanted))
      throw new Error(
        mt(
          '要给 x / y（截图上的坐标），或者 snapshot_id + ref',
          'Give x / y (coordinates in the screenshot), or snapshot_id + ref',
        ),
      );
    return wanted.window_id ? windowTarget(state, wanted, wins) : pointTarget(state, wanted, wins, clear);
  }

  async function targetsOf(
    state: KeyState,
    options: DesktopPointerOpts,
    signal: AbortSignal | undefined,
    clearBanner: Clear,
  ): Promise<[start: Target, end?: Target]> {
    if (!POINTER_ACTIONS.includes(options.action))
      throw new Error(
        mt(
          'action 只能是 click / double_click / right_click / drag / scroll / move',
          'action must be click / double_click / right_click / drag / scroll / move',
        ),
      );
    // One list serves all, until the banner has moved.
    let list: Promise<AdWindow[]> | undefined;
    const wins: Wins = (by) => (list ??= lookups.everyWindow({ signal: sigOf(state, signal), by }));
    const clear: Clear = async (place) => {
      const hasMoved = await clearBanner(place);
      if (hasMoved) list = undefined;
      return hasMoved;
    };
    const start = await targetOf(state, options, wins, clear);
    if (options.action !== 'drag') return [start];
    const { window_id, snapshot_id, to_x: x, to_y: y, to_ref: ref } = options;
    return [start, await targetOf(state, { window_id, snapshot_id, x, y, ref }, wins, clear)];
  }

  return {
    targetsOf,

    /** Presses nothing and asks nobody. */
    async pointerTargets(key: string, options: DesktopPointerOpts, signal?: AbortSignal): Promise<PointerTarget[]> {
      const state = keys.state(key);
      await health.gate();
      const targets = await targetsOf(state, options, signal, bannerClear());
      return targets.flatMap((target) => {
        if (!target) return [];
        const { app, ref, element, label, accessible } = target;
        return {
          ...{ app, label },
          ...(ref && { ref }),
          ...(element && { element }),
          ...(accessible !== undefined && { accessible }),
        };
      });
    },

    /** A guess from what is known, without asking anybody. The click itself looks again. */
    pointerApp(key: string, { window_id, x, y }: DesktopPointAt): string | null {
      if (window_id) {
        const window = lookups.windowsSeen.get(window_id);
        if (window && lookups.seemsOwn(window.pid)) return OWN_NAME;
        return window?.app_name ?? null;
      }
      const state = keys.find(key);
      const shot = state?.lastScreen === undefined ? undefined : state.shots.get(state.lastScreen);
      if (!shot?.wins || !isPoint({ x, y })) return null;
      const point = onScreen(shot, x!, y!);
      try {
        const screen = { ...shot.origin, ...shot.size };
        return guessTop(shot.wins, point, quoted(''), !driver?.windowAt, [screen]).app_name;
      } catch {
        return null;
      }
    },
  };
}

export type Targets = ReturnType<typeof createTargets>;
