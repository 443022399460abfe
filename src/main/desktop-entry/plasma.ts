import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { getFolder, onKde, windowClass } from '@lumivane/runtime';

const run = promisify(execFile);
const rules = 'taskmanagerrulesrc';

/**
 * On Wayland, Plasma's task bar knows a window by its program first, and so takes ours for Chromium's. Before that come its
 * own rules.
 */
export async function knowWindows(): Promise<void> {
  if (!onKde()) return;
  const known = await readFile(join(getFolder('appData'), rules), 'utf8').catch(() => '');
  if (known.includes(`${windowClass}=`)) return;
  const rule = ['--file', rules, '--group', 'Mapping', '--key', windowClass, 'applications:lumivane.desktop'];
  await run('kwriteconfig6', rule).catch(() => run('kwriteconfig5', rule));
}
