import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { powershellPath } from '../system-programs/index.ts';

let appName = 'Lumivane';

/** The name that the system shows. */
export function setAppName(name: string): void {
  appName = name;
}

export const getAppName = (): string => appName;

/** Only a clone has what builds the application. */
const packaged = !existsSync(new URL('../../../../scripts', import.meta.url));

/** Whether this is an installed application and not one that runs from a clone. */
export const isPackaged = (): boolean => packaged;

/** The user's languages as the system lists them, most wanted first, such as `zh-Hans-CN`. */
export function systemLocales(platform = process.platform, env: Record<string, string | undefined> = process.env) {
  // Of all that name it, this loads no tables.
  const own = navigator.language;
  try {
    if (platform === 'darwin') {
      const list = execFileSync('defaults', ['read', '-g', 'AppleLanguages'], { encoding: 'utf8' });
      return list.match(/[\w-]{2,}/g) ?? [own];
    }
    if (platform === 'win32') {
      const command = '(Get-WinUserLanguageList).LanguageTag';
      const list = execFileSync(powershellPath(), ['-NoProfile', '-Command', command], {
        encoding: 'utf8',
        timeout: 10_000,
        windowsHide: true,
      });
      return list.split(/\s+/).filter(Boolean);
    }
  } catch {
    return [own];
  }
  const single = env.LC_ALL || env.LC_MESSAGES || env.LANG || '';
  const wanted = [...(env.LANGUAGE ?? '').split(':'), single]
    .map((name) => name.replace(/[.@].*$/, '').replaceAll('_', '-'))
    .filter((name) => name && name !== 'C' && name !== 'POSIX');
  return wanted.length > 0 ? [...new Set(wanted)] : [own];
}
