import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { TestContext } from 'vitest';
import { connectX11, extensionOpcode, numbers, pair, property } from '../../packages/runtime/src/x11/index.ts';
import { needPeer } from './peers.ts';
import { createSandbox, type Sandbox } from './sandbox.ts';
import { currentScope } from './scope.ts';

export interface DesktopOptions {
  /** A server with real outputs, to which a second monitor can be connected. */
  monitors?: boolean;
}

const DRIVER = '/usr/lib/xorg/modules/drivers/dummy_drv.so';
const SCREEN = `Section "Device"
  Identifier "device"
  Driver "dummy"
  VideoRam 256000
EndSection
Section "Screen"
  Identifier "screen"
  Device "device"
  DefaultDepth 24
  SubSection "Display"
    Virtual 5120 2160
  EndSubSection
EndSection
`;
/** The first is the main monitor's. */
const MODES = [
  [1500, 1000],
  [1280, 800],
  [1440, 900],
  [1920, 1080],
  [2560, 1440],
] as const;

function serverCommand(test: Pick<TestContext, 'skip'>, { monitors }: DesktopOptions, sandbox: Sandbox): string[] {
  const shared = ['-displayfd', '1', '-nolisten', 'tcp', '-noreset'];
  if (!monitors) return [needPeer(test, 'Xvfb'), ...shared, '-screen', '0', '1500x1000x24'];
  if (!existsSync(DRIVER)) test.skip('xserver-xorg-video-dummy is missing; "npm run peers" fetches it');
  sandbox.write({ 'xorg.conf': SCREEN });
  const files = ['-config', sandbox.path('xorg.conf'), '-logfile', sandbox.path('xorg.log')];
  return [needPeer(test, 'Xorg'), ...shared, ...files, '-novtswitch', '-sharevts'];
}

/** Both outputs take every mode, so that one call switches a monitor on. */
function modeCalls(): string[][] {
  return MODES.flatMap(([width, height]) => {
    const name = `${width}x${height}`;
    const across = [width, width + 8, width + 40, width + 80];
    const down = [height, height + 3, height + 8, height + 20];
    const clock = (across[3]! * down[3]! * 60) / 1e6;
    const timing = [clock, ...across, ...down].map(String);
    return [
      ['--newmode', name, ...timing],
      ['--addmode', 'DUMMY0', name, '--addmode', 'DUMMY1', name],
    ];
  });
}

/** An X11 desktop with a window manager, for what needs real windows. Start it before the application. */
export async function startDesktop(test: Pick<TestContext, 'skip'>, options: DesktopOptions = {}) {
  const openbox = needPeer(test, 'openbox');
  const sandbox = createSandbox();
  const { env } = sandbox;
  const endLater = (child: ChildProcess) => currentScope().resources.defer(() => void child.kill());
  const [program, ...args] = serverCommand(test, options, sandbox);
  const server = spawn(program!, args, { env, stdio: ['ignore', 'pipe', 'ignore'] });
  endLater(server);
  const DISPLAY = `:${Number.parseInt(String(await once(server.stdout, 'data')), 10)}`;
  const xrandr = (...given: string[]) => promisify(execFile)('xrandr', given, { env: { ...env, DISPLAY } });
  if (options.monitors) {
    needPeer(test, 'xrandr');
    for (const call of modeCalls()) await xrandr(...call);
    await xrandr('--output', 'DUMMY0', '--primary', '--mode', '1500x1000');
  }
  endLater(spawn(openbox, { env: { ...env, DISPLAY }, stdio: 'ignore' }));
  const x11 = await connectX11(DISPLAY);
  currentScope().resources.defer(x11.end);
  while ((await property(x11, x11.root, '_NET_SUPPORTING_WM_CHECK')).length === 0) await sleep(20);
  const xtest = await extensionOpcode(x11, 'XTEST');
  const fake = (type: number, detail: number, at = 0) =>
    x11.tell(xtest, 2, numbers(type | (detail << 8), 0, x11.root, 0, 0, at, 0, 0));
  const [keyPress, keyRelease] = [2, 3];
  const [press, release, motion, queryPointer, getImage] = [4, 5, 6, 38, 73];

  return {
    /** For `startApplication`. */
    env: { DISPLAY, KQ_WINDOW_QUIET: '' },
    /** Switches a second one on, right of the first, or off again. Only with `monitors`. */
    async secondMonitor(mode: '1280x800' | '1440x900' | '1920x1080' | '2560x1440' | null): Promise<void> {
      await xrandr('--output', 'DUMMY1', ...(mode ? ['--mode', mode, '--right-of', 'DUMMY0'] : ['--off']));
    },
    /** As many as are on. */
    monitors: async () => (await xrandr('--listmonitors')).stdout.trim().split('\n').length - 1,
    windowCount: async () => (await property(x11, x11.root, '_NET_CLIENT_LIST')).length / 4,
    /** Four bytes a pixel: blue, green, red and one unused. */
    pixels: async (x: number, y: number, size = 1) =>
      (await x11.ask(getImage, 2, numbers(x11.root, pair(x, y), pair(size, size), -1))).subarray(32),
    point: (x: number, y: number) => fake(motion, 0, pair(x, y)),
    /** Moves the mouse from here to there with a button held, as a hand does. */
    async drag(from: readonly [number, number], to: readonly [number, number]): Promise<void> {
      fake(motion, 0, pair(...from));
      fake(press, 1);
      for (const part of [0.3, 0.6, 1]) {
        await sleep(100);
        fake(motion, 0, pair(...([0, 1].map((at) => from[at]! + (to[at]! - from[at]!) * part) as [number, number])));
      }
      await sleep(100);
      fake(release, 1);
    },
    /** Where the mouse stands, and whether a button is held down. */
    async mouse(): Promise<{ x: number; y: number; isPressed: boolean }> {
      const answer = await x11.ask(queryPointer, 0, numbers(x11.root));
      const anyButton = 0x1f00;
      return {
        x: answer.readInt16LE(16),
        y: answer.readInt16LE(18),
        isPressed: (answer.readUInt16LE(24) & anyButton) !== 0,
      };
    },
    /** Types with a keyboard of this country from now on. */
    async keyboard(layout: string): Promise<void> {
      await promisify(execFile)(needPeer(test, 'setxkbmap'), ['-layout', layout], { env: { ...env, DISPLAY } });
    },
    /** Presses keys together, by the codes of their places, and releases them. */
    keys(...codes: number[]): void {
      for (const code of codes) fake(keyPress, code);
      for (const code of codes.reverse()) fake(keyRelease, code);
    },
    /** Buttons 4 and 5 turn the wheel. */
    click(button = 1): void {
      fake(press, button);
      fake(release, button);
    },
  };
}

export type Desktop = Awaited<ReturnType<typeof startDesktop>>;
