import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import type { TestContext } from 'vitest';
import { connectX11, extensionOpcode, numbers, pair, property } from '../../packages/runtime/src/x11/index.ts';
import { needPeer } from './peers.ts';
import { createSandbox } from './sandbox.ts';
import { currentScope } from './scope.ts';

/** An X11 desktop with a window manager, for what needs real windows. Start it before the application. */
export async function startDesktop(test: Pick<TestContext, 'skip'>) {
  const [xvfb, openbox] = [needPeer(test, 'Xvfb'), needPeer(test, 'openbox')];
  const { env } = createSandbox();
  const endLater = (child: ChildProcess) => currentScope().resources.defer(() => void child.kill());
  const server = spawn(xvfb, ['-displayfd', '1', '-screen', '0', '1500x1000x24', '-nolisten', 'tcp', '-noreset'], {
    env,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  endLater(server);
  const DISPLAY = `:${Number.parseInt(String(await once(server.stdout, 'data')), 10)}`;
  endLater(spawn(openbox, { env: { ...env, DISPLAY }, stdio: 'ignore' }));
  const x11 = await connectX11(DISPLAY);
  currentScope().resources.defer(x11.end);
  while ((await property(x11, x11.root, '_NET_SUPPORTING_WM_CHECK')).length === 0) await sleep(20);
  const xtest = await extensionOpcode(x11, 'XTEST');
  const fake = (type: number, detail: number, at = 0) =>
    x11.tell(xtest, 2, numbers(type | (detail << 8), 0, x11.root, 0, 0, at, 0, 0));
  const [press, release, motion, getImage] = [4, 5, 6, 73];

  return {
    /** For `startApplication`. */
    env: { DISPLAY, KQ_WINDOW_QUIET: '' },
    windowCount: async () => (await property(x11, x11.root, '_NET_CLIENT_LIST')).length / 4,
    /** Four bytes a pixel: blue, green, red and one unused. */
    pixels: async (x: number, y: number, size = 1) =>
      (await x11.ask(getImage, 2, numbers(x11.root, pair(x, y), pair(size, size), -1))).subarray(32),
    point: (x: number, y: number) => fake(motion, 0, pair(x, y)),
    /** Buttons 4 and 5 turn the wheel. */
    click(button = 1): void {
      fake(press, button);
      fake(release, button);
    },
  };
}

export type Desktop = Awaited<ReturnType<typeof startDesktop>>;
