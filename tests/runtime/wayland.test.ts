/*
 * Shows the application's windows on sway, without a screen and without X11, and asks sway which
 * of them can be seen. `startSway` has to come before the application, since it sets the
 * environment in which the browser starts. The test then compares sway's view with what the pages
 * say of their own width.
 */
import { execFile, spawn } from 'node:child_process';
import { existsSync, mkdirSync } from 'node:fs';
import { promisify } from 'node:util';
import { openWindow, windowClass } from '@lumivane/runtime';
import { expect, it, onTestFinished, type TestContext, vi } from 'vitest';
import { needPeer } from '../harness/peers.ts';
import { inPage, loaded, startSmallApplication } from '../harness/runtime.ts';
import { createSandbox } from '../harness/sandbox.ts';

/** A desktop without X11, begun from a text terminal, which therefore belongs to no graphical session. */
async function startSway(test: TestContext) {
  const sway = needPeer(test, 'sway');
  const sandbox = createSandbox();
  const runtime = sandbox.path('runtime');
  // The runtime folder has to belong to its user alone.
  mkdirSync(runtime, { mode: 0o700 });
  sandbox.write({ config: 'xwayland disable\n' });
  const session = { XDG_RUNTIME_DIR: runtime, SWAYSOCK: sandbox.path('runtime/sway.sock'), XDG_SESSION_TYPE: 'tty' };
  // Sway draws into memory, needs no input device and renders without a graphics card. These
  // values go to sway alone, while those of `session` also go to `swaymsg` and the application.
  const screen = { WLR_BACKENDS: 'headless', WLR_LIBINPUT_NO_DEVICES: '1', WLR_RENDERER: 'pixman' };
  const env = { ...sandbox.env, ...session };
  // It refuses root, who is nobody special in a namespace of users.
  const asUser = process.getuid?.() === 0 ? ['unshare', '--user', '--map-user=1000', '--map-group=1000'] : [];
  // For root this becomes `unshare --user --map-user=1000 --map-group=1000` followed by sway and
  // its config, for others just sway and its config.
  const [program, ...args] = [...asUser, sway, '--config', sandbox.path('config')];
  const desktop = spawn(program!, args, { env: { ...env, ...screen }, stdio: 'ignore' });
  onTestFinished(() => {
    desktop.kill();
    vi.unstubAllEnvs();
  });
  // Windows connect to the first socket, `swaymsg` to the second, so both have to exist.
  await expect.poll(() => [`${runtime}/wayland-1`, session.SWAYSOCK].every(existsSync)).toBe(true);
  // `undefined` removes `DISPLAY`, so that no X server of the machine can step in.
  const given = { ...session, WAYLAND_DISPLAY: 'wayland-1', DISPLAY: undefined, KQ_WINDOW_QUIET: '' };
  for (const [name, value] of Object.entries(given)) vi.stubEnv(name, value);
  return {
    /** The windows that stand on the screen, by their titles or by what the desktop calls them. */
    async visible(by: 'name' | 'app_id' = 'name'): Promise<string[]> {
      const { stdout } = await promisify(execFile)('swaymsg', ['-t', 'get_tree', '--raw'], { env });
      const names: string[] = [];
      // The reviver serves as a walk through the tree: `JSON.parse` calls it for each value, and
      // it gives each back unchanged. An entry with a pid is a window, while the containers around
      // it have none. `null` also comes by, hence `value?.`.
      JSON.parse(stdout, (_, value) => {
        if (value?.pid && value.visible) names.push(value[by]);
        return value;
      });
      return names;
    },
  };
}

it('has windows on a desktop that knows Wayland only, and takes them out of sight where nothing is minimised', async (test) => {
  const desktop = await startSway(test);
  await startSmallApplication('');
  const window = openWindow({ address: '/index.html' });
  await loaded(window);
  await expect.poll(() => desktop.visible()).toEqual(['Small']);
  expect(await desktop.visible('app_id')).toEqual([windowClass]);
  await window.hide();
  await expect.poll(() => desktop.visible()).toEqual([]);
  // Out of sight, the page still has to run and answer.
  expect(await inPage(window, 'document.title')).toBe('Small');
  await window.show();
  await expect.poll(() => desktop.visible()).toEqual(['Small']);

  // Side by side, neither may reach beyond its half of the screen.
  const widthOf = (shown: typeof window) => inPage<number>(shown, 'innerWidth');
  await expect.poll(() => widthOf(window)).toBeGreaterThan(1200);
  // The full width is the measure: if it were 1280, a second window would have to bring the first
  // below 768.
  const whole = await widthOf(window);
  openWindow({ address: '/index.html' });
  await expect.poll(() => widthOf(window)).toBeLessThan(whole * 0.6);
  await window.setBounds({ width: whole });
  // The page waits 300 ms before it measures, so that a window which did grow would be caught.
  expect(await inPage(window, 'new Promise((resolve) => setTimeout(() => resolve(innerWidth), 300))')).toBeLessThan(
    whole * 0.6,
  );
});
