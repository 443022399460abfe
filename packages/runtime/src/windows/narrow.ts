import { atom, numbers, onX11, property, request, topWindows, withX11 } from '../x11/index.ts';

/** In pixels: no window of the application has a larger minimum. */
const LEAST = { width: 420, height: 360 };
/** Where they stand in a window's hints. */
const [LEAST_WIDTH, LEAST_HEIGHT] = [20, 24];

/**
 * The browser lets no window without a title bar be narrower than 500 pixels. On X11 the window manager can be told better,
 * until the window was maximised or on the full screen.
 */
export async function letBeNarrow(): Promise<void> {
  if (!onX11()) return;
  await withX11(async (x11) => {
    const [name, type] = await Promise.all([atom(x11, 'WM_NORMAL_HINTS'), atom(x11, 'WM_SIZE_HINTS')]);
    for (const window of await topWindows(x11)) {
      if (!String(await property(x11, window, 'WM_CLASS')).endsWith('\0lumivane\0')) continue;
      const hints = await property(x11, window, 'WM_NORMAL_HINTS');
      if (hints.length < LEAST_HEIGHT + 4 || hints.readUInt32LE(LEAST_WIDTH) <= LEAST.width) continue;
      hints.writeUInt32LE(LEAST.width, LEAST_WIDTH);
      hints.writeUInt32LE(LEAST.height, LEAST_HEIGHT);
      x11.tell(request.changeProperty, 0, Buffer.concat([numbers(window, name, type, 32, hints.length / 4), hints]));
    }
  });
}
