import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Whether a Mac has its developer tools. Without them `git`, `python3`, `codesign` and others are there all the same, but
 * each run of them asks the user to install the tools.
 */
export function macToolsReady(): boolean {
  const { status, stdout } = spawnSync('/usr/bin/xcode-select', ['-p'], { timeout: 3000, encoding: 'utf8' });
  const chosen = status === 0 ? [stdout.trim()] : [];
  return [...chosen, '/Library/Developer/CommandLineTools'].some((folder) => existsSync(join(folder, 'usr/bin/git')));
}

/** Whether this Python would only ask that. */
export const onlyOffersPython = (file: string, platform = process.platform, isReady = macToolsReady): boolean =>
  platform === 'darwin' && file === '/usr/bin/python3' && !isReady();
