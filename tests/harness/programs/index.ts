import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { TestContext } from 'vitest';
import { type DesktopOptions, startDesktop } from '../desktop.ts';
import { needPeer } from '../peers.ts';
import { createSandbox } from '../sandbox.ts';
import { currentScope } from '../scope.ts';

const BINDINGS = '/usr/lib/python3/dist-packages/gi/__init__.py';

/** Only the service that reads programs: others would mount folders that no test can remove. */
const BUS = (services: string) => `<busconfig>
<type>session</type>
<listen>unix:tmpdir=/tmp</listen>
<servicedir>${services}</servicedir>
<policy context="default">
<allow send_destination="*" eavesdrop="true"/>
<allow eavesdrop="true"/>
<allow own="*"/>
</policy>
</busconfig>`;
const SERVICES = '/usr/share/dbus-1/services';

export interface OpenProgram {
  process: ChildProcess;
  /** What it has printed. */
  output(): string;
}

/**
 * Real programs on a desktop of their own, with a stand-in for the outside tool that operates them. Start it before the
 * application, and give that `env`. With `monitors` there can be a work screen.
 */
export async function startPrograms(test: Pick<TestContext, 'skip'>, options: DesktopOptions = {}) {
  for (const program of ['xdotool', 'xwininfo', 'xrandr', 'dbus-daemon', 'galculator', 'yad']) needPeer(test, program);
  if (!existsSync(BINDINGS)) test.skip('python3-gi is missing; "npm run peers" fetches it');
  const desktop = await startDesktop(test, options);
  const sandbox = createSandbox();
  const settings = { ...sandbox.env, DISPLAY: desktop.env.DISPLAY, AGENT_DESKTOP_HOME: sandbox.path('agent-desktop') };
  const endLater = (child: ChildProcess) => currentScope().resources.defer(() => void child.kill());
  const service = readFileSync(join(SERVICES, 'org.a11y.Bus.service'));
  sandbox.write({ 'services/org.a11y.Bus.service': service, 'bus.conf': BUS(sandbox.path('services')) });
  const bus = spawn('dbus-daemon', [`--config-file=${sandbox.path('bus.conf')}`, '--nofork', '--print-address=1'], {
    env: settings,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  endLater(bus);
  const DBUS_SESSION_BUS_ADDRESS = String(await once(bus.stdout, 'data')).trim();
  const env = {
    ...settings,
    DBUS_SESSION_BUS_ADDRESS,
    QT_LINUX_ACCESSIBILITY_ALWAYS_ON: '1',
    ACCESSIBILITY_ENABLED: '1',
  };
  const tool = join(import.meta.dirname, 'agent-desktop.py');
  const helper = join(import.meta.dirname, 'lumivane-desktop.py');

  async function openProgram(file: string, args: string[] = []): Promise<OpenProgram> {
    const before = await desktop.windowCount();
    const child = spawn(file, args, { env, stdio: ['ignore', 'pipe', 'ignore'] });
    endLater(child);
    let text = '';
    child.stdout.setEncoding('utf8').on('data', (part) => {
      text += part;
    });
    while ((await desktop.windowCount()) <= before && child.exitCode === null) await sleep(50);
    return { process: child, output: () => text };
  }

  return {
    ...desktop,
    /** For `startApplication`: it then operates other programs as it does on a Mac. */
    env: {
      ...desktop.env,
      DBUS_SESSION_BUS_ADDRESS,
      KQ_AGENT_DESKTOP_BIN: tool,
      ...(options.monitors && {
        KQ_DESKTOP_HELPER_BIN: helper,
        KQ_SCREEN_STREAM_BIN: join(import.meta.dirname, 'lumivane-screen.py'),
      }),
      KQ_DESKTOP_PLATFORM: 'darwin',
    },
    tool,
    /** Makes the second monitor and knows the windows at a point. Only with `monitors`. */
    helper,
    /** The same for whoever runs the tool by itself. */
    toolEnv: env,

    async ask(...args: string[]) {
      const { stdout } = await promisify(execFile)(tool, args, { env }).catch((failure) => failure);
      return JSON.parse(stdout);
    },

    /** Resolves once its window is there. */
    open: (program: string, args?: string[]) => openProgram(needPeer(test, program), args),
    openProgram,

    /** The commands that an application has given its tool, in their order. */
    calls: (home: string): string[][] =>
      readFileSync(join(home, 'calls.jsonl'), 'utf8')
        .trim()
        .split('\n')
        .map((line) => JSON.parse(line)),
  };
}

export type Programs = Awaited<ReturnType<typeof startPrograms>>;
