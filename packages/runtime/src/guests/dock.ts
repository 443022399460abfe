// On X11 a guest's own window lies over its place in ours. It takes no input: that stays with our page.
import { randomBytes } from 'node:crypto';
import type { AppWindow } from '../types.ts';
import type { OwnWindow } from '../windows/index.ts';
import {
  atom,
  connectX11,
  extensionOpcode,
  findWindow,
  numbers,
  pair,
  property,
  relativesOf,
  request,
  shadowOf,
  sizeOf,
  topWindows,
  withdraw,
} from '../x11/index.ts';
import { until } from './launch.ts';
import type { GuestPlace } from './types.ts';

/** What the browser draws around a page, in pixels of the screen. */
export interface Insets {
  side: number;
  top: number;
}

export interface DockedWindow {
  size(): Promise<{ width: number; height: number }>;
  /** Of the page alone, in pixels of the screen: the holder cuts the frame off. */
  resize(width: number, height: number, insets: Insets): void;
  showAt(window: AppWindow, place: GuestPlace): Promise<void>;
  takeOut(): Promise<void>;
  /** A page in a window that counts as minimised stops drawing. */
  setMinimised(on: boolean): void;
  dispose(): void;
}

/** Milliseconds; a page that finds no window to dock in is shown as a picture. */
const HOST_PATIENCE = 5000;

export type Dock = Awaited<ReturnType<typeof openDock>>;

export const insetsOf = (outer: { width: number; height: number }, width: number, height: number): Insets => {
  const side = Math.max(0, Math.round((outer.width - width) / 2));
  return { side, top: Math.max(0, Math.round(outer.height - height) - side) };
};

export async function openDock() {
  const x11 = await connectX11();
  const windowClass = `lumivane-guest-${randomBytes(4).toString('hex')}`;
  const [shape, state, hidden, clipboard] = await Promise.all([
    extensionOpcode(x11, 'SHAPE'),
    atom(x11, '_NET_WM_STATE'),
    atom(x11, '_NET_WM_STATE_HIDDEN'),
    atom(x11, 'CLIPBOARD'),
  ]);
  const tell = (opcode: number, ...values: number[]) => x11.tell(opcode, 0, numbers(...values));
  const [position, size] = [0b11, 0b1100];

  const hosts = new WeakMap<AppWindow, Promise<number>>();
  /** The page and the desktop share no other name for a window than its title; the mark in it can't be seen. */
  async function findHost(window: AppWindow): Promise<number> {
    const page = await (window as OwnWindow).page;
    const mark = Array.from(randomBytes(24), (byte) => (byte & 1 ? '\u200b' : '\u2060')).join('');
    try {
      const find = async () => {
        await page.evaluate(`if (!document.title.endsWith('${mark}')) document.title += '${mark}'`);
        return findWindow(x11, mark);
      };
      return await until('the window on the desktop', find, HOST_PATIENCE);
    } catch (error) {
      hosts.delete(window);
      throw error;
    } finally {
      await page.evaluate(`document.title = document.title.replace('${mark}', '')`).catch(() => {});
    }
  }

  async function ownWindows(role: string): Promise<number[]> {
    const isOwn = async (window: number) =>
      (await property(x11, window, 'WM_CLASS')).includes(windowClass) &&
      String(await property(x11, window, 'WM_WINDOW_ROLE')) === role;
    const all = await topWindows(x11);
    const own = await Promise.all(all.map(isOwn));
    return all.filter((_, at) => own[at]);
  }

  let latest = 0;
  /** Makes a window of this role by `create`, and takes it off the desktop. One at a time. */
  async function take(role: 'pop-up' | 'browser', create: () => Promise<unknown>): Promise<DockedWindow> {
    await create();
    // A page's own popup may stand there too; numbers rise, and ours is the latest.
    const window = await until('a guest’s window', async () => Math.max(0, ...(await ownWindows(role))));
    latest = window;
    const holder = x11.newId();
    const [inputOutput, overrideRedirect, inputShape] = [1, 0x200, 2];
    tell(request.createWindow, holder, x11.root, 0, pair(1, 1), pair(0, inputOutput), 0, overrideRedirect, 1);
    x11.tell(shape, 1, numbers(inputShape << 8, holder, 0));
    await until('the window manager to let go', async () => {
      withdraw(x11, window);
      return (await relativesOf(x11, window)).parent === x11.root;
    });
    tell(request.reparentWindow, window, holder, 0);
    tell(request.mapWindow, window);

    let parent = x11.root;
    return {
      size: () => sizeOf(x11, window),
      resize(width, height, { side, top }) {
        tell(request.configureWindow, holder, size, width, height);
        tell(request.configureWindow, window, position | size, -side, -top, width + 2 * side, height + top + side);
      },
      async showAt(host, { x, y, scale, viewport }) {
        if (!hosts.has(host)) hosts.set(host, findHost(host));
        const outer = await hosts.get(host)!;
        const [page, shadow] = [await sizeOf(x11, outer), await shadowOf(x11, outer)];
        page.width -= shadow.left + shadow.right;
        page.height -= shadow.top + shadow.bottom;
        const { side, top } = insetsOf(page, viewport.width * scale, viewport.height * scale);
        const corner = [shadow.left + side + Math.round(x * scale), shadow.top + top + Math.round(y * scale)] as const;
        if (parent !== outer) tell(request.reparentWindow, holder, outer, pair(...corner));
        parent = outer;
        const [stacking, above] = [0x40, 0];
        tell(request.configureWindow, holder, position | stacking, ...corner, above);
        tell(request.mapWindow, holder);
      },
      async takeOut() {
        if (parent === x11.root) return;
        parent = x11.root;
        tell(request.unmapWindow, holder);
        tell(request.reparentWindow, holder, x11.root, 0);
        await sizeOf(x11, holder);
      },
      setMinimised(on) {
        const [atomType, bits] = [4, 32];
        tell(request.changeProperty, window, state, atomType, bits, ...(on ? [1, hidden] : [0]));
      },
      dispose() {
        // The browser may not have destroyed its window yet, and must be the one to do it.
        tell(request.unmapWindow, window);
        tell(request.reparentWindow, window, x11.root, 0);
        tell(request.destroyWindow, holder);
      },
    };
  }

  let last: Promise<unknown> = Promise.resolve();
  return {
    windowClass,
    /** On X11 what was copied goes with the program that holds it. */
    async holdsClipboard(): Promise<boolean> {
      const owner = await x11.ask(request.getSelectionOwner, 0, numbers(clipboard));
      return x11.areOfOne(owner.readUInt32LE(8), latest);
    },
    end: x11.end,
    take(...given: Parameters<typeof take>): Promise<DockedWindow> {
      const taken = last.then(() => take(...given));
      last = taken.catch(() => {});
      return taken;
    },
  };
}
