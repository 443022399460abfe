/*
 * Reports on the desktop tool, lists and launches applications, and applies changed settings. A
 * full status asks the tool for its version and then for its permissions and keeps the result in
 * `last`, from which the quick status answers without running those commands again; the screen and
 * the settings are added fresh each time. Application requests pass the health gate first, and
 * launching also checks the requested program before it starts and the reported one afterwards.
 * Changes that others should hear of go out through `notices`.
 */
import {
  type AdApp,
  type AdDisplay,
  type AdPermissions,
  type AdWindow,
  appBlocked,
  normalizeDesktopSettings,
  quoted,
  sameApp,
} from '@lumivane/ai/desktop';
import type {
  DesktopRequests,
  DesktopSettings,
  DesktopStatus,
  PermState,
  WorkScreenStatus,
} from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';
import { liesIn } from '../rects.ts';
import type { Context } from './context.ts';
import { uiError } from './health.ts';
import { sigOf } from './keys.ts';
import { errOf, isTiny } from './lookups.ts';
import { allowed } from './snapshots.ts';
import { askStreamer, findMacApp } from './system.ts';

const MOST_WINDOWS = 10;
const NO_SCREEN: WorkScreenStatus = { supported: false, open: false, windows: [] };
const PLATFORMS: Record<string, DesktopStatus['platform']> = { darwin: 'mac', win32: 'windows' };
const STATES: PermState[] = ['granted', 'denied', 'not_required'];

type ScreenLive = 'granted' | 'denied' | 'unknown';

const unreadable = ({ accessible }: AdWindow) =>
  accessible === false ? mt(' [读不到界面，只能截图]', ' [no UI tree; screenshots only]') : '';

export function createStatus(context: Context) {
  const { deps, paths, settings, platform, keys, notices, host, health, lookups, sessions, place, lease } = context;
  const isMac = platform === 'darwin';
  let last: Omit<DesktopStatus, 'screen' | 'settings'> | undefined;
  let screenLive: ScreenLive = 'unknown';
  // Until `setLiveWanted` supplies a test, nobody is taken to be watching, and a status does not
  // start the live check.
  let isWatched = () => false;
  let screenHint: boolean | undefined;

  const screenOf = () => place.screen.status().catch(() => NO_SCREEN);
  const system = PLATFORMS[platform] ?? 'other';

  const whole = (known: NonNullable<typeof last>, screen: WorkScreenStatus): DesktopStatus => ({
    ...known,
    ...(isMac && paths().screen && { screenLive }),
    screen,
    settings: settings(),
  });

  async function checkScreenLive(): Promise<'granted' | 'denied' | null> {
    const answer = isMac ? await askStreamer(paths(), '--check', 3000) : null;
    // No answer leaves the stored state as it was: a check that could not be made is no denial.
    if (answer) setScreenLive(answer);
    return answer;
  }

  function setScreenLive(state: ScreenLive): void {
    // Listeners hear only of real changes, so repeated checks with the same result cause no
    // further notices.
    if (state === screenLive) return;
    screenLive = state;
    notices.changed();
  }

  async function status(): Promise<DesktopStatus> {
    const screen = await screenOf();
    screenHint = screen.supported;
    const known = { platform: system, ...(health.state() && { health: health.state() }) };
    // Each early return also stores its result in `last`, so that a quick status later shows the
    // same error and not an older success.
    if (!paths().bin) {
      last = { platform: system, available: false, error: tx('找不到电脑操作组件（agent-desktop）') };
      return { ...last, screen, settings: settings() };
    }
    const version = await host.run(['version'], { timeoutMs: 10_000 });
    if (!version.ok) {
      last = { ...known, available: false, error: uiError(version.error) };
      return { ...last, screen, settings: settings() };
    }
    const report = await host.freshRun(['permissions'], 15_000);
    const { accessibility, screen_recording: recording } = Object(report.data) as AdPermissions;
    // A state outside the known list, or none at all, becomes `unknown`, so that the page never
    // gets a word it can't show.
    const read = (entry?: { state?: PermState }) => STATES.find((state) => state === entry?.state) ?? 'unknown';
    const { version: number } = Object(version.data) as { version?: string };
    last = {
      ...known,
      available: true,
      ...(number && { version: number }),
      ...(report.ok
        ? { permissions: { accessibility: read(accessibility), screenRecording: read(recording) } }
        : { error: uiError(report.error) }),
    };
    // A grant is not checked again here, and the check can take up to three seconds, so it runs
    // only while somebody wants the answer.
    if (screenLive !== 'granted' && isWatched()) await checkScreenLive();
    return whole(last, screen);
  }

  const isVisible = (window: AdWindow) => window.visible !== false && !isTiny(window);

  function placeOf({ bounds = { x: 0, y: 0, width: 0, height: 0 } }: AdWindow, displays: AdDisplay[]): string {
    // The index is the same one that `displayLine` prints, so the model can match a window with
    // its screen. -1 means that it lies on none of them.
    const index = displays.findIndex((display) => liesIn(display.bounds, bounds));
    return index < 0 ? mt('屏幕外', 'off screen') : `${lookups.displayName(displays[index]!)} ${index}`;
  }

  function appLines(app: AdApp, all: AdWindow[], displays: AdDisplay[]): string[] {
    const { name, pid, bundle_id: bundle, presentation } = app;
    // A window that tells its pid is matched by that alone, which keeps two programs of the same
    // name apart. The name decides only when there is no pid.
    const own = all.filter((window) => (window.pid ? window.pid === pid : sameApp(window.app_name, name)));
    // Background and blocked programs are left out. One of unknown presentation needs a window to
    // be listed, while one with a known presentation appears even without any.
    if (presentation === 'background' || appBlocked(name, bundle) || (!presentation && own.length === 0)) return [];
    const id = bundle ? mt(`（${bundle}）`, ` (${bundle})`) : '';
    // With 13 windows, ten are listed and the last line says that 3 more exist. With ten or fewer
    // this is zero or negative, and the line is left out.
    const more = own.length - MOST_WINDOWS;
    return [
      `- ${name}${id}`,
      ...(own.length === 0 ? [mt('  （没有打开的窗口）', '  (no open window)')] : []),
      ...own.slice(0, MOST_WINDOWS).map((window) => {
        const { width = 0, height = 0 } = window.bounds ?? {};
        const size = `${Math.round(width)}×${Math.round(height)}`;
        const front = window.is_focused ? mt(' [最前面]', ' [in front]') : '';
        return `  ${window.id} ${quoted(window.title ?? '')} · ${placeOf(window, displays)} · ${size}${front}${unreadable(window)}`;
      }),
      ...(more > 0 ? [mt(`  …还有 ${more} 个窗口`, `  … ${more} more windows`)] : []),
    ];
  }

  function displayLine(display: AdDisplay, index: number): string {
    const { x, y, width, height } = display.bounds;
    const scale = (display.scale ?? 1) > 1 ? ` @${display.scale}x` : '';
    const corner = mt('左上角', 'top-left');
    return `${index}. ${lookups.displayName(display)} ${display.id} · ${width}×${height}${scale} · ${corner} (${x}, ${y})`;
  }

  async function apps(key: string): Promise<string> {
    const state = keys.state(key);
    await health.gate();
    const session = await sessions.sessionOf(state);
    const options = { signal: sigOf(state), ...(session && { session }) };
    const [list, windows, displays] = await Promise.all([
      host.run(['list-apps'], { ...options, timeoutMs: 15_000 }),
      lookups.windows(options),
      lookups.displays(options).catch(() => []),
    ]);
    if (!list.ok) throw errOf(list);
    const { apps: running = [] } = Object(list.data) as { apps?: AdApp[] };
    const own = await lookups.ownProcesses();
    // A program without a pid can't be compared with our own processes, so it stays in the list.
    const shown = running.filter(({ pid }) => pid === undefined || !own.includes(pid));
    const lines = shown.flatMap((app) => appLines(app, windows.filter(isVisible), displays));
    return [
      mt('正在运行的应用和窗口：', 'Running apps and their windows:'),
      ...(lines.length > 0 ? lines : [mt('（没有）', '(none)')]),
      mt(
        '屏幕（序号给 desktop_screenshot 的 screen 用）：',
        'Screens (the index is what desktop_screenshot takes as screen):',
      ),
      ...displays.map(displayLine),
    ].join('\n');
  }

  /** A program that runs with several windows can't be brought forward by its name alone. */
  async function runningWindows(app: string): Promise<string | undefined> {
    // If the windows can't be read, or none is left, the result is undefined and `launch` reports
    // the tool's own error.
    const found = (await lookups.windows({ timeoutMs: 15_000 }).catch(() => [])).filter(
      (window) => sameApp(window.app_name, app) && !isTiny(window),
    );
    if (!found[0]) return undefined;
    // Checked before any title is put into the answer, because titles are content of that program.
    await allowed(lookups, found[0].app_name, found[0].pid);
    const lines = found
      .slice(0, MOST_WINDOWS)
      .map((window) => `  ${window.id} ${quoted(window.title ?? '')}${unreadable(window)}`);
    const head = mt(
      `${quoted(app)} 已经在运行，开着 ${found.length} 个窗口（用 window_id 指定）：`,
      `${quoted(app)} is already running with ${found.length} windows (pick one with window_id):`,
    );
    return [head, ...lines].join('\n');
  }

  async function launch(key: string, app: string, signal?: AbortSignal): Promise<string> {
    const state = keys.state(key);
    await health.gate();
    await allowed(lookups, app);
    const start = (name: string) =>
      sessions.runIn(state, ['launch', name], { signal: sigOf(state, signal), timeoutMs: 40_000 });
    let answer = await start(app);
    // On a Mac the name may differ from that of the application's file, so the file is looked up
    // and tried once. It is a new name and has to pass the permission test again.
    if (isMac && answer.error?.code === 'APP_NOT_FOUND') {
      const file = await findMacApp(app);
      if (file && file !== app) {
        await allowed(lookups, file);
        answer = await start(file);
      }
    }
    // Several running windows are no failure for the model: it gets their ids and can choose. Only
    // if none can be listed does the error below apply.
    const windows = answer.error?.code === 'AMBIGUOUS_TARGET' ? await runningWindows(app) : undefined;
    if (windows) return windows;
    if (!answer.ok) throw errOf(answer);
    type Launched = { app?: string; pid?: number; window?: { id: string; title?: string } };
    const { app: name = app, pid, window } = Object(answer.data) as Launched;
    // What the tool reports may have another name than what was asked for, so name and pid are
    // tested before anything about its window is told.
    await allowed(lookups, name, pid);
    const id = pid ?? '?';
    if (!window)
      return mt(
        `${quoted(name)} 在运行（pid ${id}），还没有窗口：过一会儿用 desktop_apps 看`,
        `${quoted(name)} is running (pid ${id}) but has no window yet: check again with desktop_apps in a moment`,
      );
    const shown = `${window.id} ${quoted(window.title ?? '')}`;
    return mt(
      `${quoted(name)} 在运行（pid ${id}），窗口 ${shown}`,
      `${quoted(name)} is running (pid ${id}), window ${shown}`,
    );
  }

  /** Draws or removes the pointers of the sessions that are open now. */
  function switchCursors(on: boolean): void {
    for (const state of keys.all())
      void state.session
        ?.then(async (session) => {
          if (!session) return;
          if (on) {
            // Noted before drawing, so that a command sent meanwhile does not take the pointer for
            // an outdated one and draw it too.
            state.cursorEpoch = host.epoch();
            await sessions.cursorOn(session);
          } else await host.run(['cursor-overlay', 'disable'], { session, timeoutMs: 10_000 });
        })
        .catch(() => {});
  }

  async function setSettings(
    change: NonNullable<Parameters<DesktopRequests['desktop:set']>[0]>,
  ): Promise<DesktopSettings> {
    const before = settings();
    // The screen's settings are merged separately: a change of one of them would otherwise drop
    // the others. Without `change.screen` they stay as they were.
    const after = normalizeDesktopSettings({
      ...before,
      ...change,
      screen: { ...before.screen, ...Object(change.screen) },
    });
    deps.saveSettings(after);
    if (after.cursor !== before.cursor) switchCursors(after.cursor);
    // Only the switch from on to off takes the mouse back and closes a busy work screen. The
    // closing runs on in the background, so the settings are returned without waiting for it.
    if (before.enabled && !after.enabled) {
      lease.endLease();
      if (place.screen.busy()) void place.screen.close().catch(() => {});
    }
    notices.changed();
    return after;
  }

  return {
    status,
    apps,
    launch,
    setSettings,
    setScreenLive,
    checkScreenLive,
    lastPermissions: () => last?.permissions,
    screenLive: () => screenLive,
    setLiveWanted(wanted: () => boolean): void {
      isWatched = wanted;
    },
    // Before the first status there is no real answer, so a Mac with the helper present counts as
    // likely. The first status replaces this guess.
    screenLikely: (): boolean => screenHint ?? (isMac && paths().helper !== null),

    async quickStatus(): Promise<DesktopStatus> {
      // Before any full status, having the component on disk is enough to count as available. The
      // health state is added anew, since it may have changed since `last` was stored.
      const known = last ?? { platform: system, available: paths().bin !== null };
      return whole({ ...known, ...(health.state() && { health: health.state() }) }, await screenOf());
    },
    async health(): Promise<DesktopStatus> {
      if (paths().bin) await health.checkHealth();
      return status();
    },
    async checkApp(app: string, pid?: number): Promise<void> {
      await health.gate();
      await allowed(lookups, app, pid);
    },
    async appOfWindow(_key: string, id: string): Promise<string | null> {
      // A failed reading gives null, the same as an unknown window, so a caller can't tell the two
      // apart.
      const windows = await lookups.windows().catch(() => []);
      return windows.find((window) => window.id === id)?.app_name ?? null;
    },
  };
}

export type Status = ReturnType<typeof createStatus>;
