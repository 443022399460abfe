import { atom, numbers, onX11, property, request, topWindows, withX11 } from '../x11/index.ts';

/** In pixels: no window of the application has a larger minimum. */
const LEAST = { width: 420, height: 360 };
const [LEAST_SIZE, GRAVITY, STATIC] = [0x10, 0x200, 10];

/**
 * The browser lets no window without a title bar be narrower than 500 pixels. On X11 the window manager can be told better,
 * until the window was maximised or on the full screen.
 */
export async function letBeNarrow(): Promise<void> {
  if (!onX11()) return;
  await withX11(async (x11) => {
    const [name, type] = await Promise.all([atom(x11, 'WM_NORMAL_HINTS'), atom(x11, 'WM_SIZE_HINTS')]);
    const hints = new Array(18).fill(0);
    [hints[0], hints[5], hints[6], hints[17]] = [LEAST_SIZE | GRAVITY, LEAST.width, LEAST.height, STATIC];
    for (const window of await topWindows(x11))
      if (/^crx_\w+\0lumivane\0/.test(String(await property(x11, window, 'WM_CLASS'))))
        x11.tell(request.changeProperty, 0, numbers(window, name, type, 32, hints.length, ...hints));
  });
}
