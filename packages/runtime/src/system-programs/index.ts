import { win32 } from 'node:path';

export { macToolsReady, onlyOffersPython } from './mac-tools.ts';

/** Windows would look for a program in the working folder first, where a project may bring one of the same name. */
export const NO_PROGRAMS_FROM_FOLDER = { NoDefaultCurrentDirectoryInExePath: '1' };

// Whatever is started inherits them, unless it gets surroundings of its own.
if (process.platform === 'win32') {
  Object.assign(process.env, NO_PROGRAMS_FROM_FOLDER);
  // PowerShell 7 leaves its modules there for all that it starts. Those of Windows' own PowerShell, which finds its own when
  // it is told nothing, can't load them, and would lack even `New-Object`.
  delete process.env.PSModulePath;
}

type Environment = Record<string, string | undefined>;

export const windowsFolder = (env: Environment = process.env): string => env.SystemRoot || env.windir || 'C:\\Windows';

/** Where Windows has a program of its own, such as `taskkill.exe`. */
export const windowsProgram = (name: string, env?: Environment): string =>
  win32.join(windowsFolder(env), 'System32', name);

/** The PowerShell 5.1 that comes with every Windows. */
export const powershellPath = (env?: Environment): string =>
  windowsProgram('WindowsPowerShell\\v1.0\\powershell.exe', env);
