/*
 * Opens a banner above a window on a desktop started for this test, where the pointer, the pixels
 * and the number of windows can be read from outside. The banner is checked for its place, colour,
 * click and move, and then for two ways of closing. `closed` tells these apart: it stays silent
 * when the program closes the banner, and is called once when the button in the frame does.
 */
import { allWindows, cursorPoint, displays, openBanner, openWindow, quit } from '@lumivane/runtime';
import { expect, it, vi } from 'vitest';
import { startDesktop } from '../harness/desktop.ts';
import { loaded, startSmallApplication } from '../harness/runtime.ts';

it('keeps a small window above all others, which hears its button and leaves nothing behind', {
  timeout: 60_000,
}, async (test) => {
  const desktop = await startDesktop(test);
  // Set before the application starts, so that its browser opens on this desktop.
  for (const [name, value] of Object.entries(desktop.env)) vi.stubEnv(name, value);
  await startSmallApplication('');
  const window = openWindow({ address: '/index.html', bounds: { x: 0, y: 0, width: 1500, height: 900 } });
  await loaded(window);
  const [screen] = await displays();
  expect(screen).toMatchObject({ isPrimary: true, scale: 1, bounds: { x: 0, y: 0, width: 1500, height: 1000 } });
  desktop.point(321, 123);
  expect(await cursorPoint()).toEqual({ x: 321, y: 123 });

  const tell = vi.fn();
  const closed = vi.fn();
  const html = `<body style="margin:0;background:#f00" onclick="tell('pressed')">`;
  // Puts the banner against the right edge: with a width of 330, x is 1170.
  const place = async ({ width }: { width: number }) => ({ x: 1500 - width, y: 0 });
  const open = () => openBanner({ html, width: 330, height: 64, place, tell, closed });
  const banner = await open();
  expect(allWindows()).toEqual([window]);
  // The window behind takes the focus, and the banner still has to be on top when its pixel is
  // read.
  await window.focus();
  const { x, width, height } = await banner.bounds();
  expect(x + width).toBe(1500);
  // The banner stands at y 0, so its height is also its lower edge on the screen.
  const at = [x + width / 2, height - 30] as const;
  // The page is red, and the bytes of a pixel come as blue, green, red.
  await expect.poll(async () => [...(await desktop.pixels(...at)).subarray(0, 3)]).toEqual([0, 0, 255]);
  desktop.point(...at);
  desktop.click();
  await expect.poll(() => tell.mock.calls).toEqual([['pressed']]);
  await banner.move({ x: 100, y: 200 });
  await expect.poll(async () => (await banner.bounds()).x).toBe(100);
  await banner.close();
  await expect.poll(desktop.windowCount).toBe(1);
  expect(closed).not.toHaveBeenCalled();

  // The browser's own button in its frame.
  const second = await open();
  const frame = await second.bounds();
  desktop.point(frame.x + frame.width - 20, frame.y + 17);
  // `waitFor` repeats the click until `closed` was called, in case the button does not react at
  // once.
  await vi.waitFor(() => {
    desktop.click();
    expect(closed).toHaveBeenCalledOnce();
  });
  await expect.poll(desktop.windowCount).toBe(1);

  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never);
  quit();
  await vi.waitFor(() => expect(exit).toHaveBeenCalledWith(0), 10_000);
});
