// What a program has shown lately: a key pressed there may reach a button that the step doesn't name.
import {
  type AdBatchData,
  type AdEnvelope,
  appKey,
  type DesktopElement,
  isRetrySafe,
  loudEl,
  type RiskCtx,
  sameApp,
} from '@lumivane/ai/desktop';
import type { KeyState, Snap, View, WinView } from './keys.ts';
import type { Lookups } from './lookups.ts';

const KEEP_WIN = 500;
const KEEP_WINS = 24;
const KEEP_FLAGS = 200;
const KEEP_KEY = 20_000;
/** The window of a reading that names none. */
export const UNKNOWN = '';

export interface Reading {
  app: string;
  window: string;
  elements: DesktopElement[];
  dialog: boolean;
  /** All of the window was read. */
  isFull: boolean;
  /** The keys of the program go to this window. */
  isFront: boolean;
}

const SURFACES = ['sheet', 'alert', 'dialog', 'menu', 'popover', 'context_menu', 'contextmenu'];

/** Whether a menu, a sheet or the like was open after a step. */
export const batchDialog = ({ data }: AdEnvelope<AdBatchData>): boolean =>
  (data?.results ?? []).some((entry) =>
    (Array.isArray(entry.data?.surfaces) ? entry.data.surfaces : []).some((surface) => {
      const { kind, surface: name, type } = typeof surface === 'string' ? { kind: surface } : Object(surface);
      return [kind, name, type].some((one) => SURFACES.includes(String(one ?? '').toLowerCase()));
    }),
  );

const keyOf = ({ role, name = '', value = '', states = [] }: DesktopElement) =>
  [role, name, value, [...states].sort().join()].join('\u0000');

export function createViews(
  { windowsSeen, windowsAt, bundleOf }: Pick<Lookups, 'windowsSeen' | 'windowsAt' | 'bundleOf'>,
  platform: string,
) {
  function viewOf(state: KeyState, app: string): View {
    const found = state.views.get(appKey(app));
    if (found) return found;
    const made: View = { wins: new Map() };
    state.views.set(appKey(app), made);
    return made;
  }

  function isClosed(id: string, record: WinView): boolean {
    record.listed ||= windowsSeen.has(id);
    return id !== UNKNOWN && record.listed && windowsAt() > record.at && !windowsSeen.has(id);
  }

  const emptied = (listed = false): WinView => ({
    secure: false,
    dialog: false,
    els: new Map(),
    at: Date.now(),
    listed,
  });

  function mergeAway(view: View, id: string, { secure, dialog }: WinView): void {
    const rest = view.rest ?? { secure: false, dialog: false };
    view.rest = { secure: rest.secure || secure, dialog: rest.dialog || dialog };
    view.wins.delete(id);
  }

  function limitWindows(view: View): void {
    for (const [id, record] of view.wins) if (isClosed(id, record)) view.wins.delete(id);
    const older = [...view.wins].slice(0, Math.max(0, view.wins.size - KEEP_WINS));
    let excess = older.filter(([, { secure, dialog }]) => secure || dialog).length - KEEP_FLAGS;
    for (const [id, record] of older) {
      if (!record.secure && !record.dialog) view.wins.delete(id);
      else if (excess > 0) {
        excess -= 1;
        mergeAway(view, id, record);
      } else record.els.clear();
    }
  }

  function limitKey({ views }: KeyState): void {
    const records = [...views.values()].flatMap(({ wins }) => [...wins.values()]).sort((a, b) => a.at - b.at);
    let count = records.reduce((sum, { els }) => sum + els.size, 0);
    for (const { els } of records) {
      if (count <= KEEP_KEY) return;
      count -= els.size;
      els.clear();
    }
  }

  function note(state: KeyState, view: View, { window, elements, dialog, isFull }: Reading): void {
    const old = view.wins.get(window);
    const record = old && !isFull ? old : emptied(old?.listed);
    record.secure ||= elements.some(({ secure }) => secure);
    record.dialog ||= dialog;
    for (const element of elements) {
      if (!loudEl(element)) continue;
      const key = keyOf(element);
      if (record.els.has(key) || record.els.size < KEEP_WIN) record.els.set(key, element);
    }
    record.at = Date.now();
    view.wins.delete(window);
    view.wins.set(window, record);
    limitWindows(view);
    limitKey(state);
  }

  return {
    /** Whether it matters if the window is in front. */
    asksForFront: (state: KeyState, { app, elements, isFull }: Omit<Reading, 'isFront'>): boolean =>
      elements.some(({ states }) => states?.includes('focused')) || (isFull && viewOf(state, app).focused !== null),

    record(state: KeyState, reading: Reading): void {
      const view = viewOf(state, reading.app);
      const focused = reading.elements.find(({ states }) => states?.includes('focused'));
      if (reading.isFront && (focused || reading.isFull)) view.focused = focused ?? null;
      else if (focused) delete view.focused;
      note(state, view, reading);
      if (reading.isFront && reading.isFull && reading.window !== UNKNOWN) view.wins.delete(UNKNOWN);
    },

    /** A batch may have moved the focus and opened something, unless it surely did nothing. */
    afterBatch(state: KeyState, app: string, window: string, steps: string[], answer: AdEnvelope<AdBatchData>): void {
      const { results = [] } = answer.data ?? {};
      const isUnsure = answer.ok
        ? results.some(({ ok, error }) => !ok && error && !isRetrySafe(error))
        : !isRetrySafe(answer.error);
      const hasActed = results.some(({ ok, index }) => ok && steps[index] !== 'wait');
      if (!isUnsure && !hasActed) return;
      const view = viewOf(state, app);
      delete view.focused;
      const record = view.wins.get(window) ?? emptied();
      record.dialog = batchDialog(answer) || isUnsure;
      record.at = Date.now();
      view.wins.set(window, record);
    },

    markDialog(state: KeyState, app: string, window: string): void {
      const view = viewOf(state, app);
      const record = view.wins.get(window) ?? emptied();
      record.dialog = true;
      view.wins.set(window, record);
    },

    /** Runs nothing, and makes nothing. */
    ctxOf(state: KeyState | undefined, app: string, snap?: Snap): RiskCtx {
      const view = state?.views.get(appKey(app));
      const bundle = bundleOf(app);
      const own = snap && sameApp(snap.app, app) ? [...snap.elements.values()] : undefined;
      const isSecure = own?.some(({ secure }) => secure) ?? false;
      const live = [...(view?.wins ?? [])].filter(([id, record]) => !isClosed(id, record));
      const listed = new Set(own);
      const kept = (records: typeof live) =>
        records.flatMap(([, { els }]) => [...els.values()].filter((element) => !listed.has(element)));
      const seen = view
        ? {
            secureInView: live.some(([, { secure }]) => secure) || Boolean(view.rest?.secure) || isSecure,
            dialogOpen: live.some(([, { dialog }]) => dialog) || Boolean(view.rest?.dialog),
            ...('focused' in view && { focused: view.focused }),
          }
        : isSecure && { secureInView: true };
      const here = live.filter(([id]) => id === (snap?.window ?? UNKNOWN));
      return {
        ...seen,
        platform,
        ...(bundle && { bundle }),
        ...(own && { inView: [...own, ...kept(live)], inWindow: [...own, ...kept(here)] }),
      };
    },
  };
}

export type Views = ReturnType<typeof createViews>;
