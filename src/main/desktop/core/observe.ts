/*
 * Reads the interface of an app with the tool's snapshot command and returns it as text, with the
 * ID that later refs are tied to. The options become arguments in planOf, read runs them and
 * settles which window is meant, and observeIn checks the answer, remembers it in the state and
 * has record pass it to the views. A screenshot may be added at the end. Calls to observe fetch
 * the state and wait for the health gate first; observeIn does neither, so its caller must have
 * done both.
 */
import {
  type AdEnvelope,
  type AdSnapshotData,
  type AdWindow,
  adErrorText,
  appKey,
  type CompactSnapshot,
  compactSnapshot,
  type DesktopImage,
  type DesktopObserveOpts,
  type DesktopShotOpts,
  hasDialog,
  parseRef,
  qualifyRef,
  quoted,
  sameApp,
} from '@lumivane/ai/desktop';
import { mt } from '@lumivane/core/i18n';
import type { Context } from './context.ts';
import { type KeyState, sigOf } from './keys.ts';
import { errOf, isTiny } from './lookups.ts';
import { endedErr } from './sessions.ts';
import { allowed, ownedSnap, remember } from './snapshots.ts';
import type { Views } from './views.ts';
import { UNKNOWN } from './views.ts';

/**
 * The image is there only if a screenshot was asked for and succeeded; a failed one leaves a note
 * in the text instead.
 */
export interface Observed {
  text: string;
  snapshotId: string;
  image?: DesktopImage;
}

type Shoot = (
  state: KeyState,
  options: DesktopShotOpts,
  signal?: AbortSignal,
) => Promise<{ text: string } & DesktopImage>;

interface Plan {
  args: string[];
  /** Of the snapshot that is read on below one of its elements. */
  owner?: string;
}

const needApp = () =>
  new Error(mt('要给 app（desktop_apps 里的应用名）', 'app is required (an app name from desktop_apps)'));

function planOf(state: KeyState, { app, window_id, root, skeleton, surface }: DesktopObserveOpts): Plan {
  // A bare ref such as e5 is completed with the latest snapshot of this app, while a ref that
  // names its snapshot keeps it. The app's name, window, surface and skeleton are not sent along,
  // since the qualified ref already says where to read.
  if (root) {
    const ref = parseRef(root);
    if (!ref) throw new Error(mt('root 要写成快照里的编号，比如 e5', 'root must be a ref from the snapshot, e.g. e5'));
    const id = ref.snapshot ?? state.latest.get(appKey(app));
    if (!id)
      throw new Error(
        mt(
          `还没读过 ${quoted(app)} 的界面：先不带 root 调一次 desktop_observe`,
          `${quoted(app)} has not been read yet: call desktop_observe once without root first`,
        ),
      );
    return { args: ['--root', qualifyRef(id, ref.ref)], owner: ownedSnap(state, id, app).app };
  }
  // A surface other than window takes precedence over skeleton: with focused and skeleton both
  // given, only --surface focused is sent.
  const overlay = surface && surface !== 'window' ? ['--surface', surface] : undefined;
  return {
    args: [
      ...['--app', app],
      ...(window_id ? ['--window-id', window_id] : []),
      ...(overlay ?? (skeleton ? ['--skeleton'] : [])),
    ],
  };
}

export function createObserve({ keys, health, lookups, sessions }: Context, views: Views, shoot?: Shoot) {
  /** Windows of a desktop that nobody looks at have no interface to read. */
  async function hiddenWindows(app: string, signal: AbortSignal): Promise<string[]> {
    // A failed listing counts as no hidden windows, so the caller gets the tool's own error and
    // not one about the listing.
    const all = await lookups.windows({ signal }).catch(() => []);
    // Both flags must be exactly false. A window whose entry lacks them is not reported as hidden.
    return all
      .filter((one) => sameApp(one.app_name, app) && !isTiny(one) && one.accessible === false && one.visible === false)
      .map(({ id }) => id);
  }

  async function read(state: KeyState, options: DesktopObserveOpts, signal: AbortSignal) {
    const { app, root, window_id } = options;
    const { args, owner } = planOf(state, options);
    const ask = (more: string[]) =>
      sessions.runIn(state, ['snapshot', ...more, '--compact'], { signal, timeoutMs: 40_000 }) as Promise<
        AdEnvelope<AdSnapshotData>
      >;
    // Only when the caller named neither a root nor a window may the window be chosen here, or an
    // error about it be answered with another attempt or a better explanation.
    const isOwnChoice = !root && !window_id;
    /** Whether the window has the program's focus; undefined when that must be asked. */
    let isFront = isOwnChoice ? true : undefined;
    // Puts the ID right behind the app: --app Paint --skeleton becomes --app Paint --window-id w-1
    // --skeleton. The focus is taken from the list entry at the same time, because the window is
    // no longer the tool's own choice. This counts on args beginning with --app and its value, so
    // it must not be used with a root.
    const withWindow = ({ id, is_focused }: AdWindow) => {
      isFront = Boolean(is_focused);
      return [...args.slice(0, 2), '--window-id', id, ...args.slice(2)];
    };
    // By its name alone the tool could choose a window of ours.
    const own = !root && (await lookups.sharesName(app)) && (await lookups.windowOf(app, window_id, signal));
    // With window_id given, planOf has already placed the ID, and adding it here would send it
    // twice.
    let answer = await ask(own && !window_id ? withWindow(own) : args);
    // The second attempt names one window and is the last: if it is ambiguous as well, its error
    // goes to the caller.
    if (answer.error?.code === 'AMBIGUOUS_TARGET' && isOwnChoice)
      answer = await ask(withWindow(await lookups.windowOf(app, undefined, signal)));
    // A missing window may merely be out of sight. If no hidden one turns up, the tool's error is
    // thrown below.
    if (answer.error?.code === 'WINDOW_NOT_FOUND' && isOwnChoice) {
      const hidden = await hiddenWindows(app, signal);
      if (hidden.length > 0)
        throw new Error(
          mt(
            `${quoted(app)} 的窗口（${hidden.join('、')}）在用户现在看不见的桌面空间里（比如那块屏正全屏放着别的应用），系统不让读它的界面：请用户切到这个窗口，或者把它拖到正在显示的屏幕上，再试`,
            `${quoted(app)} has windows (${hidden.join(', ')}) in a desktop space the user is not looking at (e.g. that screen is showing another app in full screen), and the system does not expose their UI: ask the user to switch to the window or drag it onto a visible screen, then try again`,
          ),
        );
    }
    const { data } = answer;
    // An answer without a snapshot ID counts as failed, since its refs could not be tied to
    // anything.
    if (!answer.ok || !data?.snapshot_id) throw errOf(answer);
    // The name in the answer goes first, then the owner of the root's snapshot, then the name
    // asked for, so observeIn compares against the best one known.
    return { data, id: data.snapshot_id, app: data.app || owner || app, isFront };
  }

  async function record(
    state: KeyState,
    { surface, skeleton, root }: DesktopObserveOpts,
    { data, app, isFront }: Awaited<ReturnType<typeof read>>,
    window: string | undefined,
    { elements: found }: CompactSnapshot,
    signal: AbortSignal,
    asked: Promise<boolean> | undefined,
  ): Promise<void> {
    // Reading below a root or on another surface shows only a part, so it must not pass for a full
    // view of the window.
    const isPartial = Boolean(root || (surface && surface !== 'window'));
    const reading = {
      app,
      window: window ?? UNKNOWN,
      elements: [...found.values()],
      dialog: Boolean(surface && surface !== 'window' && surface !== 'focused') || hasDialog(data.tree ?? {}),
      isFull: !isPartial && !skeleton && data.complete !== false,
    };
    // The focus is looked up only if read left it open, the window is known and the views want it.
    // A question already under way is reused. Otherwise an open focus is recorded as not in front.
    const asks = isFront === undefined && window && views.asksForFront(state, reading);
    const front = asks ? await (asked ?? lookups.isFront(window, app, signal)) : Boolean(isFront);
    views.record(state, { ...reading, isFront: front });
  }

  /** Reads for a state that the caller holds already. */
  async function observeIn(state: KeyState, options: DesktopObserveOpts, caller?: AbortSignal): Promise<Observed> {
    const { app, window_id, root, screenshot } = options;
    if (!appKey(app)) throw needApp();
    // The session can end while the tool runs, so this is checked again after the reading, before
    // anything is remembered.
    if (state.dead) throw endedErr();
    await allowed(lookups, app);
    const signal = sigOf(state, caller);
    // Most readings of a named window need it, and it takes as long as they do.
    const asked = window_id && !root ? lookups.isFront(window_id, app, signal) : undefined;
    const answer = await read(state, options, signal);
    const { data, id } = answer;
    // The name asked for was checked above, but the answer may come from another app, for instance
    // through window_id. It is checked under its real name before any of its content is kept.
    await allowed(lookups, answer.app);
    if (!sameApp(answer.app, app))
      throw new Error(
        mt(
          `读到的是「${answer.app}」的界面，不是「${app}」的（window_id 指到了别的应用？）：app 写「${answer.app}」`,
          `This read "${answer.app}", not "${app}" (does window_id point to another app?): pass app "${answer.app}"`,
        ),
      );
    if (state.dead) throw endedErr();
    const compact = compactSnapshot(data);
    // With a root, planOf leaves out window_id, so the ID given by the caller says nothing about
    // what was read and is not used in its place.
    const window = data.window?.id ?? (root ? undefined : window_id);
    const { elements, shown, bounds } = compact;
    remember(state, id, {
      app: answer.app,
      ...(window && { window }),
      ...(data.window?.title && { title: data.window.title }),
      ...(!root && options.surface && { surface: options.surface }),
      elements,
      shown,
      at: Date.now(),
      ...(bounds.size > 0 && { bounds }),
    });
    await record(state, options, answer, window, compact, signal, asked);
    // With it the list of windows is as new as this reading.
    await asked;
    const observed: Observed = { text: compact.text, snapshotId: id };
    if (!screenshot || !shoot) return observed;
    // The reading has succeeded by now, so a failed picture adds its reason to the text and does
    // not reject the call.
    try {
      const { text, ...image } = await shoot(state, { app: answer.app, window_id: window }, caller);
      return { ...observed, text: `${compact.text}\n${text}`, image };
    } catch (error) {
      const reason = (error as Error).message;
      const note = mt(`（截图没成功：${reason}）`, `(The screenshot failed: ${reason})`);
      return { ...observed, text: `${compact.text}\n${note}` };
    }
  }

  return {
    observeIn,
    async observe(key: string, options: DesktopObserveOpts, signal?: AbortSignal): Promise<Observed> {
      const state = keys.state(key);
      await health.gate();
      return observeIn(state, options, signal);
    },
  };
}

export type Observe = ReturnType<typeof createObserve>;

/**
 * Returns the failure as a note to append, and does not throw. A thrown value that is no Error is
 * worded as an INTERNAL one, so there is a reason in either case.
 */
export const failedReading = (error: unknown): string => {
  const reason = error instanceof Error ? error.message : adErrorText({ code: 'INTERNAL', message: String(error) });
  return mt(`（读新界面没成功：${reason}）`, `(Reading the fresh UI failed: ${reason})`);
};
