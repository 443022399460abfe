// An application started from the desktop lacks the PATH that the user's start files set up.
import { commandShell } from '../../commands/index.ts';
import { readRegistryPath, shellEnv } from '../environment/index.ts';
import { runProgram } from '../queries/index.ts';

/** Start files may print anything around the markers. */
export const parseShellPath = (output: string): string | undefined =>
  /__JX__(.*?)__JX__/s.exec(output)?.[1]?.trim() || undefined;

export async function askLoginShell(base = process.env, timeout = 5000): Promise<string | undefined> {
  // `npm start` sets the prefix, and nvm then refuses to put its folder on the PATH.
  const env = shellEnv({ ...base, npm_config_prefix: undefined });
  const args = ['-ilc', `printf '__JX__%s__JX__' "$PATH"`];
  return parseShellPath((await runProgram(base.SHELL || commandShell(), args, { env, timeout })).stdout);
}

let lastQuery: Promise<string | undefined> | undefined;

/** Asked once, until `refresh` asks again. */
export function loginPath(refresh = false): Promise<string | undefined> {
  if (refresh) lastQuery = undefined;
  lastQuery ??= process.platform === 'win32' ? readRegistryPath(process.env) : askLoginShell();
  return lastQuery;
}
