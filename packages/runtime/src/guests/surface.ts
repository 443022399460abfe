/*
 * Puts each guest's page into a window, and brings its pixels out as single captures, as a stream
 * or by docking that window. `createHousing` makes the windows and measures the border around a
 * page. `createSurface` takes the promise of such a window, so its methods can be called before
 * the window exists. Both work with a `frame` of insets and scale. A window is minimised unless
 * somebody keeps it awake.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { evaluate, type Fields, type Helper, type Instance } from '../browser/index.ts';
import { type Dock, type DockedWindow, type Insets, insetsOf } from './dock.ts';
import { until } from './launch.ts';
import { createStream } from './stream.ts';
import type { Guest } from './types.ts';

export interface Housing {
  tabId: number;
  windowId: number;
  docked?: DockedWindow;
}

const USUAL_SIZE = { width: 1280, height: 800 };

/** A page that is loading or shows a dialog answers late. */
const briefly = (order: Promise<unknown>) => Promise.race([order.catch(() => {}), sleep(100)]);

/** Gives every guest a window of its own: a tab behind another would not paint. */
export function createHousing(browser: Instance, helper: Helper, dock?: Dock) {
  const frame = { insets: { side: 0, top: 0 } as Insets, scale: 1 };

  // With a dock the window starts minimised, and `dock.take` runs the creation itself. Its result
  // is the docked window, so the ids are caught on the way.
  async function create(what: Fields, role: 'pop-up' | 'browser' = 'pop-up'): Promise<Housing> {
    const wanted = { type: role === 'pop-up' ? 'popup' : 'normal', ...(dock ? { state: 'minimized' } : USUAL_SIZE) };
    const made = `chrome.windows.create(${JSON.stringify({ ...wanted, ...what })})`;
    const run = () => helper.evaluate(`${made}.then(({ id, tabs }) => ({ windowId: id, tabId: tabs[0].id }))`);
    if (!dock) return (await run()) as Housing;
    let ids: unknown;
    const docked = await dock.take(role, async () => (ids = await run()));
    return { ...(ids as Housing), docked };
  }

  return {
    frame,
    create,

    /** Moves a page that another one opened. It has no tab until it runs. */
    async adopt(targetId: string): Promise<Housing> {
      // While the page has no tab, the lookup fails and gives 0 in place of an error, so that
      // `until` can go on asking.
      const find = `chrome.debugger.getTargets().then((all) => all.find(({ id }) => id === '${targetId}')?.tabId)`;
      const inWindow = `${find}.then((id) => chrome.tabs.get(id)).then(({ id }) => id, () => 0)`;
      return create({ tabId: await until('a popup’s tab', () => helper.evaluate(inWindow)) });
    },

    /** Finds out on a blank page what the browser draws around one. */
    async measure(docked: DockedWindow, session: string): Promise<void> {
      docked.setMinimised(false);
      // The odd size tells when the resize has arrived. At a scale of 1.5 an outer width of 601
      // gives 901.5, which is within 3 of 901.
      docked.resize(901, 701, { side: 0, top: 0 });
      const sizes = '({ outer: outerWidth, width: innerWidth, height: innerHeight, scale: devicePixelRatio })';
      const { width, height, scale } = await until('a guest’s size', async () => {
        const seen = await evaluate(browser, session, sizes);
        const outer = seen.outer * seen.scale;
        return Math.abs(outer - 901) < 3 && seen.outer - seen.width < 80 && seen.width <= seen.outer && seen;
      });
      // The object is filled in place, so whoever already holds `frame` sees the measured values.
      Object.assign(frame, { scale, insets: insetsOf(await docked.size(), width * scale, height * scale) });
    },
  };
}

/** The ways in which a guest's pixels get out. */
export function createSurface(
  browser: Instance,
  send: Guest['send'],
  housed: Promise<Housing>,
  frame: { insets: Insets; scale: number },
) {
  let keepers = 0;
  let awake: Promise<unknown> = Promise.resolve();
  let isDense = false;

  async function setAwake(on: boolean): Promise<void> {
    const { windowId, docked } = await housed;
    if (docked) docked.setMinimised(!on);
    else
      await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: on ? 'normal' : 'minimized' } });
    await briefly(send('Emulation.setFocusEmulationEnabled', { enabled: on }));
  }
  // Changes run one after another, and each reads `keepers` only when its turn comes, so a quick
  // release and retake ends in the right state. The catch keeps one failure from blocking the
  // later ones.
  const settle = () => (awake = awake.then(() => setAwake(keepers > 0)).catch(() => {}));

  const screenshot = async (format: string, quality?: number) =>
    (await send('Page.captureScreenshot', { format, quality, optimizeForSpeed: true })).data as Buffer;

  const { stream, hearFrame } = createStream({ send, isDense: () => isDense, screenshot });

  const surface: Pick<Guest, 'keepAwake' | 'capture' | 'resize' | 'stream' | 'dock'> = {
    async keepAwake() {
      // The first keeper wakes the window; others wait for the change that is already under way.
      await (keepers++ === 0 ? settle() : awake);
      const release = new DisposableStack();
      release.defer(() => --keepers === 0 && void settle());
      return release;
    },

    async capture(format = 'png', quality) {
      using _ = await surface.keepAwake();
      // Without the `await` here, `_` would be released before the picture is taken, and the
      // window could be minimised.
      return await screenshot(format, quality);
    },

    async resize({ width, height, scale, fullScreen }) {
      const { docked, windowId } = await housed;
      if (docked) {
        // The window is sized in device pixels, at least 1. A width of 400 at scale 2 becomes 800;
        // where the window itself draws at scale 1, the result is 2.
        const pixels = (length: number) => Math.max(1, Math.round(length * scale));
        docked.resize(pixels(width), pixels(height), fullScreen ? { side: 0, top: 0 } : frame.insets);
        return scale / frame.scale;
      }
      // Set only for a window that is not docked, so the stream of a docked one takes no sharp
      // pictures.
      isDense = scale > 1;
      const size = { width: Math.round(width), height: Math.round(height) };
      // A new document is drawn at its window's size, whatever is emulated.
      await browser.send('Browser.setContentsSize', { windowId, ...size }).catch(() => {});
      await briefly(send('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: scale, mobile: false }));
      return 1;
    },

    stream,

    async dock(at) {
      const { docked } = await housed;
      await (at ? docked?.showAt(at.window, at.place) : docked?.takeOut());
    },
  };
  // Once housed, the window goes to sleep, unless a keeper has come before.
  housed.then(settle, () => {});
  return { surface, hearFrame };
}
