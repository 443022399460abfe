import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { SCRIPT_RUNNER } from '../agent-socket/index.ts';

interface Launch {
  program: string;
  args: string[];
}

const DESKTOP = /^(DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|XDG_\w+|DBUS_SESSION_BUS_ADDRESS)=(.*)$/;

/** How to start the application that `script` belongs to; nothing where that is refused or can't be done. */
export function appToLaunch(
  env = process.env,
  executable = process.execPath,
  platform = process.platform,
  script = process.argv[1] ?? '',
): Launch | undefined {
  if (env.KQ_USER_DATA || env.LUMIVANE_SOCKET || env.LUMIVANE_NO_LAUNCH) return undefined;
  if (/[\\/]node(?:js|\.exe)?$/i.test(executable)) {
    const folder = join(dirname(script), '..', '..');
    // In a clone, and in what is installed.
    const start = [join(folder, 'scripts', 'start.mjs'), join(folder, 'start.mjs')].find((file) => existsSync(file));
    return start ? { program: executable, args: [start] } : undefined;
  }
  if (platform !== 'darwin') return { program: executable, args: [] };
  const bundle = /^(.*?\.app)\/Contents\/MacOS\//.exec(executable)?.[1];
  return bundle ? { program: 'open', args: ['-g', bundle] } : undefined;
}

/**
 * The environment with the user's desktop, without which nobody would see the windows. Many agents start their MCP
 * servers without its variables; the session manager has them. Undefined where there is no desktop.
 */
async function onDesktop(env: NodeJS.ProcessEnv): Promise<NodeJS.ProcessEnv | undefined> {
  if (process.platform !== 'linux' || env.DISPLAY || env.WAYLAND_DISPLAY) return env;
  const { spawnSync } = await import('node:child_process');
  const asked = { XDG_RUNTIME_DIR: `/run/user/${process.getuid?.()}`, ...env };
  const { stdout } = spawnSync('systemctl', ['--user', 'show-environment'], {
    env: asked,
    encoding: 'utf8',
    timeout: 3000,
  });
  const lines = (stdout ?? '').split('\n').flatMap((line) => {
    const [, name, value] = DESKTOP.exec(line) ?? [];
    return name && value ? [[name, value]] : [];
  });
  const desktop = Object.fromEntries(lines);
  return desktop.DISPLAY || desktop.WAYLAND_DISPLAY ? { ...desktop, ...env } : undefined;
}

/** False where nobody could see the application. It outlives this command. */
export async function launchApp({ program, args }: Launch): Promise<boolean> {
  const { spawn } = await import('node:child_process');
  const { [SCRIPT_RUNNER]: _, ...own } = process.env;
  const env = await onDesktop(own);
  if (!env) return false;
  // In this command's folder it would keep a disk from being ejected.
  const cwd = homedir();
  spawn(program, args, { detached: true, stdio: 'ignore', windowsHide: true, env, cwd })
    .on('error', () => {})
    .unref();
  return true;
}
