// A program started from the start menu has the PATH of the moment of logging in. The registry has today's.
import { execFile } from 'node:child_process';
import { windowsProgram } from '@lumivane/runtime';

export const REG_SYSTEM = 'HKLM\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment';
export const REG_USER = 'HKCU\\Environment';

/**
 * Blanks are matched within one line only, so an empty value gives undefined instead of borrowing
 * the next line.
 */
export const parseRegQuery = (output: string): string | undefined =>
  /^[ \t]+Path[ \t]+REG_(?:EXPAND_)?SZ[ \t]+(.*)$/im.exec(output)?.[1]?.trim() || undefined;

/** A variable that is not set stays as it is written. */
export const expandEnv = (text: string, env: NodeJS.ProcessEnv): string =>
  text.replace(
    /%([^%;\\]+)%/g,
    (reference, name: string) =>
      Object.entries(env).find(([key]) => key.toLowerCase() === name.toLowerCase())?.[1] ?? reference,
  );

/**
 * System folders come before the user's. A missing half is filtered out, which avoids a stray
 * semicolon.
 */
export const registryPath = (system: string | undefined, user: string | undefined, env: NodeJS.ProcessEnv) =>
  expandEnv([system, user].filter(Boolean).join(';'), env) || undefined;

/**
 * Keeps the first spelling of each folder, in order of appearance, so the registry's entries win
 * over the current ones.
 */
export function mergeWinPath(registry = '', current = ''): string {
  const folders = new Map<string, string>();
  for (const entry of `${registry};${current}`.split(';')) {
    const folder = entry.trim().replace(/^"(.*)"$/, '$1');
    // Used for comparison only: "C:\TOOLS" and "C:\Tools\" both become "c:\tools".
    const key = folder.replace(/[\\/]+$/, '').toLowerCase();
    if (folder && !folders.has(key)) folders.set(key, folder);
  }
  return [...folders.values()].join(';');
}

type Runner = (
  file: string,
  args: string[],
  options: { timeout: number; windowsHide: boolean },
  done: (error: Error | null, stdout: string) => void,
) => unknown;

export async function readRegistryPath(env: NodeJS.ProcessEnv, run: Runner = execFile): Promise<string | undefined> {
  // A plain object tells the case of names apart, unlike the environment of Windows itself, hence
  // the several spellings.
  const reg = windowsProgram('reg.exe', { SystemRoot: env.SystemRoot || env.SYSTEMROOT || env.windir });
  const query = (key: string) =>
    new Promise<string>((resolve) => {
      // The error is passed over on purpose: output without a Path line parses to undefined, just
      // like a query that could not start.
      run(reg, ['query', key, '/v', 'Path'], { timeout: 5000, windowsHide: true }, (_, stdout) => resolve(stdout));
    }).then(parseRegQuery, () => undefined);
  // Both queries run at once, so their five-second limits overlap instead of adding up.
  const [system, user] = await Promise.all([query(REG_SYSTEM), query(REG_USER)]);
  return registryPath(system, user, env);
}
