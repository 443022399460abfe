import { SCRIPT_RUNNER } from '../agent-socket/index.ts';

interface Launch {
  program: string;
  args: string[];
}

/** How to start the application; nothing where that is refused, or the command runs from the sources on a plain Node. */
export function appToLaunch(
  env = process.env,
  executable = process.execPath,
  platform = process.platform,
): Launch | undefined {
  if (env.KQ_USER_DATA || env.LUMIVANE_SOCKET || env.LUMIVANE_NO_LAUNCH) return undefined;
  if (/[\\/]node(?:js|\.exe)?$/i.test(executable)) return undefined;
  if (platform !== 'darwin') return { program: executable, args: [] };
  const bundle = /^(.*?\.app)\/Contents\/MacOS\//.exec(executable)?.[1];
  return bundle ? { program: 'open', args: ['-g', bundle] } : undefined;
}

/** The application outlives this command. */
export async function launchApp({ program, args }: Launch): Promise<void> {
  const { spawn } = await import('node:child_process');
  const { [SCRIPT_RUNNER]: _, ...env } = process.env;
  spawn(program, args, { detached: true, stdio: 'ignore', env })
    .on('error', () => {})
    .unref();
}
